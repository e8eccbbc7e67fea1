// qvxafx::Expander: attenuates one channel the further it falls below a threshold, by at most the range. This
// is the noise gate of a source.
#pragma once
#include "dsp/common/audioeffect.h"
#include "dsp/common/glide.h"
#include "platform/api.h"

namespace qvxafx {

class VC_API Expander : public AudioEffect {
public:
    enum { threshold, ratio, attack, release, range }; // the parameters; dB and ms

    explicit Expander(int sampleRate);
    using AudioEffect::process;
    void process(std::span<float> samples) override;
    void prepare() override;
    void reset() override;

private:
    float attackCoefficient_ = 0, releaseCoefficient_ = 0;
    vc::dsp::Glide<> threshold_, ratio_, range_;
    float peak_ = 0; // decays, so that a zero crossing does not pass for silence
    const float peakDecay_;
    float gainDb_ = 0;
};

} // namespace qvxafx
