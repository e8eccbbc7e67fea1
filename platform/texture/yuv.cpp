#include "platform/texture/yuv.h"
#include "platform/rows/rows.h"
#include "platform/texture/yuvrows.h"
#include <cmath>

namespace vc::texture {
namespace {

int16_t fixed(double value)
{
    return int16_t(std::lround(value * 32768));
}

} // namespace

// To RGB the kernels hold samples times 128 and sums times 32, hence a quarter here. From RGB both are
// times 128.
YuvFactors factorsOf(const YuvColours& c)
{
    const double green = 1 - c.red - c.blue;
    const double luma = c.full ? 1 : 219 / 255., chroma = c.full ? 1 : 224 / 255.;
    const double toRed = 2 * (1 - c.red) / chroma, toBlue = 2 * (1 - c.blue) / chroma;
    const double u = chroma / 2 / (1 - c.blue), v = chroma / 2 / (1 - c.red);
    return {int16_t(c.full ? 0 : 16),
            fixed(1 / luma / 4),
            fixed(toRed / 4),
            fixed(-toBlue * c.blue / green / 4),
            fixed(-toRed * c.red / green / 4),
            fixed(toBlue / 4),
            {fixed(c.blue * luma), fixed(green * luma), fixed(c.red * luma)},
            {fixed((1 - c.blue) * u), fixed(-green * u), fixed(-c.red * u)},
            {fixed(-c.blue * v), fixed(-green * v), fixed((1 - c.red) * v)}};
}

namespace {

YuvRow rowOf(const Yuv& frame, int y)
{
    const long chroma = long(frame.halfHeight ? y / 2 : y) * frame.chromaStride;
    return {frame.luma + long(y) * frame.lumaStride, frame.u + chroma, frame.v + chroma, frame.lumaStep,
            frame.chromaStep};
}

uint32_t* rowOf(const Picture& picture, int y)
{
    return reinterpret_cast<uint32_t*>(picture.data + long(y) * picture.stride);
}

const bool fast = __builtin_cpu_supports("x86-64-v3");

} // namespace

void fromYuv(const Yuv& in, const YuvColours& colours, const Picture& bgra)
{
    const YuvFactors factors = factorsOf(colours);
    rows::run(in.height, 16, [&](int first, int end) {
        for (int y = first; y < end; ++y)
            (fast ? v3::fromYuv : baseline::fromYuv)(factors, rowOf(in, y), rowOf(bgra, y), in.width);
    });
}

void toYuvRows(const Picture& bgra, const YuvFactors& factors, const Yuv& out, int first, int end)
{
    const int together = out.halfHeight ? 2 : 1;
    for (int y = first; y < end; y += together) {
        const int second = together == 2 && y + 1 < end ? y + 1 : y;
        (fast ? v3::toYuv : baseline::toYuv)(factors, rowOf(bgra, y), rowOf(bgra, second), rowOf(out, y),
                                             out.luma + long(second) * out.lumaStride, out.width);
    }
}

void toYuv(const Picture& bgra, const YuvColours& colours, const Yuv& out)
{
    const YuvFactors factors = factorsOf(colours);
    rows::run(out.height, 16, [&](int first, int end) { toYuvRows(bgra, factors, out, first, end); });
}

} // namespace vc::texture
