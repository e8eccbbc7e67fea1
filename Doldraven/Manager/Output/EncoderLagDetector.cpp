#include "Doldraven/Manager/Output/EncoderLagDetector.h"
#include <algorithm>
#include <utility>

using QVXSDK::Encoder::QvxEncoderStats;

namespace {

constexpr auto warmUp = std::chrono::seconds(10);
constexpr int checksBeforeWarning = 3;

struct Progress {
    double frames, drops;
};

// The counters start again when the SDK restarts an encoder.
Progress since(const QvxEncoderStats& before, const QvxEncoderStats& now)
{
    const auto gain = [](std::uint64_t from, std::uint64_t to) {
        return to > from ? double(to - from) : 0.0;
    };
    return {gain(before.mFrameCount, now.mFrameCount), gain(before.mDropCount, now.mDropCount)};
}

} // namespace

bool EncoderLagDetector::check(const QvxEncoderStats& stats, double expectedFps, double intervalSeconds,
                               Clock::time_point now)
{
    const Progress recent = since(std::exchange(m_last, stats), stats);
    if (!m_start) m_start = now;
    if (!m_baseline) {
        if (now - *m_start >= warmUp) m_baseline = stats;
        return false;
    }

    // An encoder that receives too few frames is starved, not overloaded.
    const bool fed =
        expectedFps > 0 && intervalSeconds > 0 && recent.frames >= 0.8 * expectedFps * intervalSeconds;
    const Progress total = since(*m_baseline, stats);
    const bool lags = fed &&
                      (recent.drops >= 0.02 * recent.frames ||
                       recent.drops / intervalSeconds >= std::max(0.01 * expectedFps, 2.0)) &&
                      total.frames > 0 && total.drops >= 0.001 * total.frames;
    m_lagCount = lags ? m_lagCount + 1 : 0;
    return m_lagCount >= checksBeforeWarning;
}
