#include "video/denoise/kernels/jobs.h"
#include "video/simd.h"

namespace vc::video::VC_KERNEL_SET {
namespace {

// 2 exp(-0.08 age^2)
constexpr float weights[] = {1.8462327f, 1.4522980f, 0.9735044f, 0.5560746f,
                             0.2706706f, 0.1122695f, 0.0396822f, 0.0119520f};
constexpr float toYuv[3][3] = {
    {0.299f, 0.587f, 0.114f}, {-0.14713f, -0.28886f, 0.436f}, {0.615f, -0.51499f, -0.10001f}};

// YUV is linear in RGB, so only the differences are converted and the mean is taken in RGB.
template <class Pixel>
void temporalRow(const TemporalJob& job, int y)
{
    constexpr float frameLimit = 0.02f * Pixel::top, totalLimit = 0.04f * Pixel::top;
    const int width = job.out.width;
    const uint32_t* rows[9];
    for (int age = 0; age < 9; ++age) rows[age] = job.frames[age].row(y);

    for (int x = 0; x < width; x += lanes) {
        const Rgb current = Pixel::codes(loadClamped(rows[0], x, width));
        Rgb sum{};
        Floats total{}, accumulated[3]{};
#pragma GCC unroll 8
        for (int age = 1; age < 9; ++age) {
            const Rgb change = Pixel::codes(loadClamped(rows[age], x, width)) - current;
            Mask accepted = ~Mask{};
            for (int c = 0; c < 3; ++c) {
                const Floats distance = abs(dot(change, toYuv[c][0], toYuv[c][1], toYuv[c][2]));
                accumulated[c] += where(accepted, distance);
                accepted &= (distance <= frameLimit) & (accumulated[c] <= totalLimit);
            }
            const Floats weight = where(accepted, weights[age - 1]);
            sum = sum + change * weight;
            total += weight;
        }
        const Rgb mean = current + sum * (1.f / max(total, 1e-6f));
        storeClipped(job.out.row(y), x, width, Pixel::pack(mean * (1.f / Pixel::top)) | Pixel::alphaBits);
    }
}

} // namespace

void temporalRows(const TemporalJob& job, int first, int end)
{
    withLayout(job.out.format, [&]<class Pixel>(Pixel) {
        for (int y = first; y < end; ++y) temporalRow<Pixel>(job, y);
    });
}

} // namespace vc::video::VC_KERNEL_SET
