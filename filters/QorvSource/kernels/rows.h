// Converts one row of BGRA pixels.
#pragma once
#include "video/kernelset.h"
#include <cstdint>

namespace vc::virtualcamera {

// The weights of blue, green and red, times 2^14.
struct YuvWeights {
    int16_t y[3], u[3], v[3];
};

// `width` is even.
VC_DECLARE_KERNEL(void rowToYuy2(const uint32_t* from, uint8_t* to, int width, YuvWeights weights))
VC_DECLARE_KERNEL(void rowToRgb24(const uint32_t* from, uint8_t* to, int width))

} // namespace vc::virtualcamera
