#include "tests/harness/frames.h"
#include "video/denoise/denoise.h"
#include <gtest/gtest.h>

using namespace vc::harness;
using namespace vc::video;

namespace {

double luma(const Rgba& c)
{
    return 0.299 * c[0] + 0.587 * c[1] + 0.114 * c[2];
}

// `frames` has the current one last.
Rgba temporalReference(const std::deque<TestFrame>& frames, int x, int y)
{
    const auto yuv = [&](int age) {
        const Rgba c = frames[std::max(int(frames.size()) - 1 - age, 0)].at(x, y);
        return std::array{luma(c), -0.14713 * c[0] - 0.28886 * c[1] + 0.436 * c[2],
                          0.615 * c[0] - 0.51499 * c[1] - 0.10001 * c[2]};
    };
    double sum[3] = {}, accumulated[3] = {}, total = 0;
    for (int age = 1; age <= 8; ++age) {
        bool accepted = true;
        for (int c = 0; c < 3 && accepted; ++c) {
            const double d = std::abs(yuv(0)[c] - yuv(age)[c]);
            accepted = (accumulated[c] += d) <= 0.04 && d <= 0.02;
        }
        const double weight = accepted * 2 * std::exp(-0.08 * age * age);
        for (int c = 0; c < 3; ++c) sum[c] += weight * yuv(age)[c];
        total += weight;
    }
    const Rgba now = frames.back().at(x, y);
    if (total == 0) return {now[0], now[1], now[2], 1};
    const double l = sum[0] / total, u = sum[1] / total, v = sum[2] / total;
    return {l + 1.13983 * v, l - 0.39465 * u - 0.5806 * v, l + 2.03211 * u, 1};
}

Rgba meanReference(const TestFrame& in, const SpatialSettings& set, int x, int y)
{
    const auto ycc = [&](int i, int j) {
        const Rgba c = in.at(x + i, y + j);
        return std::array{luma(c), -0.168736 * c[0] - 0.331264 * c[1] + 0.5 * c[2],
                          0.5 * c[0] - 0.418688 * c[1] - 0.081312 * c[2]};
    };
    if (set.radius == 0 || set.weight == 0) return in.at(x, y);
    const auto centre = ycc(0, 0);
    double sum[3] = {}, total = 0;
    for (int i = -set.radius; i <= set.radius; ++i)
        for (int j = -set.radius; j <= set.radius; ++j) {
            const auto p = ycc(i, j);
            const double d = std::hypot(p[0] - centre[0], p[1] - centre[1], p[2] - centre[2]) / set.weight;
            const double weight = std::exp(-d * d);
            for (int c = 0; c < 3; ++c) sum[c] += weight * p[c];
            total += weight;
        }
    const double l = sum[0] / total, cb = sum[1] / total, cr = sum[2] / total;
    return {l + 1.402 * cr, l - 0.344136 * cb - 0.714136 * cr, l + 1.772 * cb};
}

Rgba spatialReference(const TestFrame& in, const SpatialSettings& set, int x, int y)
{
    const auto l = [&](int r, int c) { return luma(in.at(x + c, y + r)); };
    Rgba result = meanReference(in, set, x, y);
    const double light = luma(result), around = (l(0, -1) + l(0, 1) + l(-1, 0) + l(1, 0)) / 4;
    const double step = light > 0 && std::abs(light - around) < set.lumaThreshold
                            ? std::lerp(light, around, double(set.lumaStrength)) / light
                            : 1;
    double gradient = 0, detail = 9 * l(0, 0);
    for (int r = -1; r <= 1; ++r)
        for (int c = -1; c <= 1; ++c) {
            gradient += std::hypot(l(r - 1, c + 1) + 2 * l(r, c + 1) + l(r + 1, c + 1) - l(r - 1, c - 1) -
                                       2 * l(r, c - 1) - l(r + 1, c - 1),
                                   l(r + 1, c - 1) + 2 * l(r + 1, c) + l(r + 1, c + 1) - l(r - 1, c - 1) -
                                       2 * l(r - 1, c) - l(r - 1, c + 1)) /
                        9;
            detail -= l(r, c);
        }
    for (int c = 0; c < 3; ++c) result[c] *= step + 2 * set.sharpness * detail * gradient;
    result[3] = in.at(x, y)[3];
    return result;
}

} // namespace

TEST(TemporalDenoise, MatchesTheReferenceWhileTheHistoryFillsAndRolls)
{
    forEachVariant([](Format format, KernelSet set) {
        TemporalDenoiser denoiser;
        std::deque<TestFrame> frames;
        const auto owner = std::make_shared<int>();
        for (int i = 0; i < 12; ++i) {
            const TestFrame out(37, 19, format);
            denoiser.process(frames.emplace_back(patchwork(37, 19, format, i == 5 ? 0.1 : 0.015)), owner, out,
                             set);
            EXPECT_LE(out.stepsFrom([&](int x, int y) { return temporalReference(frames, x, y); }), 1) << i;
        }
        EXPECT_EQ(owner.use_count(), 1 + 8);
    });
}

TEST(TemporalDenoise, KeepsItsHistoryAcrossAChangeOfSize)
{
    const auto grey = [](int size, int level) {
        return TestFrame(size, size, Format::bgra, [&](int, int) {
            return Rgba{level / 255., level / 255., level / 255., 1};
        });
    };
    const TestFrame small = grey(8, 100), large = grey(40, 103), out(40, 40);
    TemporalDenoiser denoiser;
    denoiser.process(small, nullptr, TestFrame(8, 8));
    denoiser.process(large, nullptr, out);
    EXPECT_EQ(out.at(39, 39), small.at(0, 0));
}

TEST(SpatialDenoise, MatchesTheReference)
{
    // The first size has seams between tiles in both directions.
    const struct {
        int width, height;
        SpatialSettings settings;
    } cases[] = {{203, 97, {}},
                 {197, 5, {1, 0.8f, 1, 11, 0.4f}},
                 {21, 20, {0, 0, 0, 9, 30}},
                 {21, 20, {0.5f, 0.03f, 0.7f, 0, 0.1f}},
                 {21, 20, {0.25f, 0.8f, 0.4f, 3, 0}},
                 {21, 20, {0, 0, 0, 1, 0.01f}},
                 {1, 1, {}}};
    forEachVariant([&](Format format, KernelSet set) {
        for (const auto& test : cases) {
            const TestFrame in = patchwork(test.width, test.height, format, 0.05),
                            out(test.width, test.height, format);
            denoise(in, out, test.settings, set);
            EXPECT_LE(out.stepsFrom([&](int x, int y) { return spatialReference(in, test.settings, x, y); }),
                      out.tolerance())
                << &test - cases;
        }
    });
}
