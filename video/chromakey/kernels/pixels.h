// Helpers for all passes: access to planes, and colour conversions.
#pragma once
#include "video/chromakey/kernels/passes.h"
#include "video/simd.h"

namespace vc::video::VC_KERNEL_SET {

// Absorbs rounding where 8-bit inputs can make both sides of a comparison equal.
constexpr float tie = 2e-6f;

// ---- Planes

using Bgra = Layout<Format::bgra>;

VC_INLINE Ints codeOf(Words texels, int channel)
{
    return Ints(texels >> channel & 255);
}
VC_INLINE Floats valueOf(Words texels, int channel)
{
    return toFloats(codeOf(texels, channel)) * (1.f / 255);
}
VC_INLINE Words packed(Floats value, int channel)
{
    return Bgra::code(value, 255) << channel;
}

struct Colour {
    Rgb rgb;
    Floats alpha;
};
VC_INLINE Colour colourOf(Words texels)
{
    return {Bgra::colour(texels), Bgra::alpha(texels)};
}
VC_INLINE Words packed(const Colour& c)
{
    return Bgra::pack(c.rgb, c.alpha);
}
VC_INLINE Colour blend(const Colour& from, const Colour& to, Floats share)
{
    return {blend(from.rgb, to.rgb, share), mix(from.alpha, to.alpha, share)};
}
VC_INLINE Rgb rgb(float r, float g, float b)
{
    return {all(r), all(g), all(b)};
}

// The pixels that a pass is working on.
struct Site {
    const KeyJob& job;
    const ChromaKeyProcessorConfig& config;
    int x, y;

    template <class T>
    VC_INLINE auto read(const Plane<T>& plane, int dx = 0, int dy = 0) const
    {
        return load(plane.at(x + dx, y + dy));
    }
    VC_INLINE Floats value(const Texels& plane, int channel, int dx = 0, int dy = 0) const
    {
        return valueOf(read(plane, dx, dy), channel);
    }
    VC_INLINE Floats region(const Texels& plane) const
    {
        return plane.origin ? value(plane, channel::red) : Floats{};
    }

    // Blends from the first shadow value to the second across the split line.
    VC_INLINE Floats layered(float first, float second) const
    {
        if (config.shadowLayerType != 1 && config.shadowLayerType != 2) return all(first);
        const Floats position = config.shadowLayerType == 1 ? all(float(y) / float(job.frame.height))
                                                            : columns(x) / float(job.frame.width);
        return mix(first, second, saturate((position - config.shadowLayerLinePosition + 0.1f) * 5.f));
    }
    VC_INLINE Floats shadowStrength() const { return layered(config.shadowStrength, config.shadowStrength2); }
    VC_INLINE Floats shadowSmooth() const { return layered(config.shadowSmooth, config.shadowSmooth2); }

