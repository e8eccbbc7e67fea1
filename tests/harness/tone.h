// Tones: made, and found again in what a program recorded or played.
#pragma once
#include <cmath>
#include <numbers>
#include <span>
#include <vector>

namespace vc::harness {

inline double decibel(double amplitude)
{
    return amplitude > 1e-6 ? 20 * std::log10(amplitude) : -120;
}

// Amplitude (peak, in dB of full scale) of one frequency; 0 Hz: of everything, as that of an equally loud
// sine.
inline double toneLevel(std::span<const float> samples, double hz, double rate)
{
    double cosine = 0, sine = 0, energy = 0, weights = 0;
    for (std::size_t i = 0; i < samples.size(); ++i) {
        // A window, so that other tones do not leak in.
        const double weight = 1 - std::cos(2 * std::numbers::pi * (double(i) + 0.5) / double(samples.size()));
        const double phase = 2 * std::numbers::pi * hz * double(i) / rate;
        cosine += weight * samples[i] * std::cos(phase);
        sine += weight * samples[i] * std::sin(phase);
        energy += double(samples[i]) * samples[i];
        weights += weight;
    }
    if (samples.empty()) return -120;
    if (hz <= 0) return decibel(std::sqrt(2 * energy / double(samples.size())));
    return decibel(2 * std::hypot(cosine, sine) / weights);
}

} // namespace vc::harness
