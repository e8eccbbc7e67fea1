// Amplify: one gain for one channel. Nothing is clipped; a new gain is reached within 50 ms.
#pragma once
#include "dsp/common/glide.h"
#include "platform/api.h"
#include <span>

class VC_API Amplify {
public:
    void prepare() { gain_.settle(); } // a new stream
    void process(std::span<float> samples);
    void process(float& sample) { process({&sample, 1}); }
    void process(float* samples, long count) { process({samples, size_t(count > 0 ? count : 0)}); }
    void process(short* samples, long count);

    void setAmp(float tenthsOfDb);
    void getAmp(float& tenthsOfDb) const;
    void setRatio(float factor) { gain_.to(factor); }
    void getRadio(float& factor) const { factor = gain_.target(); }

private:
    vc::dsp::Glide<> gain_{1.0f};
};
