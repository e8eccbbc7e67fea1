#include "rows.h"
#include <cstring>

namespace vc::virtualcamera::VC_KERNEL_SET {

// The studio-range weights keep every result within 16 to 240, so nothing needs clamping.
void rowToYuy2(const uint32_t* __restrict from, uint8_t* __restrict to, int width, YuvWeights weights)
{
    const auto weigh = [](const int16_t(&weight)[3], uint32_t pixel) {
        return (weight[0] * int(pixel & 255) + weight[1] * int(pixel >> 8 & 255) +
                weight[2] * int(pixel >> 16 & 255)) >>
               14;
    };
    for (long pair = 0; pair < width / 2; ++pair) {
        const uint32_t left = from[2 * pair], right = from[2 * pair + 1];
        const uint32_t y0 = weigh(weights.y, left) + 16, y1 = weigh(weights.y, right) + 16;
        const uint32_t u = ((weigh(weights.u, left) + weigh(weights.u, right) + 1) >> 1) + 128;
        const uint32_t v = ((weigh(weights.v, left) + weigh(weights.v, right) + 1) >> 1) + 128;
        const uint32_t packed = y0 | u << 8 | y1 << 16 | v << 24;
        std::memcpy(to + 4 * pair, &packed, 4);
    }
}

// Each pixel overwrites the alpha byte of the one before it.
void rowToRgb24(const uint32_t* __restrict from, uint8_t* __restrict to, int width)
{
    const long last = width - 1;
    for (long x = 0; x < last; ++x) std::memcpy(to + 3 * x, from + x, 4);
    std::memcpy(to + 3 * last, from + last, 3);
}

} // namespace vc::virtualcamera::VC_KERNEL_SET
