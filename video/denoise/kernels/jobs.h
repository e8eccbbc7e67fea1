#pragma once
#include "video/frame.h"
#include "video/kernelset.h"

namespace vc::video {

struct TemporalJob {
    Frame frames[9]; // the current one, then earlier and earlier ones
    Frame out;
};

struct SpatialSettings {
    float sharpness = 0.25f;
    float lumaThreshold = 0.8f, lumaStrength = 0.4f;
    int radius = 5;      // of the mean's window, 0 to 11
    float weight = 0.1f; // the colour distance at which a pixel's weight falls to 1/e
};

struct SpatialJob {
    Frame in, out;
    SpatialSettings settings;
};

// Scratch memory for one tile of the frame. Tiles are narrow so that the rows under the window fit the L1
// cache.
struct SpatialTile {
    static constexpr int width = 192, height = 90, maxRadius = 11;
    static constexpr int margin = 32; // twice the radius, and room for a vector that overhangs

    struct alignas(32) Row {
        float colour[3][width + 2 * margin]; // Y, Cb, Cr
        float sums[4][width + 2 * margin];   // of weighted differences in Y, Cb, Cr, and of the weights
        float luma[width + 2 * margin], gradient[width + 2 * margin];
        float skew[8]; // staggers the rows over the cache sets
    };
    Row rows[height + 2 * maxRadius];
    alignas(32) float ownSums[4][width + 2 * margin];
};

VC_DECLARE_KERNEL(void temporalRows(const TemporalJob& job, int first, int end))
VC_DECLARE_KERNEL(void denoiseTile(const SpatialJob& job, int left, int top, SpatialTile& tile))

} // namespace vc::video