    VC_INLINE Colour withStaticProtection(const Colour& keyed) const
    {
        return config.enableStaticProtection
                   ? blend(keyed, colourOf(read(job.frame)), region(job.staticRegion))
                   : keyed;
    }
};

// Fills the part of the border that repeats this row.
template <class T>
inline void extendRow(const Plane<T>& plane, int y)
{
    constexpr int border = Plane<T>::border;
    T* const row = plane.at(0, y);
    const T left = row[0], right = row[plane.width - 1];
    for (int i = 0; i < border; ++i) row[-1 - i] = left, row[plane.width + i] = right;
    const auto copyTo = [&](int to) {
        __builtin_memcpy(plane.at(-border, to), row - border, (plane.width + 2 * border) * sizeof(T));
    };
    for (int i = 1; y == 0 && i <= border; ++i) copyTo(-i);
    for (int i = 1; y == plane.height - 1 && i <= border; ++i) copyTo(y + i);
}

// Stores pass(site) for every site of these rows.
template <Words (*pass)(const Site&)>
[[gnu::flatten]] void fillRows(const KeyJob& shared, const Texels out, int first, int end)
{
    const KeyJob job = shared; // a local copy cannot alias the planes, so its fields stay in registers
    for (int y = first; y < end; ++y) {
        for (int x = 0; x < out.width; x += lanes) store(out.at(x, y), pass({job, job.config, x, y}));
        extendRow(out, y);
    }
}

// ---- Colour models

VC_INLINE Rgb each(const Rgb& c, const auto& function)
{
    return {function(c.r), function(c.g), function(c.b)};
}
VC_INLINE Rgb saturated(const Rgb& c)
{
    return {saturate(c.r), saturate(c.g), saturate(c.b)};
}
VC_INLINE Floats highest(const Rgb& c)
{
    return max(max(c.r, c.g), c.b);
}
VC_INLINE Floats lowest(const Rgb& c)
{
    return min(min(c.r, c.g), c.b);
}
VC_INLINE Floats spread(const Rgb& c)
{
    return highest(c) - lowest(c);
}
VC_INLINE Floats distance(const Rgb& a, const Rgb& b)
{
    return abs(a.r - b.r) + abs(a.g - b.g) + abs(a.b - b.b);
}
VC_INLINE Floats length(Floats a, Floats b)
{
    return sqrt(a * a + b * b);
}
VC_INLINE Floats chromaBlue(const Rgb& c)
{
    return dot(c, -0.169f, -0.331f, 0.5f);
}
VC_INLINE Floats chromaRed(const Rgb& c)
{
    return dot(c, 0.5f, -0.419f, -0.081f);
}

VC_INLINE Floats hue(const Rgb& c)
{
    const Floats top = highest(c), range = top - lowest(c);
    const Mask red = c.r == top, green = c.g == top;
    const Floats offset = red ? where(c.g < c.b, 6.f) : green ? all(2.f) : all(4.f);
    return where(range > 1e-10f, ((red     ? c.g - c.b
                                   : green ? c.b - c.r
                                           : c.r - c.g) /
                                      range +
                                  offset) *
                                     (1.f / 6));
}
// As in HSV.
VC_INLINE Floats saturation(const Rgb& c)
{
    return where(highest(c) > 1e-10f, spread(c) / highest(c));
}
// As in HSL, like the next two.
VC_INLINE Floats lightness(const Rgb& c)
{
    return (highest(c) + lowest(c)) * 0.5f;
}
VC_INLINE Floats widestSpread(Floats lightness)
{
    return 1.f - abs(2.f * lightness - 1.f);
}
VC_INLINE Rgb withLightness(const Rgb& c, Floats wanted)
{
    const Floats now = lightness(c),
                 factor = where(spread(c) > 1e-6f, widestSpread(wanted) / widestSpread(now));
    return each(c, [&](Floats v) { return wanted + (v - now) * factor; });
}

// With a plain gamma of 2.2.
VC_INLINE Floats luminance(const Rgb& c)
{
    return dot(each(c, [](Floats v) { return pow(v, 2.2f); }), 0.2126f, 0.7152f, 0.0722f);
}

// From sRGB to linear light, and back with clamping.
VC_INLINE Rgb decode(const Rgb& c)
{
    return each(c, [](Floats v) {
        return v <= 0.04045f ? v * (1 / 12.92f) : pow((v + 0.055f) * (1 / 1.055f), 2.4f);
    });
}
VC_INLINE Rgb encode(const Rgb& linear)
{
    return each(saturated(linear),
                [](Floats v) { return v <= 0.0031308f ? v * 12.92f : 1.055f * pow(v, 1 / 2.4f) - 0.055f; });
}

struct Lab {
    Floats l, a, b; // l is L* / 100
};
VC_INLINE Rgb toXyz(const Rgb& c)
{
    return {dot(c, 0.4124564f, 0.3575761f, 0.1804375f), dot(c, 0.2126729f, 0.7151522f, 0.0721750f),
            dot(c, 0.0193339f, 0.1191920f, 0.9503041f)};
}
VC_INLINE Rgb fromXyz(const Rgb& c)
{
    return {dot(c, 3.2404542f, -1.5371385f, -0.4985314f), dot(c, -0.9692660f, 1.8760108f, 0.0415560f),
            dot(c, 0.0556434f, -0.2040259f, 1.0572252f)};
}
VC_INLINE Lab toLab(const Rgb& linear)
{
    const auto curve = [](Floats t) { return t > 0.008856f ? pow(t, 1.f / 3) : 7.787f * t + 16.f / 116; };
    const Rgb xyz = toXyz(linear);
    const Floats x = curve(xyz.r * (1 / 0.95047f)), y = curve(xyz.g), z = curve(xyz.b * (1 / 1.08883f));
    return {1.16f * y - 0.16f, 500.f * (x - y), 200.f * (y - z)};
}
// Returns linear light, clamped.
VC_INLINE Rgb fromLab(const Lab& c)
{
    const auto curve = [](Floats t) { return t > 0.206893f ? t * t * t : (t - 16.f / 116) * (1 / 7.787f); };
    const Floats y = (c.l + 0.16f) * (1 / 1.16f);
    return saturated(
        fromXyz({0.95047f * curve(y + c.a * 0.002f), curve(y), 1.08883f * curve(y - c.b * 0.005f)}));
}
// Raises dark tones by the exponent and keeps light ones.
VC_INLINE Floats liftShadows(Floats l, float exponent)
{
    return mix(pow(l, exponent), l, smoothstep((l - 0.026f) * (1 / 0.948f)));
}

} // namespace vc::video::VC_KERNEL_SET
