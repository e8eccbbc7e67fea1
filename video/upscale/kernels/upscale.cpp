#include "video/upscale/kernels/upscale.h"
#include "video/simd.h"

namespace vc::video::VC_KERNEL_SET {
namespace {

// Scratch rows hold the four channel codes of each pixel side by side, in the order of their bits.
using Quad = __m128;

template <class Pixel>
VC_INLINE Quad unpack(uint32_t p)
{
    if (Pixel::ten) return _mm_cvtepi32_ps(_mm_setr_epi32(p & 1023, p >> 10 & 1023, p >> 20 & 1023, p >> 30));
    const __m128i zero = _mm_setzero_si128();
    return _mm_cvtepi32_ps(_mm_unpacklo_epi16(_mm_unpacklo_epi8(_mm_cvtsi32_si128(int(p)), zero), zero));
}

template <class Pixel>
VC_INLINE uint32_t pack(Quad quad)
{
    if (Pixel::ten) {
        const auto c =
            __v4su(_mm_cvtps_epi32(_mm_min_ps(_mm_max_ps(quad, Quad{}), Quad{1023, 1023, 1023, 3})));
        return c[0] | c[1] << 10 | c[2] << 20 | c[3] << 30;
    }
    const __m128i words = _mm_packs_epi32(_mm_cvtps_epi32(quad), _mm_setzero_si128());
    return uint32_t(_mm_cvtsi128_si32(_mm_packus_epi16(words, words)));
}

// Writes the row with one repeated pixel on each side.
template <class Pixel>
void unpackRow(const Frame& in, int y, float* to)
{
    const uint32_t* const row = in.row(clampIndex(y, in.height));
    const int width = in.width;
    _mm_storeu_ps(to, unpack<Pixel>(row[0]));
    for (int x = 0; x < width; ++x) _mm_storeu_ps(to + 4 + 4 * x, unpack<Pixel>(row[x]));
    _mm_storeu_ps(to + 4 + 4 * width, unpack<Pixel>(row[width - 1]));
}

void sharpenRow(const float* above, const float* row, const float* below, float* to, int count, float amount)
{
    for (int i = 0; i < count; i += lanes) {
        const Floats left = load(row + i), centre = load(row + i + 4), right = load(row + i + 8);
        const Floats up = load(above + i + 4), down = load(below + i + 4);
        const Floats sharp = centre + amount * (centre - 0.25f * (left + right + up + down));
        store(to + i, clamp(sharp, min(min(min(left, right), min(up, down)), centre),
                            max(max(max(left, right), max(up, down)), centre)));
    }
}

// A fixed count of taps lets the compiler unroll the common case; 0 takes it from the job.
template <class Pixel, int fixedTaps>
void scaleAcross(const UpscaleJob::Filter filter, const float* line, uint32_t* out, int width)
{
    const int taps = fixedTaps ? fixedTaps : filter.taps;
    for (int x = 0; x < width; ++x) {
        const float *const from = line + 4 * filter.first[x], *const weights =
                                                                  filter.weights + long(x) * taps;
        Quad sum{};
        for (int tap = 0; tap < taps; ++tap) sum += _mm_loadu_ps(from + 4 * tap) * weights[tap];
        out[x] = pack<Pixel>(sum);
    }
}

template <class Pixel>
void scaleRows(const UpscaleJob job, int first, int end, float* scratch)
{
    const int taps = job.down.taps, count = 4 * job.in.width;
    float* const line = scratch;
    // Two rings: the last three input rows, and the last `taps` sharpened rows.
    const auto plain = [&](int y) { return scratch + (1 + (y + 3) % 3) * job.rowLength; };
    const auto sharp = [&](int y) { return scratch + (4 + y % taps) * job.rowLength; };

    int next = job.down.first[first];
    for (int y = next - 1; y <= next; ++y) unpackRow<Pixel>(job.in, y, plain(y));
    for (int y = first; y < end; ++y) {
        const int top = job.down.first[y];
        for (; next < top + taps; ++next) {
            unpackRow<Pixel>(job.in, next + 1, plain(next + 1));
            sharpenRow(plain(next - 1), plain(next), plain(next + 1), sharp(next), count, job.sharpening);
        }
        const float* const weights = job.down.weights + long(y) * taps;
        if (taps == 6) {
            const float* rows[6];
            for (int tap = 0; tap < 6; ++tap) rows[tap] = sharp(top + tap);
            for (int i = 0; i < count; i += lanes) {
                Floats sum{};
                for (int tap = 0; tap < 6; ++tap) sum += load(rows[tap] + i) * weights[tap];
                store(line + i, sum);
            }
        } else {
            __builtin_memset(line, 0, job.rowLength * sizeof(float));
            for (int tap = 0; tap < taps; ++tap) {
                const float* const row = sharp(top + tap);
                for (int i = 0; i < count; i += lanes)
                    store(line + i, load(line + i) + load(row + i) * weights[tap]);
            }
        }
        (job.across.taps == 6 ? scaleAcross<Pixel, 6> : scaleAcross<Pixel, 0>)(job.across, line,
                                                                               job.out.row(y), job.out.width);
    }
}

} // namespace

void upscaleRows(const UpscaleJob& job, int first, int end, float* scratch)
{
    // The order of the channels does not matter here.
    if (job.in.format == Format::rgb10a2)
        scaleRows<Layout<Format::rgb10a2>>(job, first, end, scratch);
    else
        scaleRows<Layout<Format::bgra>>(job, first, end, scratch);
}

} // namespace vc::video::VC_KERNEL_SET
