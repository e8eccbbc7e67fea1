// Speech signals and quality measurements. Mono, 48000 Hz.
#pragma once
#include "dsp/common/tests/measure.h"
#include <cstdio>
#include <cstdlib>
#include <stdexcept>
#include <string>

namespace measure {

/// espeak-ng says `text`, with a peak of -6 dB.
inline Sound speech(const std::string& text, const std::string& voice = "en")
{
    const std::string line =
        "espeak-ng -v " + voice + " --stdout '" + text + "' | sox -q -t wav - -t f32 -r 48000 -c 1 - norm -6";
    // A shell crashes with the ThreadSanitizer runtime preloaded.
    const char* const before = getenv("LD_PRELOAD");
    const std::string preload = before ? before : "";
    unsetenv("LD_PRELOAD");
    FILE* const pipe = popen(line.c_str(), "r");
    if (before) setenv("LD_PRELOAD", preload.c_str(), 1);
    Sound sound;
    float samples[4096];
    while (const size_t count = fread(samples, sizeof(float), std::size(samples), pipe))
        sound.insert(sound.end(), samples, samples + count);
    if (pclose(pipe) != 0 || sound.empty()) throw std::runtime_error("no speech: " + line);
    return sound;
}

/// Pink noise (-3 dB per octave), like most rooms. Each filter is one step of the slope.
inline Sound pinkNoise(double levelDb, double seconds)
{
    Sound sound = noise(0, seconds);
    float low = 0, middle = 0, high = 0;
    for (float& sample : sound) {
        low = 0.99765f * low + 0.0990460f * sample;
        middle = 0.963f * middle + 0.2965164f * sample;
        high = 0.57f * high + 1.0526913f * sample;
        sample = low + middle + high + 0.1848f * sample;
    }
    const double gain = std::pow(10, (levelDb - level(sound)) / 20);
    for (float& sample : sound) sample *= float(gain);
    return sound;
}

inline double dot(std::span<const float> a, std::span<const float> b)
{
    return std::inner_product(a.begin(), a.begin() + long(std::min(a.size(), b.size())), b.begin(), 0.0);
}

/// The delay of `sound` relative to `original` in samples, up to `most`.
inline size_t delayOf(std::span<const float> sound, std::span<const float> original, size_t most)
{
    size_t best = 0;
    double highest = 0;
    for (size_t delay = 0; delay <= most; ++delay) {
        const double likeness = std::abs(dot(sound.subspan(delay), original));
        if (likeness > highest) best = delay, highest = likeness;
    }
    return best;
}

/// The signal-to-noise ratio of `original` within `sound`, in dB.
inline double signalToNoise(std::span<const float> sound, std::span<const float> original)
{
    const double share = dot(sound, original) / dot(original, original);
    double rest = 0;
    for (size_t i = 0; i < std::min(sound.size(), original.size()); ++i)
        rest += std::pow(double(sound[i]) - share * original[i], 2);
    return 10 * std::log10(share * share * dot(original, original) / rest);
}

} // namespace measure
