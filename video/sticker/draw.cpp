#include "video/sticker/draw.h"
#include "platform/rows/rows.h"
#include <algorithm>
#include <cmath>
#include <numbers>

namespace vc::video {
namespace {

// One value per channel (red, green, blue, alpha), which the compiler keeps in one register.
using Colour = float __attribute__((vector_size(16)));
using Integers = int __attribute__((vector_size(16)));

Colour unpack(uint32_t pixel)
{
    // Masks in place and scales, because baseline x86-64 has no shift by a different amount per lane.
    const Integers masked = Integers{int(pixel), int(pixel), int(pixel), int(pixel >> 24)} &
                            Integers{0xff, 0xff00, 0xff0000, 0xff};
    return __builtin_convertvector(masked, Colour) * Colour{1, 0x1p-8f, 0x1p-16f, 1};
}

// `source` is premultiplied, from 0 to 255.
uint32_t blend(Colour source, uint32_t pixel, Format format)
{
    const float keep = 1 - source[3] / 255;
    if (format == Format::rgb10a2) {
        const Colour below{float(pixel & 1023), float(pixel >> 10 & 1023), float(pixel >> 20 & 1023),
                           float(pixel >> 30)};
        const Integers sum = __builtin_convertvector(
            source * (Colour{1023, 1023, 1023, 3} / 255) + below * keep + .5f, Integers);
        return uint32_t(sum[0] | sum[1] << 10 | sum[2] << 20) | uint32_t(sum[3]) << 30;
    }
    if (format == Format::bgra) source = Colour{source[2], source[1], source[0], source[3]};
    const Integers sum = __builtin_convertvector(source + unpack(pixel) * keep + .5f, Integers);
    return uint32_t(sum[0] | sum[1] << 8 | sum[2] << 16) | uint32_t(sum[3]) << 24;
}

// `u` and `v` lie inside the sprite.
void blendSample(const Sprite& sprite, float u, float v, uint32_t& pixel, Format format)
{
    u = std::max(u - .5f, 0.f);
    v = std::max(v - .5f, 0.f);
    const int x = int(u), y = int(v), right = x + 1 < sprite.width,
              down = y + 1 < sprite.height ? sprite.width : 0;
    const uint32_t* const at = sprite.pixels + y * sprite.width + x;
    if (!(at[0] | at[right] | at[down] | at[down + right])) return;
    const auto mix = [](Colour a, Colour b, float share) { return a + (b - a) * share; };
    const Colour upper = mix(unpack(at[0]), unpack(at[right]), u - float(x));
    const Colour lower = mix(unpack(at[down]), unpack(at[down + right]), u - float(x));
    pixel = blend(mix(upper, lower, v - float(y)), pixel, format);
}

// The pixels of an axis that lie within `reach` of `centre`.
std::pair<int, int> covered(double centre, double reach, int size)
{
    return {int(std::clamp(centre - reach, 0., double(size))),
            int(std::clamp(centre + reach + 1, 0., double(size)))};
}

} // namespace

void premultiply(std::span<uint32_t> pixels)
{
    for (uint32_t& pixel : pixels) {
        const uint32_t alpha = pixel >> 24;
        const auto scaled = [&](int shift) { return ((pixel >> shift & 255) * alpha + 127) / 255 << shift; };
        pixel = scaled(0) | scaled(8) | scaled(16) | alpha << 24;
    }
}

void draw(const Sprite& sprite, const Placement& place, const Frame& frame)
{
    if (place.width == 0 || place.height == 0 || !std::isfinite(place.degrees)) return;
    const double radians = place.degrees * std::numbers::pi / 180, cos = std::cos(radians),
                 sin = std::sin(radians);
    const double middleX = place.left + place.width / 2, middleY = place.top + place.height / 2;
    const double centreX = place.pivotX + middleX * cos + middleY * sin;
    const double centreY = place.pivotY - middleX * sin + middleY * cos;
    const auto columns =
        covered(centreX, (std::abs(place.width * cos) + std::abs(place.height * sin)) / 2, frame.width);
    const auto lines =
        covered(centreY, (std::abs(place.width * sin) + std::abs(place.height * cos)) / 2, frame.height);
    if (lines.first == lines.second) return;

    const double scaleU = sprite.width / place.width, scaleV = sprite.height / place.height;
    rows::run(lines.second - lines.first, 16, [&](int first, int end) {
        for (int y = lines.first + first; y < lines.first + end; ++y) {
            uint32_t* const row = frame.row(y);
            const double dx = columns.first + .5 - centreX, dy = y + .5 - centreY;
            double u = (dx * cos - dy * sin) * scaleU + sprite.width / 2.;
            double v = (dx * sin + dy * cos) * scaleV + sprite.height / 2.;
            for (int x = columns.first; x < columns.second; ++x, u += cos * scaleU, v += sin * scaleV)
                if (u >= 0 && v >= 0 && u < sprite.width && v < sprite.height)
                    blendSample(sprite, float(u), float(v), row[x], frame.format);
        }
    });
}

} // namespace vc::video
