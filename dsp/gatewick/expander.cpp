#include "dsp/gatewick/expander.h"
#include "dsp/common/samples.h"

namespace qvxafx {

Expander::Expander(int sampleRate)
    : AudioEffect(sampleRate, {{"threshold", -40, -60, 0},
                               {"ratio", 4, 1, 100},
                               {"attack", 1, 0.1f, 100},
                               {"release", 500, 10, 2000},
                               {"range", -30, -60, 0}})
{
    Expander::prepare();
}

void Expander::prepare()
{
    attackCoefficient_ = coefficient(parameter(attack));
    releaseCoefficient_ = coefficient(parameter(release));
    range_.to(parameter(range));
}

void Expander::reset()
{
    gainDb_ = 0;
    range_.settle();
}

void Expander::process(std::span<float> samples)
{
    const float t = parameter(threshold), steeper = parameter(ratio) - 1;
    for (float& sample : samples) {
        const float level = vc::dsp::dbFromGain(sample);
        const float target = level < t ? (level - t) * steeper : 0;
        gainDb_ = target + (target > gainDb_ ? attackCoefficient_ : releaseCoefficient_) * (gainDb_ - target);
        const float floor = range_.next();
        sample *= vc::dsp::gainFromDb(std::max(gainDb_, floor));
    }
}

} // namespace qvxafx
