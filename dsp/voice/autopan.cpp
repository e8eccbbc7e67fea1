#include "dsp/voice/autopan.h"
#include <cmath>
#include <numbers>

void AutoPan::process(std::span<float> samples)
{
    constexpr float turn = 2 * std::numbers::pi_v<float>;
    for (float& sample : samples) {
        sample *= std::sin(phase_);
        phase_ += float(frequency_) * turn / float(sampleRate_);
        if (phase_ > turn) phase_ -= turn;
    }
}
