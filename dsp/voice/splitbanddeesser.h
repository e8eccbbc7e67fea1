// qvxafx::DeEsser: a crossover, and a gain on the high band that falls when that band exceeds the threshold
// relative to the whole signal.
#pragma once
#include "dsp/common/audioeffect.h"
#include "dsp/common/glide.h"

namespace qvxafx {

/// Two equal Butterworth filters in series (Linkwitz-Riley, fourth order).
class Lr4Filter {
public:
    enum Kind { lowpass, highpass };
    explicit Lr4Filter(Kind kind) : kind_(kind) {}

    void tune(float frequency, int sampleRate);
    void reset() { first_ = second_ = {}; }
    float process(float sample) { return run(second_, run(first_, sample)); }

private:
    struct State {
        float s1 = 0, s2 = 0;
    };
    float run(State& state, float x) const
    {
        const float y = b0_ * x + state.s1;
        state.s1 = b1_ * x + state.s2 - a1_ * y;
        state.s2 = b0_ * x - a2_ * y; // b2 equals b0
        return y;
    }
    Kind kind_;
    float b0_ = 0, b1_ = 0, a1_ = 0, a2_ = 0;
    State first_, second_;
};

class DeEsser : public AudioEffect {
public:
    enum { threshold, range, frequency, monitor }; // the parameters; dB and Hz, monitor is on above 0.5

    explicit DeEsser(int sampleRate);
    using AudioEffect::process;
    void process(std::span<float> samples) override;
    void prepare() override;
    void reset() override;

private:
    void tune();

    const float gainAttack_, gainRelease_, levelAttack_, levelRelease_; // coefficients
    vc::dsp::Glide<> range_, monitor_, crossover_; // the crossover takes a step every 16 samples
    int untilStep_ = 0;
    Lr4Filter low_{Lr4Filter::lowpass}, high_{Lr4Filter::highpass};
    float levelDb_ = 0, gainDb_ = 0;
};

} // namespace qvxafx
