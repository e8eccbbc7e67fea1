#include "video/upscale/upscale.h"
#include "platform/rows/rows.h"
#include "video/upscale/kernels/upscale.h"
#include <algorithm>
#include <cmath>
#include <numbers>

namespace vc::video {
namespace {

constexpr int lobes = 3;

double lanczos(double x)
{
    if (std::abs(x) >= lobes) return 0;
    const double angle = x * std::numbers::pi;
    return x == 0 ? 1 : lobes * std::sin(angle) * std::sin(angle / lobes) / (angle * angle);
}

} // namespace

void Upscaler::Axis::prepare(int inputs, int outputs)
{
    if (from == inputs && to == outputs) return;
    from = inputs;
    to = outputs;
    const double step = double(from) / to, widening = std::max(step, 1.); // a reduction needs a wider filter
    const int reach = int(std::ceil(lobes * widening));
    taps = std::min(2 * reach, from);
    first.resize(to);
    weights.assign(size_t(to) * taps, 0);
    for (int i = 0; i < to; ++i) {
        const double centre = (i + 0.5) * step - 0.5;
        const int start = int(std::floor(centre)) - reach + 1;
        first[i] = std::clamp(start, 0, from - taps);
        float* const own = &weights[size_t(i) * taps];
        double total = 0;
        for (int at = start; at < start + 2 * reach; ++at) {
            const double weight = lanczos((at - centre) / widening);
            own[std::clamp(at, 0, from - 1) - first[i]] += float(weight); // outside, the edge repeats
            total += weight;
        }
        for (int tap = 0; tap < taps; ++tap) own[tap] /= float(total);
    }
}

void Upscaler::scale(const Frame& in, const Frame& out, unsigned quality, KernelSet set)
{
    across_.prepare(in.width, out.width);
    down_.prepare(in.height, out.height);
    const UpscaleJob job{in,
                         out,
                         {across_.taps, across_.first.data(), across_.weights.data()},
                         {down_.taps, down_.first.data(), down_.weights.data()},
                         0.125f * float(std::min(quality, 4u)),
                         (in.width + 4L) / 2 * 8};
    rows::run(out.height, 45, [&](int first, int end) {
        thread_local std::vector<float> scratch;
        scratch.resize(std::max(scratch.size(), size_t(job.rowLength) * (job.down.taps + 4)));
        VC_PICK_KERNEL(set, upscaleRows)(job, first, end, scratch.data());
    });
}

} // namespace vc::video
