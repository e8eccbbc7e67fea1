// The skin filter against its formula, written out for one pixel at a time.
#include "video/skin/skin.h"
#include "tests/harness/frames.h"
#include <algorithm>
#include <array>
#include <cmath>
#include <gtest/gtest.h>
#include <random>

using namespace vc::video;

namespace {

using Rgb = std::array<double, 3>;

int shiftOf(Format format, int channel)
{
    return format == Format::rgb10a2 ? 10 * channel : format == Format::bgra ? 16 - 8 * channel : 8 * channel;
}

int maxOf(Format format)
{
    return format == Format::rgb10a2 ? 1023 : 255;
}

Rgb pixel(const Frame& frame, int x, int y)
{
    const uint32_t value = frame.row(std::clamp(y, 0, frame.height - 1))[std::clamp(x, 0, frame.width - 1)];
    Rgb result;
    for (int i = 0; i < 3; ++i)
        result[i] =
            double(value >> shiftOf(frame.format, i) & maxOf(frame.format)) * 255 / maxOf(frame.format) / 255;
    return result;
}

bool isSkin(const Rgb& colour)
{
    const auto byte = [&](int i) { return std::round(colour[i] * 255 * 4096) / 4096; };
    const double r = byte(0), g = byte(1), b = byte(2);
    return r > b && ((r > g && r > 50 && g > 40 && b > 20 && r - std::min(g, b) > 10 && r - g > 10) ||
                     (r > 220 && g > 210 && b > 170 && std::abs(r - g) <= 15 && g > b));
}

Rgb blur(const Frame& frame, int x, int y, int spacing)
{
    Rgb sum{};
    for (int dy = -1; dy <= 1; ++dy)
        for (int dx = -1; dx <= 1; ++dx)
            for (int i = 0; i < 3; ++i)
                sum[i] += (dx && dy   ? .075
                           : dx || dy ? .1238
                                      : .2042) *
                          pixel(frame, x + dx * spacing, y + dy * spacing)[i];
    return sum;
}

Rgb reference(const Frame& frame, int x, int y, double sigma, double alpha)
{
    const Rgb c = pixel(frame, x, y);
    double green = 22 * c[1];
    for (auto [dx, dy, weight] :
         {std::array{0, 10, 1}, {5, 8, 1}, {8, 5, 1}, {0, 6, 2}, {4, 4, 2}, {2, 2, 3}})
        for (int turn = 0; turn < 4; ++turn, dx = -std::exchange(dy, dx))
            green += weight * pixel(frame, x + dx, y + dy)[1];
    double high = c[1] - green / 62 + .5;
    for (int i = 0; i < 5; ++i) high = high <= .5 ? 2 * high * high : 1 - 2 * (1 - high) * (1 - high);

    Rgb s;
    for (int i = 0; i < 3; ++i)
        s[i] = c[i] + (c[i] - high) * .02 * (sigma - 1) * std::cbrt(.299 * c[0] + .587 * c[1] + .114 * c[2]);
    if (alpha > 1 && !isSkin(s))
        for (int i = 0; i < 3; ++i) s[i] = .85 * c[i] + .15 * s[i];

    const Rgb wide = blur(frame, x, y, 4), near = blur(frame, x, y, 1);
    const double brightness = .2126 * wide[0] + .7152 * wide[1] + .0722 * wide[2],
                 k = std::pow(.1 * (alpha - 1), 7);
    double distance = 3;
    for (const auto& [dx, dy] :
         {std::pair{-40, -40}, {0, -20}, {40, -40}, {-20, 0}, {20, 0}, {-40, 40}, {0, 20}, {40, 40}})
        if (isSkin(pixel(frame, x + dx, y + dy)) == isSkin(c))
            distance = std::min(distance, std::hypot(dx, dy) / 20);
    const double weight = std::min(std::min(distance * 35.3553, 100.) * .01 + k, 1.);
    Rgb result;
    for (int i = 0; i < 3; ++i) {
        const double lift = (1 - s[i]) * .02 * brightness;
        const double light = alpha <= 1  ? s[i]
                             : isSkin(s) ? s[i] + lift * 10 * k
                                         : s[i] + weight * lift * alpha;
        result[i] = std::clamp(light + 2 * (c[i] - near[i]), 0., 1.);
    }
    return result;
}

} // namespace

TEST(SkinFilter, FollowsItsFormula)
{
    constexpr int width = 301, height = 67;
    std::mt19937 random;
    SkinFilter filter;
    vc::harness::forEachVariant([&](Format format, KernelSet set) {
        for (const auto& [soften, brighten] : {std::pair{50, 45}, {100, 100}, {0, 80}, {70, 0}}) {
            // Noisy patches of skin, pale skin and other colours.
            constexpr Rgb patches[] = {
                {.8, .6, .5}, {.92, .89, .75}, {.2, .4, .7}, {.02, .02, .02}, {.5, .45, .4}};
            const int max = maxOf(format);
            const uint32_t alphaMask = max == 255 ? 0xff000000 : 0xc0000000;
            std::vector<uint32_t> source(width * height), target(source.size());
            for (int at = 0; at < width * height; ++at) {
                source[at] = random() & alphaMask;
                for (int i = 0; i < 3; ++i)
                    source[at] |= uint32_t(patches[(at % width / 13 + at / width / 9) % 5][i] * max +
                                           random() % (max / 16))
                                  << shiftOf(format, i);
            }
            const Frame in{reinterpret_cast<uint8_t*>(source.data()), 4 * width, width, height, format};
            const Frame out{reinterpret_cast<uint8_t*>(target.data()), 4 * width, width, height, format};
            filter.apply(in, out, soften, brighten, set);

            int wrong = 0;
            for (int at = 0; at < width * height; ++at) {
                const Rgb expected =
                    reference(in, at % width, at / width, soften / 25. + 1, brighten / 10. + 1);
                const Rgb got = pixel(out, at % width, at / width);
                wrong += !std::ranges::equal(expected, got,
                                             [](double a, double b) { return std::abs(a - b) <= 1. / 255; });
                ASSERT_EQ(target[at] & alphaMask, source[at] & alphaMask);
            }
            // Rounding can tip a colour that lies on a threshold of the skin test.
            EXPECT_LE(wrong, width * height / 1000) << int(format) << ": " << soften << ", " << brighten;
        }
    });
}
