// The passes after the main one: fine hair, the colour of edges, and green things that are not the screen.
#include "video/chromakey/kernels/pixels.h"

namespace vc::video::VC_KERNEL_SET {
namespace {

// ---- Hair

// In codes of 8 bits, whose sums are exact.
Floats greenDifference(const Site& at, int dx, int dy)
{
    return abs(toFloats(codeOf(at.read(at.job.frame, dx, dy), channel::green) -
                        codeOf(at.read(at.job.plate.colour, dx, dy), channel::green)));
}

// Splits the differences around into two clusters and returns the lower centre, which is how far the screen
// itself is off the plate here. On a line, the nearer centre follows from one threshold at the midpoint.
Floats screenNoise(const Site& at)
{
    const int spacing = 5 * at.job.step;
    Floats samples[25], total{};
    for (int i = 0; i < 25; ++i)
        total += samples[i] = greenDifference(at, (i % 5 - 2) * spacing, (i / 5 - 2) * spacing);
    Floats low = min(samples[0], samples[13]), high = max(samples[0], samples[13]);
    Mask moving = ~Mask{};
    for (int round = 0; round < 10 && any(moving); ++round) {
        // Ties go to the lower centre, and equal centres tie everywhere.
        const Floats threshold = low == high ? all(255.f) : (low + high) * 0.5f + 1e-4f;
        Floats sum{};
        Ints count{};
        for (const Floats sample : samples) {
            sum += where(sample <= threshold, sample);
            count -= sample <= threshold;
        }
        const Floats one = moving & (count > 0) ? sum / toFloats(count) : low;
        const Floats two = moving & (count < 25) ? (total - sum) / toFloats(25 - count) : high;
        moving = max(abs(one - low), abs(two - high)) >= 0.255f;
        low = min(one, two);
        high = max(one, two);
    }
    return low;
}

Words hairAt(const Site& at)
{
    const Floats keep = saturate(at.shadowSmooth() * 0.45f + 0.6f);
    const Floats difference = greenDifference(at, 0, 0);
    Floats matte = at.value(at.job.main, channel::alpha);
    // Clustering is costly and can only lower the estimate.
    if (any(difference * (5.f / 255) - (1.f - keep) > matte)) {
        const auto temper = [&](Floats hair) {
            return hair > 0.3f ? max((hair + matte) * 0.5f, 0.3f) : hair;
        };
        const Floats hair = temper(max(difference - screenNoise(at), 0.f) * (5.f / 255) - (1.f - keep));
        matte = max(hair, matte);
    }
    const Rgb d = Bgra::colour(at.read(at.job.frame)) - Bgra::colour(at.read(at.job.plate.colour));
    const Floats lumaLead = (2.f * abs(luma(d)) - abs(chromaBlue(d)) - abs(chromaRed(d))) * 13.14f;
    return packed(matte, channel::hairMatte) | packed(lumaLead, channel::lumaLead);
}

// ---- Edges

struct Surroundings {
    Floats lowMatte;  // about the mean of the translucent mattes; infinite if there are none
    Floats removed;   // the mean of what spill suppression took where the frame is darker than the plate
    Floats shadowing; // how many pixels' worth of matte does not come from the key
};

Surroundings survey(const Site& at, int screenChannel)
{
    const int spacing = 5 * at.job.step;
    Ints lowSum{}, lowCount{}, removed{}, darkCount{}, shadowing{};
    for (int j = -2; j <= 2; ++j)
        for (int i = -2; i <= 2; ++i) {
            if (i == 0 && j == 0) continue;
            const auto read = [&](const Texels& plane) { return at.read(plane, i * spacing, j * spacing); };
            const Words main = read(at.job.main);
            const Ints matte = codeOf(main, channel::alpha), key = codeOf(read(at.job.keyed), channel::key);
            const Ints frame = codeOf(read(at.job.frame), screenChannel);
            const Mask low = matte < 128, dark = frame < codeOf(read(at.job.plate.colour), screenChannel);
            lowSum += matte & low;
            lowCount -= low;
            removed += (frame - codeOf(main, screenChannel)) & dark;
            darkCount -= dark;
            shadowing += ((matte > 12) & (key < 13) & 255) | ((matte - key) & (matte > key)); // 12.75 is 0.05
        }
    return {toFloats(lowSum + 255) / toFloats(lowCount * 255),
            toFloats(removed) / max(toFloats(darkCount * 255), 1.f), toFloats(shadowing) * (1.f / 255)};
}

// Gives back the lightness that spill suppression took, except in shadows.
Rgb restoreLightness(const Site& at, const Rgb& colour, Floats removed, const Surroundings& around)
{
    const Floats light = lightness(colour),
                 gain = min(removed, around.removed) * (1.f - min(0.12f * around.shadowing, 1.f));
    const Floats wanted = mix(light, saturate(light * (1.f + gain)), at.config.colorSaturation);
    return withLightness(colour, min(wanted, max(light, 0.95f)));
}

Floats mergeHair(const Site& at, Floats matte)
{
    const Floats hair = at.value(at.job.hair, channel::hairMatte);
    const auto strand = [&](int dx, int dy) {
        return saturate((at.value(at.job.hair, channel::hairMatte, dx, dy) - 0.1f) * 2.f);
    };
    const Floats sharpened =
        4.5f * strand(0, 0) - strand(-1, 0) - strand(1, 0) - strand(0, -1) - strand(0, 1);
    Floats lead = at.value(at.job.hair, channel::lumaLead);
    lead = mix(lead, sharpened, where(hair < lead, 0.8f));
    return matte +
           at.shadowStrength() * max(0.5f * at.shadowSmooth() * max(min(lead, 0.99f) - matte, 0.f), 0.f);
}

Words edgesAt(const Site& at)
{
    const auto& config = at.config;
    const int screenChannel = config.isBlueScreen ? channel::blue : channel::green;
    const Words frame = at.read(at.job.frame), main = at.read(at.job.main);
    const Surroundings around = survey(at, screenChannel);
    Rgb colour = restoreLightness(at, Bgra::colour(main),
                                  valueOf(frame, screenChannel) - valueOf(main, screenChannel), around);
    Floats matte = mergeHair(at, Bgra::alpha(main));

    // The more colour spill suppression removed, the more of the pixel was screen.
    const Floats frameSpread = spread(Bgra::colour(frame)), spill = max(frameSpread - spread(colour), 0.f);
    const Floats eroded =
        matte - 2.f * at.value(at.job.eroded, channel::holeMean) * spill * (1.f - matte) * config.edgeErosion;
    matte = eroded < around.lowMatte ? min(matte, around.lowMatte) : eroded;

    const Floats light = lightness(colour);
    const Floats edgeLight = min(light + spill * (1.f - light) * ((config.edgeLightness - 0.5f) * 5), 0.8f);
    colour = select(light < 0.8f - tie, withLightness(colour, edgeLight), colour);

    const Rgb tint{at.layered(config.shadowColorBlendRed, config.shadowColorBlendRed2),
                   at.layered(config.shadowColorBlendGreen, config.shadowColorBlendGreen2),
                   at.layered(config.shadowColorBlendBlue, config.shadowColorBlendBlue2)};
    const Floats amount = at.layered(config.shadowColorBlend, config.shadowColorBlend2);
    return packed(
        {blend(colour, tint, saturate(amount * (frameSpread - spread(colour) + 0.5f * (1.f - matte)))),
         matte});
}

// ---- Dynamic protection

// The smallest of the distances that exceed `floor`, at most 1.
Floats smallestAbove(const Floats (&distances)[hueClusters], Floats floor)
{
    Floats result = all(1.f);
    for (const Floats distance : distances) result = distance > floor ? min(result, distance) : result;
    return result;
}

// How clearly the frame's hue belongs to a cluster other than the two that are nearest to the plate's hue.
Floats subjectLikeness(const KeyJob& job, Floats frameHue, Floats plateHue)
{
    Floats toFrame[hueClusters], toPlate[hueClusters];
    for (int i = 0; i < hueClusters; ++i) {
        toFrame[i] = job.hues[i] > 0 ? abs(frameHue - job.hues[i]) : all(100.f);
        toPlate[i] = job.hues[i] > 0 ? abs(plateHue - job.hues[i]) : all(100.f);
    }
    const Floats first = smallestAbove(toPlate, all(-1.f)), second = smallestAbove(toPlate, first);
    const auto isScreen = [&](int i) {
        return (abs(toPlate[i] - first) < 0.015f) | (abs(toPlate[i] - second) < 0.015f);
    };

    Floats nearest = smallestAbove(toFrame, all(-1.f));
    Mask nearScreen{};
    for (int i = 0; i < hueClusters; ++i) nearScreen |= (toFrame[i] == nearest) & isScreen(i);
    nearest = nearScreen ? smallestAbove(toFrame, nearest) : nearest;
    Floats fromPlate{};
    for (int i = hueClusters - 1; i >= 0; --i)
        fromPlate = (toFrame[i] == nearest) & ~isScreen(i) ? toPlate[i] : fromPlate;
    return saturate((nearScreen ? all(0.3f) : all(1.f)) * fromPlate / nearest - 0.3f);
}

Words restoredAt(const Site& at)
{
    const Floats region = at.region(at.job.dynamicRegion);
    if (!any(region > 0.f)) return at.read(at.job.edges);
    const Colour frame = colourOf(at.read(at.job.frame)), edges = colourOf(at.read(at.job.edges));
    const Floats likeness =
        subjectLikeness(at.job, hue(frame.rgb), hue(Bgra::colour(at.read(at.job.plate.colour))));
    const Floats weight =
        saturate(2 * at.config.dynamicProtectionStrength * likeness) * min(2.f * saturation(frame.rgb), 1.f);
    Colour restored = blend(edges, frame, weight);
    restored.alpha =
        (restored.alpha > edges.alpha + tie) & (restored.alpha > 0.7f) ? all(1.f) : restored.alpha;
    return packed(blend(edges, restored, region));
}

} // namespace

void recoverHair(const KeyJob& job, int first, int end)
{
    fillRows<hairAt>(job, job.hair, first, end);
}

void correctEdges(const KeyJob& job, int first, int end)
{
    fillRows<edgesAt>(job, job.edges, first, end);
}

void restoreColours(const KeyJob& job, int first, int end)
{
    fillRows<restoredAt>(job, job.restored, first, end);
}

} // namespace vc::video::VC_KERNEL_SET
