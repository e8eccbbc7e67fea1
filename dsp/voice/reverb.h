// VoiceReverb: eight damped comb filters in parallel, then four all-pass filters in series.
#pragma once
#include "dsp/common/glide.h"
#include <array>
#include <vector>

class VoiceReverb {
public:
    explicit VoiceReverb(int sampleRate);

    void prepare(); // a new stream
    float process(float sample);

    vc::dsp::Glide<> roomSize{0.5f}, damp{0.2f}, wet{0.5f}, dry{0.5f}; // 0 to 1

private:
    struct Line {
        std::vector<float> samples;
        size_t at = 0;
        float store = 0; // the comb's damping filter
        void advance() { at = at + 1 == samples.size() ? 0 : at + 1; }
    };
    std::array<Line, 8> combs_;
    std::array<Line, 4> allpasses_;
};
