// Test signals and what is measured on them. Mono, 48000 Hz.
#pragma once
#include "dsp/common/samples.h"
#include <algorithm>
#include <cmath>
#include <numbers>
#include <random>
#include <span>
#include <vector>

namespace measure {

using Sound = std::vector<float>;
constexpr int rate = 48000;

inline Sound tone(double hz, double peakDb, double seconds)
{
    Sound sound(size_t(seconds * rate));
    const double peak = std::pow(10, peakDb / 20);
    for (size_t i = 0; i < sound.size(); ++i)
        sound[i] = float(peak * std::sin(2 * std::numbers::pi * hz * double(i) / rate));
    return sound;
}

inline Sound noise(double peakDb, double seconds, unsigned seed = 1)
{
    Sound sound(size_t(seconds * rate));
    std::mt19937 random(seed);
    std::uniform_real_distribution<float> value(-1, 1);
    for (float& sample : sound) sample = value(random) * float(std::pow(10, peakDb / 20));
    return sound;
}

/// Loud and quiet passages of several tones and noise: moves every kind of effect.
inline Sound programme(double seconds)
{
    Sound sound = noise(-30, seconds);
    for (size_t i = 0; i < sound.size(); ++i) {
        const double t = double(i) / rate;
        const double loud = std::pow(std::abs(std::sin(7 * t)), 3);
        sound[i] +=
            float(loud * (0.3 * std::sin(900 * t) + 0.2 * std::sin(14000 * t) + 0.2 * std::sin(41000 * t)));
    }
    return sound;
}

/// Root mean square in dB; a full-scale sine has -3.
inline double level(std::span<const float> sound)
{
    double sum = 0;
    for (const float sample : sound) sum += double(sample) * sample;
    return sum > 0 ? 10 * std::log10(sum / double(sound.size())) : vc::dsp::silenceDb;
}

/// Peak amplitude in dB of what `sound` holds at one frequency (windowed, so others leak in below -90 dB).
inline double levelAt(std::span<const float> sound, double hz)
{
    double re = 0, im = 0, weight = 0;
    for (size_t i = 0; i < sound.size(); ++i) {
        const double x = 2 * std::numbers::pi * double(i) / double(sound.size());
        const double w =
            0.35875 - 0.48829 * std::cos(x) + 0.14128 * std::cos(2 * x) - 0.01168 * std::cos(3 * x);
        const double phase = 2 * std::numbers::pi * hz * double(i) / rate;
        re += w * sound[i] * std::cos(phase);
        im += w * sound[i] * std::sin(phase);
        weight += w;
    }
    return 20 * std::log10(std::max(2 * std::hypot(re, im) / weight, 1e-10));
}

} // namespace measure
