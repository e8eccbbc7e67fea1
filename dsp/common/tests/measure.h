// Test signals and measurements. Mono, 48000 Hz.
#pragma once
#include "dsp/common/samples.h"
#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <numeric>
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

/// A 1 kHz signal with a constant level at every sample: `db` is both peak and mean.
inline Sound square(double db, double seconds)
{
    Sound sound(size_t(seconds * rate));
    for (size_t i = 0; i < sound.size(); ++i) sound[i] = float((i / 24 % 2 ? -1 : 1) * std::pow(10, db / 20));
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

/// Loud and quiet passages of tones and noise, to exercise every kind of effect.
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

/// Peak amplitude in dB of `sound` at one frequency (windowed; leakage stays below -90 dB).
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

/// The highest residual peak in dB after subtracting a tone. The tone's amplitude may vary: it is fitted with
/// a parabola every 10 ms. Clicks and distortion remain. `hz` must be a multiple of 100.
inline double peakBeside(std::span<const float> sound, double hz)
{
    constexpr size_t window = rate / 100;
    using Wave = std::array<double, window>;
    const auto dot = [](const Wave& a, const Wave& b) {
        return std::inner_product(a.begin(), a.end(), b.begin(), 0.0);
    };
    const auto remove = [&](Wave& from, const Wave& what) {
        const double share = dot(from, what) / dot(what, what);
        for (size_t i = 0; i < window; ++i) from[i] -= share * what[i];
    };
    std::array<Wave, 6> basis;
    for (size_t k = 0; k < basis.size(); ++k) {
        for (size_t i = 0; i < window; ++i) {
            const double phase = 2 * std::numbers::pi * hz * double(i) / rate, t = double(i) / window - 0.5;
            basis[k][i] = (k % 2 ? std::cos(phase) : std::sin(phase)) * std::pow(t, k / 2);
        }
        for (size_t earlier = 0; earlier < k; ++earlier) remove(basis[k], basis[earlier]);
    }
    double highest = 0;
    for (size_t at = 0; at + window <= sound.size(); at += window / 2) {
        Wave rest;
        std::copy_n(sound.begin() + long(at), window, rest.begin());
        for (const Wave& wave : basis) remove(rest, wave);
        for (const double sample : rest) highest = std::max(highest, std::abs(sample));
    }
    return 20 * std::log10(std::max(highest, 1e-10));
}

} // namespace measure
