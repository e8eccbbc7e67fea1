#include "dsp/voice/splitbanddeesser.h"
#include "dsp/common/samples.h"
#include <numbers>

using namespace vc::dsp;

namespace qvxafx {

void Lr4Filter::tune(float frequency, int sampleRate)
{
    const float w = 2 * std::numbers::pi_v<float> * frequency / float(sampleRate);
    const float alpha = std::sin(w) / std::numbers::sqrt2_v<float>, c = std::cos(w), a0 = 1 + alpha;
    b0_ = (kind_ == lowpass ? 1 - c : 1 + c) / 2 / a0;
    b1_ = kind_ == lowpass ? 2 * b0_ : -2 * b0_;
    a1_ = -2 * c / a0;
    a2_ = (1 - alpha) / a0;
}

constexpr int step = 16;

DeEsser::DeEsser(int sampleRate)
    : AudioEffect(sampleRate, {{"threshold", -20, -60, 0},
                               {"range", -16, -60, 0},
                               {"freq", 3500, 2000, 16000},
                               {"monitor", 0, 0, 1}}),
      gainAttack_(coefficient(1)), gainRelease_(coefficient(5)), levelAttack_(coefficient(5)),
      levelRelease_(coefficient(500)), crossover_(0, step)
{
    DeEsser::prepare();
}

void DeEsser::prepare()
{
    range_.to(parameter(range));
    monitor_.to(parameter(monitor) > 0.5f ? 1.0f : 0.0f);
    crossover_.to(parameter(frequency) - 1500);
}

void DeEsser::reset()
{
    for (Glide<>* setting : {&range_, &monitor_, &crossover_}) setting->settle();
    low_.reset();
    high_.reset();
    levelDb_ = gainDb_ = 0;
    untilStep_ = 0;
}

void DeEsser::tune()
{
    const float frequency = crossover_.next();
    low_.tune(frequency, getSampleRate());
    high_.tune(frequency, getSampleRate());
}

void DeEsser::process(std::span<float> samples)
{
    const float limit = parameter(threshold);
    for (float& sample : samples) {
        if (!untilStep_) {
            tune();
            untilStep_ = step;
        }
        --untilStep_;
        const float high = high_.process(sample), low = low_.process(sample);

        const float level = dbFromGain(sample);
        levelDb_ = level + (level > levelDb_ ? levelAttack_ : levelRelease_) * (levelDb_ - level);
        const float above = dbFromGain(high) - levelDb_ - limit;
        const float target = above >= 0 ? above * -0.875f : 0;
        gainDb_ = target + (gainDb_ > target ? gainAttack_ : gainRelease_) * (gainDb_ - target);

        const float gain = gainFromDb(std::max(gainDb_, range_.next())), listen = monitor_.next();
        sample = (1 - listen) * (low + gain * high);
        if (listen > 0) sample += listen * std::sqrt(1 - gain * gain) * high;
    }
}

} // namespace qvxafx
