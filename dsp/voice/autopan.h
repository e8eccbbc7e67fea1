// AutoPan: multiplies one channel by a slow sine.
#pragma once
#include "platform/api.h"
#include <span>

class VC_API AutoPan {
public:
    explicit AutoPan(int sampleRate) : sampleRate_(sampleRate) {}

    void prepare() { phase_ = 0; } // a new stream
    void process(std::span<float> samples);
    void process(float& sample) { process({&sample, 1}); }
    void process(float* samples, long count) { process({samples, size_t(count > 0 ? count : 0)}); }

    void setFrequency(int hz) { frequency_ = hz; }
    void getFrequency(int& hz) const { hz = frequency_; }

private:
    int sampleRate_, frequency_ = 1;
    float phase_ = 0;
};
