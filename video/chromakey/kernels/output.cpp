// The last pass: smooths the matte, applies static protection and grades what is kept.
#include "video/chromakey/kernels/pixels.h"

namespace vc::video::VC_KERNEL_SET {
namespace {

// Takes dynamic protection back at edges, where the hue differs from that of the opaque pixels around.
Colour inhibitAtEdges(const Site& at, const Colour& restored, const Colour& edges)
{
    Floats hues{}, count{};
    Mask clear{}, solid{};
    for (int j = -10; j <= 10; j += 2)
        for (int i = -10; i <= 10; i += 2) {
            const Colour sample = colourOf(at.read(at.job.restored, i * at.job.step, j * at.job.step));
            clear |= sample.alpha < 0.2f - tie;
            solid |= sample.alpha > 0.9f;
            if (const Mask counts = sample.alpha > 0.7f; i * i + j * j > 9 && any(counts)) {
                hues += where(counts, hue(sample.rgb));
                count += where(counts, 1.f);
            }
        }
    const Floats share =
        saturate(10.f * abs(hue(restored.rgb) - hues / count) * at.config.dynamicProtectionEdgeInhibition);
    return blend(restored, edges, where(clear & solid & (count > 0.f), share));
}

Floats meanMatte(const Site& at, const Texels& plane, int level)
{
    const int radius = clampIndex(level, 4);
    Ints sum{};
    for (int dy = -radius; dy <= radius; ++dy)
        for (int dx = -radius; dx <= radius; ++dx) sum += codeOf(at.read(plane, dx, dy), channel::alpha);
    return toFloats(sum) / float(255 * (2 * radius + 1) * (2 * radius + 1));
}

Colour smoothed(const Site& at)
{
    const bool dynamic = at.config.enableDynamicProtection == 1;
    const Texels& source = dynamic ? at.job.restored : at.job.edges;
    const Colour edges = colourOf(at.read(at.job.edges));
    Floats mean = meanMatte(at, source, at.config.edgeSmoothLevel);
    if (!dynamic || !any(at.read(source) != at.read(at.job.edges)))
        return {edges.rgb, min(edges.alpha, mean)};

    const Colour restored = colourOf(at.read(source)), result = inhibitAtEdges(at, restored, edges);
    mean = edges.alpha < restored.alpha ? meanMatte(at, source, 3) : mean;
    return {result.rgb, edges.alpha < result.alpha - tie ? mean : min(result.alpha, mean)};
}

// ---- Brilliance

// Two 7 x 7 Gaussian means of the frame's lightness.
struct Blurs {
    Floats wide, fine;
};

Blurs blurLightness(const Site& at)
{
    constexpr float wide[] = {1, 0.8948393f, 0.6411804f, 0.3678794f},
                    fine[] = {1, 0.6065307f, 0.1353353f, 0.0111090f};
    Blurs sum{};
#pragma GCC unroll 4
    for (int dy = 0; dy <= 3; ++dy)
#pragma GCC unroll 4
        for (int dx = 0; dx <= 3; ++dx) {
            const auto pair = [&](int y) {
                const Floats right = at.read(at.job.lightness, dx, y);
                return dx ? right + at.read(at.job.lightness, -dx, y) : right;
            };
            const Floats mirrored = dy ? pair(dy) + pair(-dy) : pair(0);
            sum.wide += mirrored * (wide[dx] * wide[dy]);
            sum.fine += mirrored * (fine[dx] * fine[dy]);
        }
    return {sum.wide * 0.04326209f, sum.fine * 0.15924112f};
}

Lab scaleChroma(const Lab& c, Floats factor)
{
    return {c.l, clamp(c.a * factor, -128.f, 127.f), clamp(c.b * factor, -128.f, 127.f)};
}

// Raises the chroma, except that of skin, and applies a soft S-curve that keeps the luma.
Rgb enliven(const Rgb& colour)
{
    const Lab lab = toLab(decode(colour));
    const Floats skin = exp2(-0.0018033688f * 1.442695f * (square(lab.a - 15.f) + square(lab.b - 20.f)));
    const Rgb boosted = encode(
        fromLab(scaleChroma(lab, 1.f + 0.352f * (1.f - skin) * (1.f - length(lab.a, lab.b) * (1.f / 150)))));
    const Rgb curved = each(boosted, [](Floats v) { return (pow(v, 0.895f) + pow(v, 1.105f)) * 0.5f; });
    return saturated(curved * (luma(curved) > 0.001f ? luma(boosted) / luma(curved) : all(1.f)));
}

// Lifts the shadows and adds local contrast at two scales. Returns linear light.
Rgb addContrast(const Rgb& colour, const Blurs& blurs)
{
    Lab lab = toLab(decode(colour));
    lab.l = liftShadows(lab.l, 0.8896797f);
    const Floats contrasted = saturate(lab.l + clamp(1.344f * (lab.l - blurs.wide), -0.136f, 0.136f));
    lab = toLab(decode(blend(encode(fromLab(lab)), encode(fromLab({contrasted, lab.a, lab.b})), 0.16f)));
    return fromLab({saturate(lab.l + 0.2f * (lab.l - blurs.fine)), lab.a, lab.b});
}

// Exposure, vibrance, contrast and a tone curve, from and to linear light.
Rgb shapeTones(const Rgb& linear)
{
    const Rgb vivid = fromLab(scaleChroma(toLab(saturated(linear * 1.0352649f)), all(1.015f)));
    Lab lab =
        toLab(each(vivid, [](Floats v) { return saturate((min(v + 0.02f, 1.f) - 0.5f) * 1.05f + 0.5f); }));
    lab.l = saturate(lab.l - 0.2f * abs(lab.l - 0.5f) * min(lab.l, 1.f - lab.l));
    return fromLab(lab);
}

// Shifts the white point towards blue with the Bradford transform.
Rgb cool(const Rgb& linear)
{
    const Rgb xyz = toXyz(linear);
    const Rgb cones{dot(xyz, 0.8951f, 0.2664f, -0.1614f) * 0.9549869f,
                    dot(xyz, -0.7502f, 1.7135f, 0.0367f) * 1.0087253f,
                    dot(xyz, 0.0389f, -0.0685f, 1.0296f) * 1.2534246f};
    return blend(linear,
                 fromXyz({dot(cones, 0.9869929f, -0.1470543f, 0.1599627f),
                          dot(cones, 0.4323053f, 0.5183603f, 0.0492912f),
                          dot(cones, -0.0085287f, 0.0400428f, 0.9684867f)}),
                 0.4f);
}

Words outputAt(const Site& at)
{
    Colour result = at.withStaticProtection(smoothed(at));
    if (at.config.alphaDebugMode == 1) return packed({{result.alpha, result.alpha, result.alpha}, all(1.f)});
    const Floats grading = square(result.alpha) * at.config.brillianceIntensity;
    // Below this share the grading cannot change an 8-bit value by half a step.
    if (any(grading > 0.001f))
        result.rgb =
            blend(result.rgb, encode(cool(shapeTones(addContrast(enliven(result.rgb), blurLightness(at))))),
                  grading);
    return packed(result);
}

} // namespace

void finishOutput(const KeyJob& job, int first, int end)
{
    fillRows<outputAt>(job, job.output, first, end);
}

} // namespace vc::video::VC_KERNEL_SET
