// Adapts live audio from a device's clock to the pipeline's. A sound card drifts against the system clock,
// and its buffers arrive with jitter. This class assigns gapless timestamps that follow the arrival times and
// resamples by an inaudible amount to match, instead of clicking every few minutes.
#pragma once
#include <cstdint>
#include <span>
#include <vector>

class SteadyRate {
public:
    SteadyRate(int sampleRate, int channels);

    struct Sound {
        std::int64_t time;              // of its first sample, in nanoseconds
        bool jumped;                    // a discontinuity: a lot of audio was lost
        std::span<const float> samples; // interleaved, possibly none; valid until the next call
    };
    // `arrival`: when the first of these samples arrived, in nanoseconds.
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
    std::int64_t mStart = 0, mFrames = 0; // output frames since the start
    bool mStarted = false;

    std::int64_t mFirstArrival = 0, mLastArrival = 0;
    int mCalm = 0;              // consecutive arrivals at the regular pace
    std::int64_t mLate = 0;     // how long every arrival has been late, without pauses
    std::int64_t mEarliest = 0; // the smallest lateness of this period
    std::int64_t mPeriod = 0;   // elapsed time of this period
};
