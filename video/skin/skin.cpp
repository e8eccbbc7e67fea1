#include "video/skin/skin.h"
#include "platform/rows/rows.h"
#include "video/skin/kernels/kernels.h"
#include <algorithm>
#include <cmath>

namespace vc::video {

void SkinFilter::apply(const Frame& in, const Frame& out, int soften, int brighten, KernelSet set)
{
    using namespace skin;
    const Kernels& kernels = VC_PICK_KERNEL(set, kernels);

    const long planeStride = in.width + 2 * margin, rowStride = planeCount * planeStride;
    planes_.resize(size_t(rowStride) * (in.height + 2 * margin));
    const auto planesAt = [&](int y) {
        return Planes{planes_.data() + (y + margin) * rowStride + margin, planeStride, rowStride};
    };
    rows::run(in.height + 2 * margin, 16, [&](int first, int end) {
        for (int y = first - margin; y < end - margin; ++y)
            kernels.split(in.row(std::clamp(y, 0, in.height - 1)), in.width, in.format, planesAt(y));
    });

    const float level = float(brighten) / 100;
    const Strength strength{.smooth = 0.02f * float(soften) / 25,
                            .skinLight = 0.2f * std::pow(level, 7.f),
                            .otherLight = brighten ? 0.02f * (10 * level + 1) : 0,
                            .nearWeight = std::min(0.353553f + std::pow(level, 7.f), 1.f),
                            .otherShare = brighten ? 0.15f : 1,
                            .detail = soften || brighten ? 2.f : 0};
    rows::run(in.height, 8, [&](int first, int end) {
        for (int y = first; y < end; ++y)
            kernels.filter(planesAt(y), strength, in.row(y), out.row(y), in.width, in.format);
    });
}

} // namespace vc::video
