// The main pass turns the first matte into a keyed picture. In high-performance mode that is the result.
#include "video/chromakey/kernels/pixels.h"

namespace vc::video::VC_KERNEL_SET {
namespace {

Floats mixShadow(const Site& at, Floats matte, const Rgb& frame, const Rgb& plate)
{
    const Floats strength = at.shadowStrength();
    const Mask applies = (strength > 0.5f) & (matte < 0.95f);
    if (!any(applies)) return matte;
    const Floats ratio = (luminance(frame) + 0.0001f) / (at.read(at.job.plate.luminance) + 0.0001f);
    const Floats darkness = square(max(1.f - 0.9f * ratio, 0.f) + 0.156f);
    const Rgb d = frame - plate;
    const Floats apart = sqrt(square(luma(d)) + square(dot(d, -0.168736f, -0.331264f, 0.5f)) +
                              square(dot(d, 0.5f, -0.418688f, -0.081312f)));
    const Floats depth = apart * 4.98f + where(darkness * darkness * darkness > 0.009f, darkness);
    return mix(matte, min(depth * depth * depth, 0.99f), where(applies, (strength - 0.5f) * 2.f));
}

// Pulls the matte down to its surroundings, more so on a steep edge, but not below the tight matte.
Floats erodeEdge(const Site& at, Floats matte)
{
    const Floats tight = at.value(at.job.eroded, channel::tightMatte);
    if (!any(matte > tight)) return tight;
    const int step = at.job.step;
    const auto code = [&](int i, int j) {
        return codeOf(at.read(at.job.eroded, i * step, j * step), channel::looseMatte);
    };
    Ints sum{}, opaque{};
    for (int j = -2; j <= 2; ++j)
        for (int i = -2; i <= 2; ++i) {
            sum += code(i, j);
            opaque -= code(i, j) == 255;
        }
    const Floats softMean =
        opaque < 25 ? toFloats(sum - opaque * 255) / toFloats((25 - opaque) * 255) : matte;
    const Ints falling = code(1, 1) - code(-1, -1), rising = code(1, -1) - code(-1, 1);
    const Floats gradient = (abs(toFloats(falling + rising + 2 * (code(1, 0) - code(-1, 0)))) +
                             abs(toFloats(falling - rising + 2 * (code(0, 1) - code(0, -1))))) *
                            (1.f / 255);
    const Floats target =
        min(min(saturate(matte), softMean), toFloats(sum) * (1.f / (25 * 255)) * (1.f - 0.5f * gradient));

    const Texels& frame = at.job.frame;
    const Mask inside = (columns(at.x) >= 1.f) & (columns(at.x) <= float(frame.width - 2)) &
                        -int(at.y >= 1 && at.y <= frame.height - 2);
    return max(tight, mix(matte, target, where(inside, saturate((at.config.edgeErosion - 0.75f) * 4.f))));
}

Floats fillHoles(const Site& at, Floats matte)
{
    const Floats mean = at.value(at.job.eroded, channel::holeMean);
    if (any(matte < mean)) {
        const int spacing = 6 * at.job.step;
        Floats level = all(1.f); // sinks towards the shadows around
        for (int j = -2; j <= 2; ++j)
            for (int i = -2; i <= 2; ++i) {
                const Words sample = at.read(at.job.eroded, i * spacing, j * spacing);
                const Floats loose = valueOf(sample, channel::looseMatte);
                const Mask shadow =
                    (codeOf(sample, channel::hole) > 0) &
                    (codeOf(sample, channel::holeMean) == codeOf(sample, channel::looseMatte));
                level = shadow & (loose <= level) ? (level + loose) * 0.5f : level;
            }
        matte = level < 1.f - tie ? max(matte, min(mean, level)) : matte;
    }
    return min(matte, (at.value(at.job.keyed, channel::matte) + matte) * 0.5f);
}

// Where nothing moves, averages with the previous result, two to one towards the lower value.
Floats steady(const Site& at, Floats matte)
{
    Words redBlue{}, green{};
    for (int dy = -3; dy <= 3; dy += 2)
        for (int dx = -3; dx <= 3; dx += 2) {
            const Bytes a = Bytes(at.read(at.job.frame, dx, dy)),
                        b = Bytes(at.read(at.job.previousFrame, dx, dy));
            const Words change = Words((a > b ? a : b) - (a < b ? a : b));
            redBlue += change & 0xff00ff;
            green += change & 0xff00;
        }
    const Mask still = Ints((redBlue >> 16) + (redBlue & 0xffff) + (green >> 8)) <= 40; // below 0.16
    const Floats previous = at.value(at.job.previousOutput, channel::alpha);
    return still ? (min(previous, matte) + previous + matte) * (1.f / 3) : matte;
}

// Moves colours on the screen's side of the chroma plane onto the neutral line Cb + Cr = 0.
Rgb suppressSpill(const ChromaKeyProcessorConfig& config, const Rgb& frame, const Rgb& plate)
{
    const bool blue = config.isBlueScreen != 0;
    const float sign = blue ? -1 : 1;
    const Floats cb = chromaBlue(frame), cr = chromaRed(frame), light = luma(frame);
    const Mask spilled = blue ? cb >= cr : cb + cr <= 0.f;
    if (!any(spilled)) return frame;

    const auto rebuild = [&](Floats b, Floats r) {
        return Rgb{light + 1.402f * r, light - 0.344f * b - 0.714f * r, light + 1.772f * b};
    };
    const Floats excess = (cb + sign * cr) * 0.5f;
    const Floats plateCb = chromaBlue(plate), plateCr = chromaRed(plate);
    const Floats press =
        plateCb >= plateCr - tie ? all(config.colorPressBlueGreen) : all(config.colorPressRed);
    const Floats pull =
        distance(rebuild(cb - excess, cr - excess), frame) * press * ((blue ? 30.f : 15.f) * 0.30303f);
    const Floats projected = cb - excess + 0.5f, plateProjected = (plateCb - sign * plateCr) * 0.5f + 0.5f;
    const Floats neutral = mix(projected, projected / (2.f * plateProjected), pull) - 0.5f;
    const Rgb clean = rebuild(neutral, -neutral);

    const Floats far = min(abs(2.f * excess - (blue ? 1.f : 0.f)) * 5.f, 1.f), top = highest(clean);
    return select(spilled, blend(clean, {top, top, top}, (blue ? 1.f - far : far) * (1.f / 3)), frame);
}

Colour protectColours(const Site& at, Colour keyed, const Rgb& frame)
{
    const Floats changed = min(distance(frame, keyed.rgb), 1.f);
    Floats weight{};
    for (int i = 0; i < 5; ++i) {
        const ColorProtectionConfig& entry = at.config.colorProtectionConfig[i];
        if (!entry.enable) continue;
        const Mask inside = at.region(at.job.colourRegions[i]) > 0.f;
        const Floats apart = min(distance(frame, rgb(entry.red, entry.green, entry.blue)) * 1.1111f, 1.f);
        const Floats gate = min(saturation(frame) * (1 / 0.3f), 1.f) * min(highest(frame) * (1 / 0.3f), 1.f);
        weight = max(weight, where(inside, saturate((1.f - apart * apart) * 2.f * entry.strength * gate)));
        const Floats share = where(inside, weight);
        if (!entry.enableTargetColor || !entry.useTargetColorOnly) keyed.rgb = blend(keyed.rgb, frame, share);
        if (entry.enableTargetColor)
            keyed.rgb =
                blend(keyed.rgb, rgb(entry.targetRed, entry.targetGreen, entry.targetBlue), share * changed);
        if (!entry.preserveTransparency) keyed.alpha = mix(keyed.alpha, 1.f, share);
    }
    return keyed;
}

// A slightly paler version of the plate becomes translucent white.
Colour keepSmoke(const Site& at, const Colour& keyed, const Rgb& frame, const Rgb& plate)
{
    Mask smoke = at.value(at.job.keyed, channel::difference) < at.config.smokeSmooth;
    if (!any(smoke)) return keyed;
    const Rgb d = frame - plate;
    smoke &= (abs(d.g) < 0.05f) & (d.r > -0.01f) & (d.b > -0.01f) &
             (abs(hue(frame) - hue(plate)) < 0.02f - tie) & (saturation(frame) < saturation(plate) - tie);
    const Floats density = highest({abs(d.r), abs(d.g), abs(d.b)}) * min(3 * at.config.smokeSmooth, 2.f);
    return {select(smoke, rgb(1, 1, 1), keyed.rgb), smoke ? max(density - 0.1f, 0.f) * 1.1111f : keyed.alpha};
}

Mask isScreen(const ChromaKeyProcessorConfig& config, const Rgb& plate)
{
    const float slack = config.isBlueScreen ? 0.01f : 0;
    const auto within = [&](Floats value, float low, float high) {
        return (value >= low - tie) & (value <= high + slack + tie);
    };
    return within(hue(plate), config.minH, config.maxH) &
           within(saturation(plate), config.minS, config.maxS) &
           within(highest(plate), config.minV, config.maxV);
}

template <bool fast>
Words mainAt(const Site& at)
{
    const Colour frame = colourOf(at.read(at.job.frame));
    const Rgb plate = Bgra::colour(at.read(at.job.plate.colour));
    Floats matte =
        fast ? at.value(at.job.keyed, channel::matte) : at.value(at.job.eroded, channel::looseMatte);
    matte = mixShadow(at, matte, frame.rgb, plate);
    if (!fast) {
        if (at.config.edgeErosion >= 0.75f) matte = erodeEdge(at, matte);
        matte = steady(at, fillHoles(at, matte));
    }
    Colour keyed{suppressSpill(at.config, frame.rgb, plate), matte};
    keyed = keepSmoke(at, protectColours(at, keyed, frame.rgb), frame.rgb, plate);
    const Mask screen = isScreen(at.config, plate);
    keyed = {select(screen, keyed.rgb, frame.rgb), screen ? keyed.alpha : frame.alpha};
    return packed(fast ? at.withStaticProtection(keyed) : keyed);
}

} // namespace

void mainPass(const KeyJob& job, int first, int end)
{
    if (job.config.highPerformanceMode == 1)
        fillRows<mainAt<true>>(job, job.output, first, end);
    else
        fillRows<mainAt<false>>(job, job.main, first, end);
}

} // namespace vc::video::VC_KERNEL_SET
