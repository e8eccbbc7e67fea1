// Vectors of adjacent pixels for kernel files, so that a formula reads as it would for one pixel. A
// comparison gives a mask, `mask ? a : b` selects per lane, and any(mask) lets a kernel skip work that no
// lane needs.
//
// A kernel file is compiled for two instruction sets. It must not call inline functions of the standard
// library, because the linker would keep only one of the two copies.
#pragma once
#include "video/frame.h"
#include <immintrin.h>

#define VC_INLINE [[gnu::always_inline]] inline

namespace vc::video::VC_KERNEL_SET {

#ifdef __AVX2__
constexpr int lanes = 8;
#define VC_SIMD(name) _mm256_##name
#else
constexpr int lanes = 4;
#define VC_SIMD(name) _mm_##name
#endif

using Floats [[gnu::vector_size(lanes * 4)]] = float;
using Ints [[gnu::vector_size(lanes * 4)]] = int32_t;
using Words [[gnu::vector_size(lanes * 4)]] = uint32_t;
using Bytes [[gnu::vector_size(lanes * 4)]] = uint8_t;
using Mask = Ints;

// ---- Arithmetic

VC_INLINE Floats all(float value)
{
    return value - Floats{};
}
VC_INLINE Floats all(Floats values)
{
    return values;
}
VC_INLINE Floats toFloats(Ints values)
{
    return __builtin_convertvector(values, Floats);
}
VC_INLINE Ints truncated(Floats values)
{
    return Ints(VC_SIMD(cvttps_epi32)(values));
}
VC_INLINE Ints rounded(Floats values)
{
    return Ints(VC_SIMD(cvtps_epi32)(values));
}
VC_INLINE bool any(Mask mask)
{
    return VC_SIMD(movemask_ps)(Floats(mask));
}

// If `a` is NaN, these return the other argument. Hence clamp() and saturate() never return NaN.
VC_INLINE Floats min(auto a, auto b)
{
    return VC_SIMD(min_ps)(all(a), all(b));
}
VC_INLINE Floats max(auto a, auto b)
{
    return VC_SIMD(max_ps)(all(a), all(b));
}
VC_INLINE Floats clamp(auto a, auto low, auto high)
{
    return min(max(a, low), high);
}
VC_INLINE Floats saturate(auto a)
{
    return clamp(a, 0.f, 1.f);
}
VC_INLINE Floats abs(Floats a)
{
    return Floats(Ints(a) & 0x7fffffff);
}
VC_INLINE Floats sqrt(Floats a)
{
    return VC_SIMD(sqrt_ps)(a);
}
VC_INLINE Floats square(Floats a)
{
    return a * a;
}
VC_INLINE Floats mix(auto from, auto to, auto share)
{
    return all(from) + share * (to - from);
}
VC_INLINE Floats where(Mask mask, auto value)
{
    return Floats(Ints(all(value)) & mask);
}
VC_INLINE Floats smoothstep(Floats t)
{
    t = saturate(t);
    return t * t * (3.f - 2.f * t);
}
VC_INLINE Floats floor(Floats a)
{
#ifdef __AVX2__
    return _mm256_floor_ps(a);
#else
    const Floats whole = toFloats(truncated(a));
    return whole - where(whole > a, 1.f);
#endif
}

// Both are accurate to about 1e-6. Arguments of log2 below 1e-30 count as that.
VC_INLINE Floats exp2(Floats x)
{
    x = max(x, -120.f);
    const Ints whole = rounded(x);
    const Floats f = x - toFloats(whole), f2 = f * f;
    const Floats power = (1.f + f * 0.69314697f) +
                         f2 * ((0.24022120f + f * 0.05550713f) + f2 * (0.00967554f + f * 0.00132765f));
    return Floats(Words(power) + (Words(whole) << 23));
}
VC_INLINE Floats log2(Floats x)
{
    const Ints bits = Ints(max(x, 1e-30f)), exponent = (bits - 0x3f3504f3) >> 23;
    const Floats mantissa = Floats(Words(bits) - (Words(exponent) << 23)); // from sqrt(1/2) to sqrt(2)
    const Floats s = (mantissa - 1.f) / (mantissa + 1.f), s2 = s * s;
    return toFloats(exponent) + s * (2.88539129f + s2 * (0.96147063f + s2 * 0.59897388f));
}
VC_INLINE Floats pow(Floats x, float exponent)
{
    return exp2(log2(x) * exponent);
}

// ---- Memory

VC_INLINE Floats load(const float* from)
{
    return VC_SIMD(loadu_ps)(from);
}
VC_INLINE Words load(const uint32_t* from)
{
    Words words;
    __builtin_memcpy(&words, from, sizeof words);
    return words;
}
VC_INLINE void store(float* to, Floats values)
{
    VC_SIMD(storeu_ps)(to, values);
}
VC_INLINE void store(uint32_t* to, Words words)
{
    __builtin_memcpy(to, &words, sizeof words);
}

VC_INLINE int clampIndex(int index, int size)
{
    return index < 0 ? 0 : index < size ? index : size - 1;
}

// Pixels x, x + 1, ... of a row; those outside repeat the edge.
VC_INLINE Words loadClamped(const uint32_t* row, int x, int width)
{
    if (x >= 0 && x + lanes <= width) [[likely]]
        return load(row + x);
    uint32_t pixels[lanes];
    for (int i = 0; i < lanes; ++i) pixels[i] = row[clampIndex(x + i, width)];
    return load(pixels);
}
// Stores the pixels that lie inside the row.
VC_INLINE void storeClipped(uint32_t* row, int x, int width, Words pixels)
{
    if (x + lanes <= width) [[likely]]
        return store(row + x, pixels);
    uint32_t rest[lanes];
    store(rest, pixels);
    for (int i = 0; x + i < width; ++i) row[x + i] = rest[i];
}
VC_INLINE Words gather(const uint32_t* from, Ints index)
{
#ifdef __AVX2__
    return Words(_mm256_i32gather_epi32(reinterpret_cast<const int*>(from), __m256i(index), 4));
#else
    return Words{from[index[0]], from[index[1]], from[index[2]], from[index[3]]};
#endif
}
// x, x + 1, ...
VC_INLINE Floats columns(int x)
{
    static constexpr float offsets[] = {0, 1, 2, 3, 4, 5, 6, 7};
    return load(offsets) + float(x);
}

// ---- Colours

struct Rgb {
    Floats r, g, b;
};
VC_INLINE Rgb operator+(const Rgb& a, const Rgb& b)
{
    return {a.r + b.r, a.g + b.g, a.b + b.b};
}
VC_INLINE Rgb operator-(const Rgb& a, const Rgb& b)
{
    return {a.r - b.r, a.g - b.g, a.b - b.b};
}
VC_INLINE Rgb operator*(const Rgb& a, auto factor)
{
    return {a.r * factor, a.g * factor, a.b * factor};
}
VC_INLINE Rgb blend(const Rgb& from, const Rgb& to, auto share)
{
    return from + (to - from) * share;
}
VC_INLINE Rgb select(Mask mask, const Rgb& a, const Rgb& b)
{
    return {mask ? a.r : b.r, mask ? a.g : b.g, mask ? a.b : b.b};
}
VC_INLINE Floats dot(const Rgb& c, float r, float g, float b)
{
    return c.r * r + c.g * g + c.b * b;
}
VC_INLINE Floats luma(const Rgb& c)
{
    return dot(c, 0.299f, 0.587f, 0.114f);
}

// The bit layout of a format. Channel values run from 0 to 1; packing clamps and rounds them.
template <Format format>
struct Layout {
    static constexpr bool ten = format == Format::rgb10a2;
    static constexpr int top = ten ? 1023 : 255, alphaTop = ten ? 3 : 255;
    static constexpr int red = format == Format::bgra ? 16 : 0, green = ten ? 10 : 8;
    static constexpr int blue = ten ? 20 : 16 - red, alphaShift = ten ? 30 : 24;
    static constexpr uint32_t alphaBits = uint32_t(alphaTop) << alphaShift;

