// Levels and sample formats, the same in every audio library.
#pragma once
#include <algorithm>
#include <cmath>
#include <cstdint>
#include <span>
#include <vector>

namespace vc::dsp {

constexpr float dbPerOctave = 6.0205999f; // base-2 powers and logarithms are the fastest

inline float gainFromDb(float db)
{
    return std::exp2(db / dbPerOctave);
}

constexpr float silenceDb = -192; // the level of digital silence

inline float dbFromGain(float gain)
{
    const float level = std::abs(gain);
    return level > 2.5118865e-10f ? dbPerOctave * std::log2(level) : silenceDb;
}

inline float floatFromShort(int16_t sample)
{
    return sample / 32767.0f;
}

inline int16_t shortFromFloat(float sample)
{
    const float inside = std::clamp(sample, -1.0f, 1.0f);
    return int16_t(inside > 0 ? inside * 32767 : inside * 32768);
}

/// Runs `process`, which takes a span of floats, over 16-bit samples.
template <class Process>
void processShorts(std::span<int16_t> samples, Process process)
{
    std::vector<float> converted(samples.size());
    std::transform(samples.begin(), samples.end(), converted.begin(), floatFromShort);
    process(std::span<float>(converted));
    std::transform(converted.begin(), converted.end(), samples.begin(), shortFromFloat);
}

} // namespace vc::dsp
