// Decides from an encoder's counters whether it keeps up with its frame rate.
#pragma once
#include <chrono>
#include <optional>
#include <qvxsdk/Encoder/QvxEncoderParam.h>

class EncoderLagDetector {
public:
    using Clock = std::chrono::steady_clock;

    // Call once per `intervalSeconds`. Returns true from the third lagging check in a row; the first ten
    // seconds are a warm-up and never count.
    bool check(const QVXSDK::Encoder::QvxEncoderStats& stats, double expectedFps, double intervalSeconds,
               Clock::time_point now = Clock::now());

private:
    std::optional<Clock::time_point> m_start;
    std::optional<QVXSDK::Encoder::QvxEncoderStats> m_baseline; // at the end of the warm-up
    QVXSDK::Encoder::QvxEncoderStats m_last;
    int m_lagCount = 0;
};
