// VoicePitch: shifts the pitch and keeps the tempo, with a delay of `lag` samples. On a pitch change a second
// shifter fills up while the first keeps playing.
#pragma once
#include <soundtouch/SoundTouch.h>
#include <span>
#include <vector>

class VoicePitch {
public:
    static constexpr int lag = 2880; // 60 ms: more than a shifter ever buffers

    explicit VoicePitch(int sampleRate);
    void prepare(int semitones); // a new stream, which begins with `lag` samples of silence
    void process(std::span<float> samples, int semitones);

private:
    struct Shifter {
        soundtouch::SoundTouch touch;
        size_t silence = 0; // samples of silence left before the output of `touch`
        void start(int semitones);
        void process(std::span<const float> in, std::vector<float>& out);
    };
    Shifter shifters_[2];
    int active_ = 0, semitones_ = 0;
    int change_ = 0; // samples until the crossfade is complete
    std::vector<float> now_, next_;
};
