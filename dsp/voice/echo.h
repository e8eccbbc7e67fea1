// VoiceEcho: a feedback delay line of up to one second.
#pragma once
#include <vector>

class VoiceEcho {
public:
    explicit VoiceEcho(int sampleRate) : sampleRate_(sampleRate), line_(size_t(sampleRate)) { setDelay(1); }

    void prepare()
    {
        line_.assign(line_.size(), 0);
        position_ = 0;
    }

    void setDelay(int ms)
    {
        const size_t length = std::max<size_t>(size_t(sampleRate_) * size_t(ms) / 1000, 1);
        if (length == length_) return;
        length_ = length;
        prepare();
    }

    float process(float sample)
    {
        const float delayed = line_[position_];
        line_[position_] = sample + feedback * delayed;
        position_ = (position_ + 1) % length_;
        return sample + intensity * delayed;
    }

    float intensity = 0, feedback = 0;

private:
    int sampleRate_;
    std::vector<float> line_;
    size_t length_ = 0, position_ = 0;
};
