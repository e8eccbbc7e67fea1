#include "dsp/gatewick/expander.h"
#include "dsp/common/samples.h"

namespace qvxafx {

Expander::Expander(int sampleRate)
    : AudioEffect(sampleRate, {{"threshold", -40, -60, 0},
                               {"ratio", 4, 1, 100},
                               {"attack", 1, 0.1f, 100},
                               {"release", 500, 10, 2000},
                               {"range", -30, -60, 0}}),
      peakDecay_(coefficient(10))
{
    Expander::prepare();
}

void Expander::prepare()
{
    attackCoefficient_ = coefficient(parameter(attack));
    releaseCoefficient_ = coefficient(parameter(release));
    threshold_.to(parameter(threshold));
    ratio_.to(parameter(ratio));
    range_.to(parameter(range));
}

void Expander::reset()
{
    peak_ = gainDb_ = 0;
    for (auto* setting : {&threshold_, &ratio_, &range_}) setting->settle();
}

void Expander::process(std::span<float> samples)
{
    for (float& sample : samples) {
        peak_ = std::max(std::abs(sample), peak_ * peakDecay_);
        const float below = std::min(vc::dsp::dbFromGain(peak_) - threshold_.next(), 0.0f);
        const float target = below * (ratio_.next() - 1);
        gainDb_ = target + (target > gainDb_ ? attackCoefficient_ : releaseCoefficient_) * (gainDb_ - target);
        gainDb_ = std::max(gainDb_, range_.next()); // or it would open late after a pause
        sample *= vc::dsp::gainFromDb(gainDb_);
    }
}

} // namespace qvxafx
