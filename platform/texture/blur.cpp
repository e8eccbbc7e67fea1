#include "platform/texture/kernels/blur.h"
#include "platform/rows/rows.h"
#include "platform/texture/texture.h"
#include <cmath>

namespace vc::texture {
namespace {

constexpr int bandRows = 16;

// One half of a Gaussian kernel; the whole sums to 1.
std::vector<float> bell(double spread)
{
    std::vector<float> weights{1};
    float sum = 1;
    for (int i = 1; i <= std::ceil(spread * 3); ++i) {
        weights.push_back(float(std::exp(-.5 * i * i / (spread * spread))));
        sum += 2 * weights.back();
    }
    for (float& weight : weights) weight /= sum;
    return weights;
}

bool isOpaque(const Picture& picture)
{
    const uint32_t alpha = picture.format == Format::bgra ? 0xff000000 : 0xc0000000;
    uint32_t all = alpha;
    for (int y = 0; y < picture.height; ++y) {
        const auto* const row = reinterpret_cast<const uint32_t*>(picture.data + long(y) * picture.stride);
        for (int x = 0; x < picture.width; ++x) all &= row[x];
    }
    return all == alpha;
}

} // namespace

void Blur::soften(const Picture& picture, double spread)
{
    static const bool v3 = __builtin_cpu_supports("x86-64-v3");
    static const auto across = v3 ? v3::blurAcross : baseline::blurAcross;
    static const auto down = v3 ? v3::blurDown : baseline::blurDown;
    const std::vector<float> weights = bell(spread);
    between_.resize(std::max(between_.size(), size_t(picture.width) * picture.height * 4));
    const BlurJob job{picture.data,
                      picture.stride,
                      picture.width,
                      picture.height,
                      picture.format == Format::rgb10a2,
                      weights.data(),
                      int(weights.size()) - 1,
                      between_.data()};
    for (const auto pass : {across, down})
        rows::run(picture.height, bandRows, [&](int first, int end) {
            thread_local std::vector<float> line;
            const size_t room = 4 * (size_t(job.width) + 2 * job.radius);
            if (line.size() < room) line.resize(room);
            pass(job, first, end, line.data());
        });
}

// A blurred image has no fine detail, so most of the work is done on a downscaled copy.
bool Blur::apply(const Picture& in, Alpha alpha, const Picture& out, double spread)
{
    int factor = 2;
    while (spread / factor >= 3) factor *= 2;
    const int width = (in.width + factor - 1) / factor, height = (in.height + factor - 1) / factor;
    small_.resize(std::max(small_.size(), size_t(width) * height));
    const Picture small{reinterpret_cast<uint8_t*>(small_.data()), width * 4, width, height, in.format};
    constexpr Background transparent{0, 0, 0, 0};
    const Rect full{0, 0, in.width, in.height}, reduced{0, 0, width, height};
    const Layer shrunk{in, full, Flip::none, reduced, 1, alpha};
    mixer_.mix(small, transparent, {&shrunk, 1});

    const bool opaque = isOpaque(small);

    // Downscaling and upscaling also blur. A weaker blur is blended with the original, or, for images with
    // transparency, computed at full size.
    const double scaling = (3. * factor * factor - 1) / 12, share = std::min(spread * spread / scaling, 1.);
    if (share < 1 && !opaque) {
        const Layer whole{in, full, Flip::none, full, 1, alpha};
        mixer_.mix(out, transparent, {&whole, 1});
        soften(out, spread);
        return false;
    }
    const double rest = std::sqrt(std::max(spread * spread - scaling, 0.)) / factor;
    if (rest > .1) soften(small, rest);
    const Layer layers[] = {{in, full, Flip::none, full, 1, alpha},
                            {small, reduced, Flip::none, full, share, Alpha::premultiplied}};
    mixer_.mix(out, transparent, {layers + (share == 1), share == 1 ? 1u : 2u});
    return opaque;
}

} // namespace vc::texture
