// Live sound on another clock than that of the device it comes from. A sound card counts 48000 samples in a
// little more or less than a second, and its sound arrives now earlier, now later. Here it gets times without
// gaps that follow its arrival, and is stretched or shortened for that: by less than anybody can hear,
// instead of a click every few minutes.
#pragma once
#include <cstdint>
#include <span>
#include <vector>

class SteadyRate {
public:
    SteadyRate(int sampleRate, int channels);

    struct Sound {
        std::int64_t time;              // of its first sample, in nanoseconds
        bool jumped;                    // it does not continue what came before: much was lost on the way
        std::span<const float> samples; // interleaved; until the next call
    };
    // `arrival`: when the first of these samples came, in nanoseconds.
    Sound process(std::span<const float> samples, std::int64_t arrival);

private:
    void start(std::int64_t time);
    bool isLost(std::int64_t lateness, std::int64_t arrival, std::int64_t duration);
    void followClock(std::int64_t lateness, std::int64_t duration);
    void resample();

    const int mRate;
    const std::size_t mChannels;
    std::vector<float> mInput, mOutput;
    double mPosition = 0;                 // of the next output frame in the input
    double mStep = 1;                     // input frames for each output frame
    std::int64_t mStart = 0, mFrames = 0; // the time of the next output frame: so many frames after the start
    bool mStarted = false;

    std::int64_t mLastArrival = 0;
    int mCalm = 0;              // arrivals in a row that came at their pace
    std::int64_t mEarliest = 0; // the smallest lateness of this period
    std::int64_t mPeriod = 0;   // how long it lasts already
};