    // The stored integers, 0 to `top`.
    VC_INLINE static Rgb codes(Words p)
    {
        return {toFloats(Ints(p >> red & top)), toFloats(Ints(p >> green & top)),
                toFloats(Ints(p >> blue & top))};
    }
    VC_INLINE static Rgb colour(Words p) { return codes(p) * (1.f / top); }
    VC_INLINE static Floats alpha(Words p) { return toFloats(Ints(p >> alphaShift)) * (1.f / alphaTop); }
    // The alpha bits are zero.
    VC_INLINE static Words pack(const Rgb& c)
    {
        return code(c.r, top) << red | code(c.g, top) << green | code(c.b, top) << blue;
    }
    VC_INLINE static Words pack(const Rgb& c, Floats a) { return pack(c) | code(a, alphaTop) << alphaShift; }
    VC_INLINE static Words code(Floats value, float most) { return Words(rounded(saturate(value) * most)); }
};

// Calls work(Layout<format>()).
VC_INLINE void withLayout(Format format, const auto& work)
{
    if (format == Format::bgra)
        work(Layout<Format::bgra>());
    else if (format == Format::rgba)
        work(Layout<Format::rgba>());
    else
        work(Layout<Format::rgb10a2>());
}

} // namespace vc::video::VC_KERNEL_SET
