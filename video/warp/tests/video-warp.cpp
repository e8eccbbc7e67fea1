#include "tests/harness/frames.h"
#include "video/warp/warp.h"
#include <gtest/gtest.h>

using namespace vc::harness;
using namespace vc::video;

static Rgba reference(const TestFrame& in, const Perspective& p, int x, int y)
{
    const double *m = p.matrix, px = (x + 0.5) / in.width * p.width, py = (y + 0.5) / in.height * p.height;
    const double w = m[6] * px + m[7] * py + m[8];
    const double s = (m[0] * px + m[1] * py + m[2]) / w / p.width,
                 t = (m[3] * px + m[4] * py + m[5]) / w / p.height;
    Rgba result{};
    if (!(s >= 0 && s <= 1 && t >= 0 && t <= 1)) return result;
    const double u = s * in.width - 0.5, v = t * in.height - 0.5;
    for (const double row : {std::floor(v), std::floor(v) + 1})
        for (const double column : {std::floor(u), std::floor(u) + 1})
            for (int c = 0; c < 4; ++c)
                result[c] +=
                    in.at(int(column), int(row))[c] * (1 - std::abs(u - column)) * (1 - std::abs(v - row));
    return result;
}

TEST(Warp, MatchesTheReference)
{
    const Perspective cases[] = {
        {640, 360, {1.13, 0.21, -60.3, 0.05, 1.07, -20.7, 0.00031, 0.00017, 1}},
        {100, 100, {-1, 0, 100, 0, 1, 0.3, 0.0213, 0, -0.71}}, // the horizon crosses the frame
        {},
        {1, 1, {NAN, 0, 0, 0, INFINITY, 0, 0, 0, 1}},
    };
    forEachVariant([&](Format format, KernelSet set) {
        for (const auto& [width, height] : {std::pair{203, 77}, {1, 5}, {9, 1}})
            for (const Perspective& perspective : cases) {
                const TestFrame in = patchwork(width, height, format, 0.4),
                                out = patchwork(width, height, format, 0);
                warp(in, out, perspective, set);
                EXPECT_LE(out.stepsFrom([&](int x, int y) { return reference(in, perspective, x, y); }), 1)
                    << width << " wide, case " << &perspective - cases;
            }
    });
}

TEST(Warp, TheIdentityIsExactAndTheEdgeCountsAsInside)
{
    forEachVariant([](Format format, KernelSet set) {
        const TestFrame in = patchwork(1920, 4, format, 0.4), out(1920, 4, format);
        warp(in, out, {1920, 4, {1, 0, 0, 0, 1, 0, 0, 0, 1}}, set);
        EXPECT_EQ(out.pixels, in.pixels);
        warp(in, out, {1920, 4, {1, 0, -1.5, 0, 1, 0, 0, 0, 1}}, set);
        EXPECT_EQ(out.at(0, 0), Rgba{});
        EXPECT_EQ(out.at(1, 0), in.at(0, 0));
    });
}
