#include "video/warp/kernels/warp.h"
#include "video/simd.h"

namespace vc::video::VC_KERNEL_SET {
namespace {

struct Pair {
    Words left, right;
};

// Loads two adjacent pixels for each lane. One 64-bit load per lane is faster than two gathers.
VC_INLINE Pair loadPairs(const uint32_t* pixels, const uint32_t* index)
{
    const auto two = [&](int lane) {
        const auto at = [&](int i) { return reinterpret_cast<const __m128i*>(pixels + index[i]); };
        return _mm_castsi128_ps(_mm_unpacklo_epi64(_mm_loadl_epi64(at(lane)), _mm_loadl_epi64(at(lane + 1))));
    };
#ifdef __AVX2__
    const Floats a = _mm256_set_m128(two(4), two(0)), b = _mm256_set_m128(two(6), two(2));
#else
    const Floats a = two(0), b = two(2);
#endif
    return {Words(VC_SIMD(shuffle_ps)(a, b, 0x88)), Words(VC_SIMD(shuffle_ps)(a, b, 0xdd))};
}

// Bilinear sampling at pixel positions, where the centre of the first pixel is 0.
template <class Pixel>
VC_INLINE Words sample(const Frame& in, Floats x, Floats y)
{
    x = clamp(x, 0.f, float(in.width - 1));
    y = clamp(y, 0.f, float(in.height - 1));
    const Ints left = truncated(min(x, max(float(in.width - 2), 0.f)));
    const Ints top = truncated(min(y, max(float(in.height - 2), 0.f)));
    const Ints index = top * int(in.stride / 4) + left;
    const uint32_t *upperRow = in.row(0), *lowerRow = in.row(in.height > 1);
    Pair upper, lower;
    if (in.width > 1) [[likely]] {
        uint32_t indices[lanes];
        store(indices, Words(index));
        upper = loadPairs(upperRow, indices);
        lower = loadPairs(lowerRow, indices);
    } else {
        upper.left = upper.right = gather(upperRow, index);
        lower.left = lower.right = gather(lowerRow, index);
    }

    const Floats u = x - toFloats(left), v = y - toFloats(top);
    const Floats w11 = u * v, w01 = u - w11, w10 = v - w11, w00 = 1.f - u - w10;
    const auto channel = [&](int shift, uint32_t bits) {
        const auto of = [&](Words pixels) { return toFloats(Ints(pixels >> shift & bits)); };
        return Words(rounded(of(upper.left) * w00 + of(upper.right) * w01 + of(lower.left) * w10 +
                             of(lower.right) * w11))
               << shift;
    };
    return channel(Pixel::red, Pixel::top) | channel(Pixel::green, Pixel::top) |
           channel(Pixel::blue, Pixel::top) | channel(Pixel::alphaShift, Pixel::alphaTop);
}

template <class Pixel>
void warpRow(const WarpJob job, int y)
{
    const float* const m = job.matrix;
    const float py = float(y) + 0.5f;
    for (int x = 0; x < job.out.width; x += lanes) {
        const Floats px = columns(x) + 0.5f, scale = 1.f / (m[6] * px + (m[7] * py + m[8]));
        const Floats qx = (m[0] * px + (m[1] * py + m[2])) * scale,
                     qy = (m[3] * px + (m[4] * py + m[5])) * scale;
        // A division by zero gives infinity or NaN, which both count as outside.
        const Mask inside =
            (qx >= 0.f) & (qx <= float(job.in.width)) & (qy >= 0.f) & (qy <= float(job.in.height));
        storeClipped(job.out.row(y), x, job.out.width,
                     sample<Pixel>(job.in, qx - 0.5f, qy - 0.5f) & Words(inside));
    }
}

} // namespace

void warpRows(const WarpJob& job, int first, int end)
{
    withLayout(job.in.format, [&]<class Pixel>(Pixel) {
        for (int y = first; y < end; ++y) warpRow<Pixel>(job, y);
    });
}

} // namespace vc::video::VC_KERNEL_SET
