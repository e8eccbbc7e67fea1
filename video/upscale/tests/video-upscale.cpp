#include "tests/harness/frames.h"
#include "video/upscale/upscale.h"
#include "video/warp/warp.h"
#include <gtest/gtest.h>
#include <stb_image.h>

using namespace vc::harness;
using namespace vc::video;

namespace {

double sharpened(const TestFrame& in, int x, int y, int c, double amount)
{
    x = std::clamp(x, 0, in.width - 1);
    y = std::clamp(y, 0, in.height - 1);
    const double v[] = {in.at(x, y)[c], in.at(x - 1, y)[c], in.at(x + 1, y)[c], in.at(x, y - 1)[c],
                        in.at(x, y + 1)[c]};
    return std::clamp(v[0] + amount * (v[0] - (v[1] + v[2] + v[3] + v[4]) / 4), std::ranges::min(v),
                      std::ranges::max(v));
}

std::vector<std::pair<int, double>> lanczosTaps(int at, int from, int to)
{
    const double centre = (at + 0.5) * from / to - 0.5, width = std::max(1., double(from) / to);
    const auto sinc = [](double x) { return x == 0 ? 1 : std::sin(M_PI * x) / (M_PI * x); };
    std::vector<std::pair<int, double>> taps;
    for (int i = int(std::ceil(centre - 3 * width)); i <= centre + 3 * width; ++i)
        taps.emplace_back(i, sinc((i - centre) / width) * sinc((i - centre) / width / 3));
    return taps;
}

double rmsError(const TestFrame& a, const TestFrame& b)
{
    double sum = 0;
    for (int y = 0; y < a.height; ++y)
        for (int x = 0; x < a.width; ++x)
            for (int c = 0; c < 3; ++c) sum += std::pow(a.at(x, y)[c] - b.at(x, y)[c], 2);
    return 255 * std::sqrt(sum / (3. * a.width * a.height));
}

} // namespace

TEST(Upscale, MatchesTheReference)
{
    Upscaler upscaler;
    forEachVariant([&](Format format, KernelSet set) {
        for (const auto [width, height, quality] :
             {std::array{31, 41, 1}, {47, 62, 7}, {20, 13, 2}, {2, 1, 3}, {90, 99, 4}}) {
            const TestFrame in = patchwork(width, height, format, 0.2), out(47, 62, format);
            upscaler.scale(in, out, quality, set);
            const auto reference = [&](int x, int y) {
                Rgba sum{};
                double total = 0;
                for (const auto& [j, down] : lanczosTaps(y, in.height, out.height))
                    for (const auto& [i, across] : lanczosTaps(x, in.width, out.width)) {
                        for (int c = 0; c < 4; ++c)
                            sum[c] += down * across * sharpened(in, i, j, c, std::min(quality, 4) / 8.);
                        total += down * across;
                    }
                for (double& value : sum) value /= total;
                return sum;
            };
            EXPECT_LE(out.stepsFrom(reference), 1) << width;
        }
    });
}

TEST(Upscale, ComesCloserToAPhotographThanBilinear)
{
    int width, height, channels;
    const std::unique_ptr<stbi_uc, void (*)(void*)> file(
        stbi_load("/usr/lib/python3/dist-packages/skimage/data/astronaut.png", &width, &height, &channels, 4),
        stbi_image_free);
    ASSERT_TRUE(file) << "needs the package python3-skimage";
    const TestFrame original(width, height, Format::rgba), half(width / 2, height / 2, Format::rgba),
        restored = original;
    stretch({file.get(), width * 4L, width, height, Format::rgba}, original);
    stretch(original, half);
    stretch(half, restored);
    const double bilinear = rmsError(restored, original);
    for (unsigned quality = 1; quality <= 4; ++quality) {
        Upscaler().scale(half, restored, quality);
        std::printf("quality %u: error %.2f, bilinear %.2f\n", quality, rmsError(restored, original),
                    bilinear);
        EXPECT_LT(rmsError(restored, original), 0.9 * bilinear);
    }
}
