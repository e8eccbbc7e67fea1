// The row kernels of SkinFilter, compiled once for each instruction set.
#pragma once
#include "video/frame.h"
#include "video/kernelset.h"

namespace vc::video::skin {

constexpr int margin = 20; // the farthest sample; edge pixels are repeated this far
enum Plane { red, green, blue, luma, isSkin, planeCount };

// One row of the frame, split into planes. Colours and luma are in 64ths of an 8-bit step.
struct Planes {
    int16_t* origin;
    long planeStride, rowStride;
};

struct Strength {
    float smooth;
    float skinLight, otherLight; // how far skin and other pixels are lightened
    float nearWeight;            // of otherLight, for pixels with a neighbour of their own kind
    float otherShare;            // of the smoothing, for pixels that are not skin
    float detail;                // the gain of the unsharp mask
};

struct Kernels {
    void (*split)(const uint32_t* in, int width, Format format, Planes planes);
    void (*filter)(Planes planes, Strength strength, const uint32_t* in, uint32_t* out, int width,
                   Format format);
};

VC_DECLARE_KERNEL(extern const Kernels kernels)

} // namespace vc::video::skin
