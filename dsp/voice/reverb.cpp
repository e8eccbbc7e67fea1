#include "dsp/voice/reverb.h"

VoiceReverb::VoiceReverb(int sampleRate)
{
    // Lengths that share no factors, in samples at 44100 Hz.
    static constexpr size_t combs[] = {1116, 1188, 1277, 1356, 1422, 1491, 1557, 1617};
    static constexpr size_t allpasses[] = {556, 441, 341, 225};
    for (size_t i = 0; i < combs_.size(); ++i)
        combs_[i].samples.resize(combs[i] * size_t(sampleRate) / 44100);
    for (size_t i = 0; i < allpasses_.size(); ++i)
        allpasses_[i].samples.resize(allpasses[i] * size_t(sampleRate) / 44100);
}

void VoiceReverb::prepare()
{
    for (auto* setting : {&roomSize, &damp, &wet, &dry}) setting->settle();
    const auto clear = [](Line& line) {
        line.samples.assign(line.samples.size(), 0);
        line.store = 0;
        line.at = 0;
    };
    for (Line& comb : combs_) clear(comb);
    for (Line& allpass : allpasses_) clear(allpass);
}

float VoiceReverb::process(float sample)
{
    const float feedback = roomSize.next() * 0.28f + 0.7f, damping = damp.next(), input = sample * 0.015f;
    float sum = 0;
    for (Line& comb : combs_) {
        float& place = comb.samples[comb.at];
        sum += place;
        comb.store = place * (1 - damping) + comb.store * damping;
        place = input + comb.store * feedback;
        comb.advance();
    }
    for (Line& allpass : allpasses_) {
        float& place = allpass.samples[allpass.at];
        const float delayed = place;
        place = sum + delayed * 0.5f;
        sum = delayed - sum;
        allpass.advance();
    }
    return sum * wet.next() + sample * dry.next();
}
