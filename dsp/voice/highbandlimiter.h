// The single-band de-esser: splits off the high band with a first-order filter and limits it.
#pragma once
#include "dsp/common/samples.h"

class HighBandLimiter {
public:
    explicit HighBandLimiter(int sampleRate) : sampleRate_(float(sampleRate)) {}

    void prepare() { low_ = middle_ = envelope_ = 0; }

    void process(std::span<float> samples)
    {
        const float threshold = vc::dsp::gainFromDb(float(thresholdDb)),
                    gain = vc::dsp::gainFromDb(float(enhanceDb));
        const float x = float(frequency - 1000) / 11000, share = 0.94f * x * x + 0.05f;
        const float attackShare = std::exp(-1000.0f * float(attack) / sampleRate_);
        const float releaseShare = std::exp(-1000.0f * float(release) / sampleRate_);
        for (float& sample : samples) {
            low_ += share * (sample - low_);
            const float rest = sample - low_;
            middle_ += share * (rest - middle_);
            const float high = gain * (rest - middle_);
            if (high > envelope_) {
                envelope_ += attackShare * (high - envelope_);
            } else {
                envelope_ *= releaseShare;
            }
            sample = low_ + middle_ + (envelope_ > threshold ? high * threshold / envelope_ : high);
        }
    }

    int thresholdDb = -40, frequency = 4300, enhanceDb = 0, attack = 200, release = 3;

private:
    float sampleRate_;
    float low_ = 0, middle_ = 0, envelope_ = 0;
};
