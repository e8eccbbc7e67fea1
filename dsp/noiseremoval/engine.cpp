#include "dsp/noiseremoval/engine.h"
#include <algorithm>
#include <cmath>

std::vector<float> stretched(std::span<const float> samples, size_t count)
{
    std::vector<float> result(count);
    const double step = double(samples.size()) / double(count);
    for (size_t i = 0; i < count; ++i) {
        const double at = double(i) * step;
        const size_t left = std::min(size_t(at), samples.size() - 1);
        const size_t right = std::min(left + 1, samples.size() - 1);
        result[i] = std::lerp(samples[left], samples[right], float(at - double(left)));
    }
    return result;
}

bool FrameEngine::process(std::span<const std::span<float>> sound, size_t first)
{
    if (!ready() || first + sound.size() > channels()) return false;
    for (const std::span<float> samples : sound) {
        const size_t channel = first++;
        const auto frames = [&](std::span<float> at48k) {
            reframers_[channel].process(at48k, [&](Frame frame) { processFrame(frame, channel); });
        };
        if (sampleRate_ == 48000) {
            frames(samples);
        } else if (!samples.empty()) {
            const double count = double(samples.size()) * 48000 / sampleRate_;
            std::vector<float> resampled = stretched(samples, std::max<size_t>(size_t(count + 0.5), 1));
            frames(resampled);
            std::ranges::copy(stretched(resampled, samples.size()), samples.begin());
        }
    }
    return true;
}
