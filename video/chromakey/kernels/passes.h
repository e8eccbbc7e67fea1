// The passes of the chroma key and the planes between them. Each pass computes rows `first` to `end` of its
// output and may read any row of its inputs.
#pragma once
#include "video/chromakey/config.h"
#include "video/frame.h"
#include "video/kernelset.h"

namespace vc::video {

// Four bytes per pixel, inside a border that repeats the edge, so that neighbours need no bounds checks.
template <class T>
struct Plane {
    static constexpr int border = 32;
    T* origin = nullptr; // null for a plane that is absent
    long stride = 0;     // in pixels
    int width = 0, height = 0;

    [[gnu::always_inline]] T* at(int x, int y) const { return origin + y * stride + x; }
};
// Four channels of 8 bits. Colour planes are BGRA.
using Texels = Plane<uint32_t>;

// The bit positions of the channels.
namespace channel {
constexpr int blue = 0, green = 8, red = 16, alpha = 24;
// KeyJob::keyed: the CIEDE2000 difference from the plate, the key without shadows, what they add, the matte.
constexpr int difference = 0, key = 8, shadow = 16, matte = 24;
// KeyJob::holes has the first two, KeyJob::eroded all four.
constexpr int hole = 0, holeMean = 8, tightMatte = 16, looseMatte = 24;
// KeyJob::hair
constexpr int hairMatte = 0, lumaLead = 8;
} // namespace channel

// A picture of the empty screen, with the conversions that are too costly to repeat for every frame.
struct PlatePlanes {
    Texels colour;
    Plane<float> lab[3], luminance;
};

constexpr int hueClusters = 8, hueBins = 6400;

struct KeyJob {
    ChromaKeyProcessorConfig config;
    int step = 1;                 // scales sampling distances: 2 for 4K frames
    float hues[hueClusters] = {}; // of the frame's green pixels; 0 marks an unused cluster

    Texels frame, previousFrame, previousOutput;
    PlatePlanes plate, adjustedPlate;
    Texels staticRegion, dynamicRegion, colourRegions[5]; // the weight is in the red channel

    // What the passes write, in their order.
    Texels keyed;
    Plane<float> lightness; // the frame's L* / 100
    Texels holes, eroded, main, hair, edges, restored, output;
};

using KeyPass = void(const KeyJob& job, int first, int end);

VC_DECLARE_KERNEL(KeyPass keyAgainstPlate, findHoles, erodeMatte, mainPass, recoverHair, correctEdges,
                  restoreColours, finishOutput)
// Counts the green pixels of these rows by hue.
VC_DECLARE_KERNEL(void countHues(const Texels& frame, int first, int end, uint32_t* histogram))
VC_DECLARE_KERNEL(void measurePlate(const PlatePlanes& plate, int first, int end))
// Copy between a frame and a plane of the same size, converting the format.
VC_DECLARE_KERNEL(void importRows(const Frame& from, const Texels& to, int first, int end))
VC_DECLARE_KERNEL(void exportRows(const Texels& from, const Frame& to, int first, int end))

} // namespace vc::video
