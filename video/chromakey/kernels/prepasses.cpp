// The first three passes: a first matte from the difference to the plate, its holes, and its erosion.
#include "video/chromakey/kernels/pixels.h"

namespace vc::video::VC_KERNEL_SET {
namespace {

// ---- The key

// CIEDE2000, up to 1. Hue angles are kept as unit vectors, which avoids all trigonometric functions.
Floats colourDifference(const Lab& one, const Lab& two)
{
    const Floats fromMiddle = square((one.l + two.l) * 50.f - 50.f);
    const Floats dl = (two.l - one.l) * 100.f / (1.f + 0.015f * fromMiddle / sqrt(20.f + fromMiddle));
    if (!any(abs(dl) < 1.f)) return all(1.f);

    const auto vividness = [](Floats chroma) {
        const Floats seventh = square(chroma * chroma * chroma) * chroma;
        return sqrt(seventh / (seventh + 6103515625.f));
    };
    const Floats stretch = 1.5f - 0.5f * vividness((length(one.a, one.b) + length(two.a, two.b)) * 0.5f);
    const Floats c1 = length(one.a * stretch, one.b), c2 = length(two.a * stretch, two.b),
                 chroma = (c1 + c2) * 0.5f;
    const Floats unit1 = 1.f / max(c1, 1e-12f), unit2 = 1.f / max(c2, 1e-12f);
    const Floats x1 = one.a * stretch * unit1, y1 = one.b * unit1, x2 = two.a * stretch * unit2,
                 y2 = two.b * unit2;

    // The mean hue and its multiples.
    const Floats unit = 1.f / max(length(x1 + x2, y1 + y2), 1e-12f), cos1 = (x1 + x2) * unit,
                 sin1 = (y1 + y2) * unit;
    const Floats cos2 = cos1 * cos1 - sin1 * sin1, sin2 = 2.f * cos1 * sin1;
    const Floats cos3 = cos2 * cos1 - sin2 * sin1, sin3 = sin2 * cos1 + cos2 * sin1;
    const Floats cos4 = cos2 * cos2 - sin2 * sin2, sin4 = 2.f * cos2 * sin2;
    const Floats t = 1.f - 0.17f * (cos1 * 0.8660254f + sin1 * 0.5f) + 0.24f * cos2 +
                     0.32f * (cos3 * 0.9945219f - sin3 * 0.1045285f) -
                     0.2f * (cos4 * 0.4539905f + sin4 * 0.8910065f);

    // The rotation term for blue. The angle to 275 degrees follows from its chord by a series.
    const Floats chord = square(cos1 - 0.0871557f) + square(sin1 + 0.9961947f);
    const Floats angle =
        1.0471976f * exp2(-7.577747f * chord * (1.f + chord * (1.f / 12 + chord * (1.f / 90))));
    const Floats rotation =
        -2.f * vividness(chroma) * angle * (1.f - angle * angle * (1.f / 6 - angle * angle * (1.f / 120)));

    const Floats dc = (c2 - c1) / (1.f + 0.045f * chroma);
    const Floats dh = sqrt(c1 * c2 * (square(x2 - x1) + square(y2 - y1))) / (1.f + 0.015f * chroma * t);
    return sqrt(saturate(dl * dl + dc * dc + dh * dh + rotation * dc * (x1 * y2 < x2 * y1 ? -dh : dh)));
}

// Lifts dark tones, squeezes the hues from green to cyan towards green, and spreads those from cyan to blue.
Rgb adjustHue(const Lab& lab)
{
    const Rgb c = encode(fromLab({liftShadows(lab.l, 2.f / 3), lab.a, lab.b}));
    const Floats h = hue(c), green = 1.f / 3 + (max(h, 1.f / 3) - 1.f / 3) * 0.4f,
                 cyan = 0.4f + (h - 0.5f) * 1.6f;
    const Floats sector =
        6.f * mix(mix(h, green, smoothstep((h - 0.32333335f) * 50.f)), cyan, smoothstep((h - 0.49f) * 50.f));
    const Rgb pure = saturated({abs(sector - 3.f) - 1.f, 2.f - abs(sector - 2.f), 2.f - abs(sector - 4.f)});
    const Floats low = lowest(c);
    return select((h < 0.32333335f) | (h > 0.6666667f), c, Rgb{low, low, low} + pure * spread(c));
}

// How far a colour lies from the plate's.
struct Departure {
    Departure(const Rgb& colour, const Rgb& plate)
        : chroma(length(chromaBlue(colour - plate), chromaRed(colour - plate))),
          brightness(0.5f * smoothstep(abs(luma(colour - plate)) * 5.f))
    {
    }

