#include "platform/texture/kernels/yuv.h"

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

} // namespace

void fromYuv(const YuvFactors& f, const YuvRow& in, uint32_t* out, int width)
{
    for (int x = 0; x < width; x += block) {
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
        encodeLuma(f, first + x, packed ? luma : out.luma + x, count);
        if (first != second) encodeLuma(f, second + x, secondLuma + x, count);

        alignas(32) HalfLine b, g, r;
        mean(first + x, second + x, b, g, r, count);
        encodeChroma(f.u, b, g, r, planar ? out.u + x / 2 : u, pairs);
        encodeChroma(f.v, b, g, r, planar ? out.v + x / 2 : v, pairs);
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
