#include "dsp/voice/pitch.h"
#include <algorithm>

constexpr int overlap = 960; // crossfade between the two shifters, in samples

VoicePitch::VoicePitch(int sampleRate)
{
    for (Shifter& shifter : shifters_) {
        shifter.touch.setSampleRate(uint(sampleRate));
        shifter.touch.setChannels(1);
        // Short sequences suit speech and halve the lag.
        shifter.touch.setSetting(SETTING_SEQUENCE_MS, 40);
        shifter.touch.setSetting(SETTING_SEEKWINDOW_MS, 15);
        shifter.touch.setSetting(SETTING_OVERLAP_MS, 8);
    }
    prepare(0);
}

void VoicePitch::prepare(int semitones)
{
    semitones_ = semitones;
    change_ = 0;
    shifters_[active_].start(semitones);
}

void VoicePitch::Shifter::start(int semitones)
{
    touch.clear();
    touch.setPitchSemiTones(semitones);
    silence = lag;
}

void VoicePitch::Shifter::process(std::span<const float> in, std::vector<float>& out)
{
    touch.putSamples(in.data(), uint(in.size()));
    out.assign(in.size(), 0);
    const size_t silent = std::min(silence, out.size());
    silence -= silent;
    touch.receiveSamples(out.data() + silent, uint(out.size() - silent));
}

void VoicePitch::process(std::span<float> samples, int semitones)
{
    if (!change_ && semitones != semitones_) {
        semitones_ = semitones;
        shifters_[1 - active_].start(semitones);
        change_ = lag + overlap;
    }
    shifters_[active_].process(samples, now_);
    if (change_) shifters_[1 - active_].process(samples, next_);
    std::copy(now_.begin(), now_.end(), samples.begin());
    if (!change_) return;

    for (size_t i = 0; i < samples.size(); ++i) {
        if (change_) --change_;
        const float share = 1 - float(std::min(change_, overlap)) / overlap;
        samples[i] += share * (next_[i] - now_[i]);
    }
    if (!change_) active_ = 1 - active_;
}