    Floats chromaKey(Floats tolerance) const
    {
        return saturate((chroma - 2.5f * max(tolerance, 0.f)) * 20.f);
    }
    // Also responds to brightness alone, up to one half.
    Floats softKey(Floats tolerance) const
    {
        const Floats k = min(5.f * tolerance, 1.f);
        return max(max(smoothstep((1000.f * chroma - (600.f - 400.f * k)) / (100.f - 50.f * k)), brightness),
                   chromaKey(tolerance));
    }

    const Floats chroma, brightness;
};

Floats plainKey(const Rgb& colour, const Rgb& plate, const Departure& departure, float level)
{
    const auto radius = [](const Rgb& c) { return length(chromaBlue(c) + 0.5f, chromaRed(c) + 0.5f); };
    const Floats key =
        max((radius(colour) - radius(plate) - level / 3) * 10.f, departure.chromaKey(all(level)));

    // A green that is brighter than the plate is probably a better lit part of the screen.
    const Mask brighterGreen = (colour.g > colour.r) & (colour.g > colour.b) & (colour.g > highest(plate));
    const Floats soft = min(departure.softKey(saturate(level + 0.1f)), key);
    return mix(key, soft, where(brighterGreen, saturate(2.f * colour.g - colour.r - colour.b)));
}

Floats withShadow(const Site& at, Floats key, const Rgb& colour, const Rgb& plate, const Departure& departure)
{
    const auto contrasted = [](const Rgb& c) {
        return saturate(2.f * highest(c) - 0.5f) + saturate(2.f * lowest(c) - 0.5f);
    };
    const Floats soft = departure.softKey(at.shadowSmooth() * 0.3f + 0.05f);
    const Mask shadow = (contrasted(plate) > contrasted(colour) + tie) & (key < soft);
    return max(key, where(shadow, 0.99f * saturate(mix(key, soft, at.shadowStrength()))));
}

// Bright, unsaturated pixels are never screen.
Floats whiteness(const Rgb& c)
{
    const Floats light = lightness(c), vivid = where(spread(c) > 1e-6f, spread(c) / widestSpread(light));
    return min(smoothstep((light - 0.6f) * 2.5f) * (1.f - smoothstep(vivid * 2.857f)) * 5.f, 1.f);
}

Words keyAt(const Site& at)
{
    const auto& config = at.config;
    const bool fast = config.highPerformanceMode == 1;
    const bool adjusts = config.enableHueAdjustment > 0 && at.job.adjustedPlate.colour.origin;
    const PlatePlanes& planes = adjusts ? at.job.adjustedPlate : at.job.plate;
    const Rgb plate = Bgra::colour(at.read(planes.colour));

    Rgb colour = Bgra::colour(at.read(at.job.frame));
    Lab lab{};
    if (adjusts || !fast) lab = toLab(decode(colour));
    if (!fast) store(at.job.lightness.at(at.x, at.y), lab.l);
    if (adjusts) colour = adjustHue(lab);
    if (adjusts && !fast) lab = toLab(decode(colour));
    const Floats difference =
        fast
            ? colour.g
            : colourDifference(lab, {at.read(planes.lab[0]), at.read(planes.lab[1]), at.read(planes.lab[2])});

    const Departure departure(colour, plate);
    const Floats key = plainKey(colour, plate, departure, config.backgroundRemoveLevel);
    const Floats shadowed = withShadow(at, key, colour, plate, departure);
    Floats matte = saturate(mix(shadowed, 1.f, whiteness(colour)));
    matte = where(matte > config.shadowLowerBound * 0.5f, matte);
    matte = matte >= config.shadowUpperBound * 0.5f + 0.5f - tie ? all(0.99f) : matte;
    return packed(difference, channel::difference) | packed(key, channel::key) |
           packed(shadowed - key, channel::shadow) | packed(matte, channel::matte);
}

// ---- Holes

Words holesAt(const Site& at)
{
    const Words own = at.read(at.job.keyed);
    Floats mean = valueOf(own, channel::matte);
    Mask hole = codeOf(own, channel::shadow) > 0;
    if (at.config.edgeErosion == 0) {
        const int spacing = 2 * at.job.step;
        Ints sum{}, shadows{};
        for (int j = -2; j <= 2; ++j)
            for (int i = -2; i <= 2; ++i) {
                const Words sample = at.read(at.job.keyed, i * spacing, j * spacing);
                sum += codeOf(sample, channel::matte);
                shadows -= codeOf(sample, channel::shadow) > 0;
            }
        const Floats around = toFloats(sum) * (0.0396f / 255);
        const Mask found = (mean < around - tie) & (shadows > 2);
        hole |= found;
        mean = found ? around : mean;
    }
    return packed(where(hole, 1.f), channel::hole) | packed(mean, channel::holeMean);
}

// ---- Erosion

// Calls visit(dx, dy, distance) for a 5 x 5 pattern with a spacing of 2.5 steps.
void scanEdge(const Site& at, const auto& visit)
{
    const float spacing = 2.5f * float(at.job.step);
    for (int j = -2; j <= 2; ++j)
        for (int i = -2; i <= 2; ++i)
            visit(int(float(i) * spacing), int(float(j) * spacing),
                  spacing * __builtin_sqrtf(float(i * i + j * j)));
}

// 1 far from the protected colour, 0 where a fifth of the samples have it.
Floats erodibility(const Site& at)
{
    const auto& config = at.config;
    if (!(config.edgeProtectionStrength > 0)) return all(1.f);
    const Rgb spared =
        rgb(config.edgeProtectionColorRed, config.edgeProtectionColorGreen, config.edgeProtectionColorBlue);
    Floats count{};
    scanEdge(at, [&](int dx, int dy, float) {
        const Rgb c = Bgra::colour(at.read(at.job.frame, dx, dy));
        const Floats h = hue(c);
        count += where((distance(c, spared) < config.edgeProtectionStrength) &
                           ((h < 0.2f - tie) | (h > 0.45f + tie)),
                       1.f);
    });
    return square(1.f - saturate(count * 0.2f));
}

// Lowers the matte where the frame equals the plate near the screen, but not below the shadow around it.
Floats erodeLikePlate(const Site& at, Floats matte, Floats difference)
{
    if (!(at.config.edgeErosion > 0.5f) || !any(difference < matte)) return matte;
    Floats nearest = all(50.f), middleMean = all(1.f), lowMean = all(1.f);
    scanEdge(at, [&](int dx, int dy, float distance) {
        nearest = at.value(at.job.keyed, channel::key, dx, dy) < 0.5f ? min(nearest, distance) : nearest;
        const Floats mean = at.value(at.job.holes, channel::holeMean, dx, dy);
        middleMean = mean < 0.5f ? (middleMean + mean) * 0.5f : middleMean;
        lowMean = mean < 0.25f ? (lowMean + mean) * 0.5f : lowMean;
    });
    lowMean = 5.f * lowMean < middleMean ? middleMean : lowMean;
    const Floats reach = saturate((at.config.edgeErosion - 0.5f) * 4.f) * 3.5355339f;
    const Floats eroded = mix(matte, difference, erodibility(at) * (1.f - nearest / reach));
    return (difference < matte) & (nearest < reach) ? max(eroded, min(matte, lowMean)) : matte;
}

// Lowers the matte towards the soft key within a few pixels of clear screen.
Floats erodeNearScreen(const Site& at, Floats matte)
{
    const Departure departure(Bgra::colour(at.read(at.job.frame)),
                              Bgra::colour(at.read(at.job.plate.colour)));
    const Floats soft = departure.softKey(saturate(at.config.backgroundRemoveLevel + 0.1f));
    if (!(at.config.edgeErosion > 0.5f) || !any(soft < matte)) return matte;
    constexpr float reachSquared = 18;
    const int radius = at.job.step == 1 ? 3 : 4;
    Floats nearest = all(reachSquared);
    for (int dy = -radius; dy <= radius; ++dy)
        for (int dx = -radius; dx <= radius; ++dx) {
            const Mask clear = codeOf(at.read(at.job.keyed, dx, dy), channel::key) <= 25; // below 0.1
            nearest = clear ? min(nearest, float(dx * dx + dy * dy)) : nearest;
        }
    const Floats share = (1.f - sqrt(nearest) * 0.2357f) * saturate(2 * (at.config.edgeErosion - 0.5f)) * 5.f;
    return mix(matte, soft, where((nearest < reachSquared) & (soft < matte), share));
}

Words erodedAt(const Site& at)
{
    const Words own = at.read(at.job.keyed);
    const Floats loose = erodeLikePlate(at, valueOf(own, channel::matte), valueOf(own, channel::difference));
    return at.read(at.job.holes) | packed(erodeNearScreen(at, loose), channel::tightMatte) |
           packed(loose, channel::looseMatte);
}

} // namespace

void keyAgainstPlate(const KeyJob& job, int first, int end)
{
    fillRows<keyAt>(job, job.keyed, first, end);
    for (int y = first; y < end && job.config.highPerformanceMode != 1; ++y) extendRow(job.lightness, y);
}

void findHoles(const KeyJob& job, int first, int end)
{
    fillRows<holesAt>(job, job.holes, first, end);
}

void erodeMatte(const KeyJob& job, int first, int end)
{
    fillRows<erodedAt>(job, job.eroded, first, end);
}

} // namespace vc::video::VC_KERNEL_SET
