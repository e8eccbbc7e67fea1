#include "platform/texture/kernels/yuv.h"
#ifdef __AVX2__
#include <immintrin.h>
#endif

namespace vc::texture::VC_KERNEL_SET {
namespace {

// All arithmetic is 16-bit, on blocks that fit the L1 cache, in simple loops that the compiler vectorises.
constexpr int block = 1024;
using Line = int16_t[block];
using HalfLine = int16_t[block / 2];

// A pixel is two of these, blue and green, red and alpha: so it, too, is read and written in 16 bits.
typedef uint16_t __attribute__((may_alias)) Half;

// a * b / 2^15, rounded: one instruction, when written like this.
inline int16_t times(int16_t a, int16_t b)
{
    return int16_t(((a * b >> 14) + 1) >> 1);
}
inline int16_t limited(int16_t value)
{
    return value < 0 ? 0 : value > 255 ? 255 : value;
}

// ---- to RGB

void twice(const HalfLine in, Line out)
{
    for (int i = 0; i < block / 2; ++i) out[2 * i] = out[2 * i + 1] = in[i];
}

template <int chromaStep>
void decode(const YuvFactors& f, const uint8_t* luma, const uint8_t* u, const uint8_t* v, uint32_t* out,
            int count)
{
    alignas(32) HalfLine red, green, blue;
    const int pairs = (count + 1) / 2;
    const int16_t redV = f.redV, greenU = f.greenU, greenV = f.greenV, blueU = f.blueU;
    for (int i = 0; i < pairs; ++i) {
        const int16_t cb = int16_t((u[i * chromaStep] - 128) * 128),
                      cr = int16_t((v[i * chromaStep] - 128) * 128);
        red[i] = times(cr, redV);
        green[i] = int16_t(times(cb, greenU) + times(cr, greenV));
        blue[i] = times(cb, blueU);
    }
    alignas(32) Line r, g, b;
    twice(red, r);
    twice(green, g);
    twice(blue, b);
    const int16_t offset = f.lumaOffset, factor = f.luma;
    Half* const halves = reinterpret_cast<Half*>(out);
#pragma GCC ivdep
    for (int i = 0; i < count; ++i) {
        const int16_t y = int16_t(times(int16_t((luma[i] - offset) * 128), factor) + 16);
        const int16_t red = limited(int16_t(int16_t(y + r[i]) >> 5));
        const int16_t green = limited(int16_t(int16_t(y + g[i]) >> 5));
        const int16_t blue = limited(int16_t(int16_t(y + b[i]) >> 5));
        halves[2 * i] = uint16_t(blue | green << 8);
        halves[2 * i + 1] = uint16_t(red | 0xff00);
    }
}

// ---- from RGB

void encodeLuma(const YuvFactors& f, const uint32_t* in, uint8_t* luma, int count)
{
    const int16_t fb = f.y[0], fg = f.y[1], fr = f.y[2], offset = f.lumaOffset;
    const Half* const halves = reinterpret_cast<const Half*>(in);
#pragma GCC ivdep
    for (int i = 0; i < count; ++i) {
        const uint16_t blueGreen = halves[2 * i], red = halves[2 * i + 1];
        const int16_t b = int16_t((blueGreen & 255) << 7), g = int16_t(blueGreen >> 8 << 7),
                      r = int16_t((red & 255) << 7);
        const int16_t sum = int16_t(times(b, fb) + times(g, fg) + times(r, fr));
        luma[i] = uint8_t((int16_t(sum + 64) >> 7) + offset);
    }
}

// Means of two by two pixels, times 128. Two channels are summed at once.
void mean(const uint32_t* first, const uint32_t* second, HalfLine b, HalfLine g, HalfLine r, int count)
{
    constexpr uint32_t even = 0x00ff00ff;
    const auto keep = [&](int i, uint32_t br, uint32_t ga) {
        b[i] = int16_t((br & 0xffff) << 5);
        r[i] = int16_t(br >> 16 << 5);
        g[i] = int16_t((ga & 0xffff) << 5);
    };
#pragma GCC ivdep
    for (int i = 0; i < count / 2; ++i) {
        const uint32_t p = first[2 * i], q = first[2 * i + 1], s = second[2 * i], t = second[2 * i + 1];
        keep(i, (p & even) + (q & even) + (s & even) + (t & even),
             (p >> 8 & even) + (q >> 8 & even) + (s >> 8 & even) + (t >> 8 & even));
    }
    if (count & 1) {
        const uint32_t p = first[count - 1], s = second[count - 1];
        keep(count / 2, 2 * ((p & even) + (s & even)), 2 * ((p >> 8 & even) + (s >> 8 & even)));
    }
}

void encodeChroma(const int16_t* factors, const HalfLine b, const HalfLine g, const HalfLine r, uint8_t* out,
                  int pairs)
{
    const int16_t fb = factors[0], fg = factors[1], fr = factors[2];
#pragma GCC ivdep
    for (int i = 0; i < pairs; ++i) {
        const int16_t sum = int16_t(times(b[i], fb) + times(g[i], fg) + times(r[i], fr));
        out[i] = uint8_t(limited(int16_t((int16_t(sum + 64) >> 7) + 128)));
    }
}

// ---- two pixels in a word: YUY2 and its like. The shifts say where the parts are.

struct Layout {
    explicit Layout(const YuvRow& row)
        : start(row.luma < row.u ? row.luma : row.u), luma(int(row.luma - start) * 8),
          u(int(row.u - start) * 8), v(int(row.v - start) * 8)
    {
    }
    uint8_t* start;
    int luma, u, v;
};
typedef uint32_t __attribute__((may_alias, aligned(1))) Pair;

void unpack(const Layout& layout, int x, uint8_t* luma, uint8_t* u, uint8_t* v, int pairs)
{
    const Pair* const in = reinterpret_cast<const Pair*>(layout.start + x * 2);
    const int atLuma = layout.luma, atU = layout.u, atV = layout.v;
#pragma GCC ivdep
    for (int i = 0; i < pairs; ++i) {
        luma[2 * i] = uint8_t(in[i] >> atLuma);
        luma[2 * i + 1] = uint8_t(in[i] >> (atLuma + 16));
        u[i] = uint8_t(in[i] >> atU);
        v[i] = uint8_t(in[i] >> atV);
    }
}

void pack(const Layout& layout, int x, const uint8_t* luma, const uint8_t* u, const uint8_t* v, int pairs)
{
    Pair* const out = reinterpret_cast<Pair*>(layout.start + x * 2);
    const int atLuma = layout.luma, atU = layout.u, atV = layout.v;
#pragma GCC ivdep
    for (int i = 0; i < pairs; ++i)
        out[i] = uint32_t(luma[2 * i]) << atLuma | uint32_t(luma[2 * i + 1]) << (atLuma + 16) |
                 uint32_t(u[i]) << atU | uint32_t(v[i]) << atV;
}

#ifdef __AVX2__

// ---- 32 pixels at a time. These return how many they have done; the loops above do the rest.

__m256i load(const void* from)
{
    return _mm256_loadu_si256(static_cast<const __m256i*>(from));
}

void store(void* to, __m256i value)
{
    _mm256_storeu_si256(static_cast<__m256i*>(to), value);
}

// After packing two vectors, which happens in each half by itself.
__m256i inOrder(__m256i packed)
{
    return _mm256_permute4x64_epi64(packed, 0xd8);
}

int decodeFast(const YuvFactors& f, const YuvRow& in, uint32_t* out, int width)
{
    const auto all = [](int value) { return _mm256_set1_epi16(int16_t(value)); };
    const __m256i low = all(255), opaque = all(-1), zero = _mm256_setzero_si256();
    const bool lumaFirst = in.luma < in.u, uFirst = in.u < in.v;
    const uint8_t* const chroma = uFirst ? in.u : in.v;
    int x = 0;
    for (; x + 32 <= width; x += 32) {
        __m256i luma, u, v;
        if (in.chromaStep == 1) {
            luma = load(in.luma + x);
            u = _mm256_cvtepu8_epi16(_mm_loadu_si128(reinterpret_cast<const __m128i*>(in.u + x / 2)));
            v = _mm256_cvtepu8_epi16(_mm_loadu_si128(reinterpret_cast<const __m128i*>(in.v + x / 2)));
        } else {
            __m256i both;
            if (in.lumaStep == 1) {
                luma = load(in.luma + x);
                both = load(chroma + x);
            } else {
                const uint8_t* const start = (lumaFirst ? in.luma : chroma) + x * 2;
                const __m256i a = load(start), b = load(start + 32);
                const __m256i even =
                    inOrder(_mm256_packus_epi16(_mm256_and_si256(a, low), _mm256_and_si256(b, low)));
                const __m256i odd =
                    inOrder(_mm256_packus_epi16(_mm256_srli_epi16(a, 8), _mm256_srli_epi16(b, 8)));
                luma = lumaFirst ? even : odd;
                both = lumaFirst ? odd : even;
            }
            const __m256i even = _mm256_and_si256(both, low), odd = _mm256_srli_epi16(both, 8);
            u = uFirst ? even : odd;
            v = uFirst ? odd : even;
        }
        const auto centred = [&](__m256i value) {
            return _mm256_slli_epi16(_mm256_sub_epi16(value, all(128)), 7);
        };
        const __m256i cb = centred(u), cr = centred(v);
        const __m256i red = _mm256_mulhrs_epi16(cr, all(f.redV)),
                      blue = _mm256_mulhrs_epi16(cb, all(f.blueU));
        const __m256i green =
            _mm256_add_epi16(_mm256_mulhrs_epi16(cb, all(f.greenU)), _mm256_mulhrs_epi16(cr, all(f.greenV)));
        const auto brightness = [&](__m256i value) {
            const __m256i y = _mm256_slli_epi16(_mm256_sub_epi16(value, all(f.lumaOffset)), 7);
            return _mm256_add_epi16(_mm256_mulhrs_epi16(y, all(f.luma)), all(16));
        };
        const __m256i y0 = brightness(_mm256_unpacklo_epi8(luma, zero)),
                      y1 = brightness(_mm256_unpackhi_epi8(luma, zero));
        const auto channel = [&](__m256i part) { // each sample counts for two pixels
            return _mm256_packus_epi16(
                _mm256_srai_epi16(_mm256_add_epi16(y0, _mm256_unpacklo_epi16(part, part)), 5),
                _mm256_srai_epi16(_mm256_add_epi16(y1, _mm256_unpackhi_epi16(part, part)), 5));
        };
        const __m256i b = channel(blue), g = channel(green), r = channel(red);
        const __m256i bg0 = _mm256_unpacklo_epi8(b, g), bg1 = _mm256_unpackhi_epi8(b, g);
        const __m256i ra0 = _mm256_unpacklo_epi8(r, opaque), ra1 = _mm256_unpackhi_epi8(r, opaque);
        const __m256i p0 = _mm256_unpacklo_epi16(bg0, ra0), p1 = _mm256_unpackhi_epi16(bg0, ra0),
                      p2 = _mm256_unpacklo_epi16(bg1, ra1), p3 = _mm256_unpackhi_epi16(bg1, ra1);
        store(out + x, _mm256_permute2x128_si256(p0, p1, 0x20));
        store(out + x + 8, _mm256_permute2x128_si256(p2, p3, 0x20));
        store(out + x + 16, _mm256_permute2x128_si256(p0, p1, 0x31));
        store(out + x + 24, _mm256_permute2x128_si256(p2, p3, 0x31));
    }
    return x;
}

// The factors of blue and red, and of green and alpha, for pixels in 16-bit lanes.
struct Weights {
    explicit Weights(const int16_t* f)
        : blueRed(_mm256_set1_epi32(int(uint16_t(f[0]) | uint32_t(uint16_t(f[2])) << 16))),
          green(_mm256_set1_epi32(uint16_t(f[1])))
    {
    }
    __m256i sum(__m256i br, __m256i ga) const
    {
        return _mm256_add_epi32(_mm256_madd_epi16(br, blueRed), _mm256_madd_epi16(ga, green));
    }
    __m256i blueRed, green;
};

int encodeLumaFast(const YuvFactors& f, const uint32_t* in, uint8_t* luma, int count)
{
    const Weights weights(f.y);
    const __m256i even = _mm256_set1_epi32(0x00ff00ff);
    const __m256i offset = _mm256_set1_epi32((f.lumaOffset << 15) + (1 << 14));
    const __m256i order = _mm256_setr_epi32(0, 4, 1, 5, 2, 6, 3, 7);
    int x = 0;
    for (; x + 32 <= count; x += 32) {
        const auto eight = [&](int at) {
            const __m256i pixels = load(in + x + at);
            const __m256i sum = weights.sum(_mm256_and_si256(pixels, even), _mm256_srli_epi16(pixels, 8));
            return _mm256_srli_epi32(_mm256_add_epi32(sum, offset), 15);
        };
        const __m256i a = _mm256_packs_epi32(eight(0), eight(8)),
                      b = _mm256_packs_epi32(eight(16), eight(24));
        store(luma + x, _mm256_permutevar8x32_epi32(_mm256_packus_epi16(a, b), order));
    }
    return x;
}

int encodeChromaFast(const YuvFactors& f, const uint32_t* first, const uint32_t* second, uint8_t* u,
                     uint8_t* v, int count)
{
    const Weights weights[] = {Weights(f.u), Weights(f.v)};
    const __m256i even = _mm256_set1_epi32(0x00ff00ff);
    const __m256i offset = _mm256_set1_epi32((128 << 17) + (1 << 16));
    int x = 0;
    for (; x + 32 <= count; x += 32) {
        __m256i br[4], ga[4];
        for (int i = 0; i < 4; ++i) {
            const __m256i a = load(first + x + i * 8), b = load(second + x + i * 8);
            br[i] = _mm256_add_epi16(_mm256_and_si256(a, even), _mm256_and_si256(b, even));
            ga[i] = _mm256_add_epi16(_mm256_srli_epi16(a, 8), _mm256_srli_epi16(b, 8));
        }
        for (int plane = 0; plane < 2; ++plane) {
            const auto eight = [&](int i) {
                const __m256i pairs = _mm256_hadd_epi32(weights[plane].sum(br[i], ga[i]),
                                                        weights[plane].sum(br[i + 1], ga[i + 1]));
                return inOrder(_mm256_srai_epi32(_mm256_add_epi32(pairs, offset), 17));
            };
            const __m256i sixteen = inOrder(_mm256_packs_epi32(eight(0), eight(2)));
            _mm_storeu_si128(
                reinterpret_cast<__m128i*>((plane ? v : u) + x / 2),
                _mm_packus_epi16(_mm256_castsi256_si128(sixteen), _mm256_extracti128_si256(sixteen, 1)));
        }
    }
    return x;
}

#else

int decodeFast(const YuvFactors&, const YuvRow&, uint32_t*, int)
{
    return 0;
}
int encodeLumaFast(const YuvFactors&, const uint32_t*, uint8_t*, int)
{
    return 0;
}
int encodeChromaFast(const YuvFactors&, const uint32_t*, const uint32_t*, uint8_t*, uint8_t*, int)
{
    return 0;
}

#endif

void blend(const uint8_t* a, const uint8_t* b, int share, uint8_t* out, int count)
{
    if (share == 128) { // a single instruction
#pragma GCC ivdep
        for (int i = 0; i < count; ++i) out[i] = uint8_t((a[i] + b[i] + 1) >> 1);
        return;
    }
    const uint16_t s = uint16_t(share), rest = uint16_t(256 - share);
#pragma GCC ivdep
    for (int i = 0; i < count; ++i) out[i] = uint8_t(uint16_t(a[i] * rest + b[i] * s + 128) >> 8);
}

} // namespace

YuvRow blendYuv(const YuvRow& a, const YuvRow& b, int share, uint8_t* store, int width)
{
    const int pairs = (width + 1) / 2;
    const auto add = [&](const uint8_t* from, const uint8_t* other, int count) {
        uint8_t* const result = store;
        blend(from, other, share, result, count);
        store += (count + 31) & ~31;
        return result;
    };
    YuvRow out = a;
    if (a.lumaStep == 2) {
        const uint8_t* const start = Layout(a).start;
        uint8_t* const result = add(start, Layout(b).start, pairs * 4);
        out.luma = result + (a.luma - start), out.u = result + (a.u - start), out.v = result + (a.v - start);
        return out;
    }
    out.luma = add(a.luma, b.luma, width);
    if (a.chromaStep == 1) {
        out.u = add(a.u, b.u, pairs), out.v = add(a.v, b.v, pairs);
    } else {
        const uint8_t* const start = a.u < a.v ? a.u : a.v;
        uint8_t* const result = add(start, b.u < b.v ? b.u : b.v, pairs * 2);
        out.u = result + (a.u - start), out.v = result + (a.v - start);
    }
    return out;
}

void fromYuv(const YuvFactors& f, const YuvRow& in, uint32_t* out, int width)
{
    for (int x = decodeFast(f, in, out, width); x < width; x += block) {
        const int count = width - x < block ? width - x : block;
        if (in.lumaStep == 2) {
            uint8_t luma[block], u[block / 2], v[block / 2];
            unpack(Layout(in), x, luma, u, v, (count + 1) / 2);
            decode<1>(f, luma, u, v, out + x, count);
        } else if (in.chromaStep == 2) {
            decode<2>(f, in.luma + x, in.u + x, in.v + x, out + x, count);
        } else {
            decode<1>(f, in.luma + x, in.u + x / 2, in.v + x / 2, out + x, count);
        }
    }
}

void toYuv(const YuvFactors& f, const uint32_t* first, const uint32_t* second, const YuvRow& out,
           uint8_t* secondLuma, int width)
{
    const bool packed = out.lumaStep == 2, planar = out.chromaStep == 1;
    for (int x = 0; x < width; x += block) {
        const int count = width - x < block ? width - x : block, pairs = (count + 1) / 2;
        uint8_t luma[block], u[block / 2], v[block / 2];
        const auto encode = [&](const uint32_t* in, uint8_t* to) {
            const int done = encodeLumaFast(f, in, to, count);
            encodeLuma(f, in + done, to + done, count - done);
        };
        encode(first + x, packed ? luma : out.luma + x);
        if (first != second) encode(second + x, secondLuma + x);

        uint8_t *const toU = planar ? out.u + x / 2 : u, *const toV = planar ? out.v + x / 2 : v;
        const int done = encodeChromaFast(f, first + x, second + x, toU, toV, count);
        if (done < count) {
            alignas(32) HalfLine b, g, r;
            mean(first + x + done, second + x + done, b, g, r, count - done);
            encodeChroma(f.u, b, g, r, toU + done / 2, pairs - done / 2);
            encodeChroma(f.v, b, g, r, toV + done / 2, pairs - done / 2);
        }
        if (packed) {
            if (count & 1) luma[count] = luma[count - 1];
            pack(Layout(out), x, luma, u, v, pairs);
        } else if (!planar) {
            uint8_t* const both = (out.u < out.v ? out.u : out.v) + x;
            const uint8_t *const even = out.u < out.v ? u : v, *const odd = out.u < out.v ? v : u;
#pragma GCC ivdep
            for (int i = 0; i < pairs; ++i) both[2 * i] = even[i], both[2 * i + 1] = odd[i];
        }
    }
}

} // namespace vc::texture::VC_KERNEL_SET
