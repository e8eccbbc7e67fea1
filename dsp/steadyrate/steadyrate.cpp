#include "dsp/steadyrate/steadyrate.h"
#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <limits>
#include <numbers>

namespace {

constexpr std::int64_t millisecond = 1'000'000, second = 1000 * millisecond;
constexpr std::int64_t period = second; // long enough for one arrival without jitter
constexpr std::int64_t goodEnough = millisecond;
constexpr double correctionTime = 10. * second; // time constant of the correction
// Limits for stretching late audio and for shortening early audio, which is harmless: 3.5 and 0.9 cents.
constexpr double mostLonger = 0.002, mostShorter = 0.0005;
// A mixer waits only briefly for late audio, whereas early audio just adds a little latency.
constexpr std::int64_t mostLate = 20 * millisecond, mostEarly = 100 * millisecond;
constexpr int calmArrivals = 10;
// What a device captured while the pipeline was starting arrives as a burst within this time. After a loss,
// the first block may be one of several that arrive together, and then the last of them has the right time.
constexpr std::int64_t settlingTime = 300 * millisecond;

// The interpolation kernel has 32 taps.
constexpr int taps = 32, before = taps / 2 - 1, phases = 512;

using Taps = std::array<float, taps>;

std::array<Taps, phases + 1> makeFilter()
{
    std::array<Taps, phases + 1> filter;
    for (int phase = 0; phase <= phases; ++phase)
        for (int tap = 0; tap < taps; ++tap) {
            const double x = tap - before - double(phase) / phases;
            const double angle = std::numbers::pi * x;
            const double window = std::pow(std::cos(angle / taps), 2);
            const double value = std::abs(x) < 1e-9 ? 1 : std::sin(angle) / angle * window;
            filter[std::size_t(phase)][std::size_t(tap)] = std::abs(x) >= taps / 2. ? 0 : float(value);
        }
    return filter;
}

const std::array<Taps, phases + 1>& filter()
{
    static const auto made = makeFilter();
    return made;
}

Taps tapsAt(double fraction)
{
    const double at = fraction * phases;
    const auto phase = std::min(std::size_t(at), std::size_t(phases - 1));
    const float share = float(at - double(phase));
    const Taps &earlier = filter()[phase], &later = filter()[phase + 1];
    Taps result;
    for (std::size_t tap = 0; tap < taps; ++tap)
        result[tap] = earlier[tap] * (1 - share) + later[tap] * share;
    return result;
}

} // namespace

SteadyRate::SteadyRate(int sampleRate, int channels) : mRate(sampleRate), mChannels(std::size_t(channels))
{
    filter();
}

void SteadyRate::start(std::int64_t time)
{
    mInput.assign(before * mChannels, 0);
    mPosition = before;
    mStart = mFirstArrival = time;
    mFrames = 0;
    mStep = 1;
    mEarliest = std::numeric_limits<std::int64_t>::max();
    mPeriod = 0;
    mCalm = 0;
    mLate = 0;
    mStarted = true;
}

SteadyRate::Sound SteadyRate::process(std::span<const float> samples, std::int64_t arrival)
{
    const auto timeOf = [this](double frames) { return std::int64_t(frames * second / mRate); };
    const std::size_t frames = samples.size() / mChannels;
    const std::int64_t duration = timeOf(double(frames));
    bool jumped = false;
    if (mStarted) {
        const double waiting = double(mInput.size() / mChannels) - mPosition;
        const std::int64_t lateness = arrival - (mStart + timeOf(double(mFrames) + waiting));
        // Played in full, the burst would put all later audio behind the video for minutes.
        if (arrival - mFirstArrival < settlingTime && lateness < -goodEnough) {
            const auto early = std::size_t(double(-lateness) * mRate / second);
            samples = samples.subspan(std::min(early, frames) * mChannels);
        } else {
            jumped = isLost(lateness, arrival, duration);
            if (!jumped) followClock(lateness, duration);
        }
    }
    if (!mStarted || jumped) start(arrival);
    mLastArrival = arrival;

    mInput.insert(mInput.end(), samples.begin(), samples.end());
    const std::int64_t time = mStart + timeOf(double(mFrames));
    resample();
    return {time, jumped, mOutput};
}

// After a stall the backlog arrives in a burst, late but complete. Whether anything was lost is only known
// once arrivals are regular again.
bool SteadyRate::isLost(std::int64_t lateness, std::int64_t arrival, std::int64_t duration)
{
    const std::int64_t pace = arrival - mLastArrival;
    const bool isCalm = pace > duration / 2 && pace < duration * 2;
    mCalm = isCalm && (lateness > mostLate || lateness < -mostEarly) ? mCalm + 1 : 0;
    // On a busy computer they may never be, but if none is on time for a while, later audio will not be
    // either.
    mLate = lateness > mostLate ? mLate + std::min(pace, 2 * duration) : 0;
    return mCalm >= calmArrivals || mLate > period;
}

// Scheduling only ever delays audio, so the earliest arrival gives the clock drift.
void SteadyRate::followClock(std::int64_t lateness, std::int64_t duration)
{
    mEarliest = std::min(mEarliest, lateness);
    mPeriod += duration;
    if (mPeriod < period) return;
    const double correction = std::abs(mEarliest) > goodEnough ? double(mEarliest) / correctionTime : 0;
    mStep = 1 - std::clamp(correction, -mostShorter, mostLonger);
    mEarliest = std::numeric_limits<std::int64_t>::max();
    mPeriod = 0;
}

void SteadyRate::resample()
{
    mOutput.clear();
    const double end = double(mInput.size() / mChannels) - taps / 2;
    for (; mPosition < end; mPosition += mStep, ++mFrames) {
        const auto whole = std::size_t(mPosition);
        const float* const first = &mInput[(whole - before) * mChannels];
        const double fraction = mPosition - double(whole);
        if (fraction == 0) {
            mOutput.insert(mOutput.end(), first + before * mChannels, first + (before + 1) * mChannels);
            continue;
        }
        const Taps weights = tapsAt(fraction);
        for (std::size_t channel = 0; channel < mChannels; ++channel) {
            float sum = 0;
            for (std::size_t tap = 0; tap < taps; ++tap)
                sum += weights[tap] * first[tap * mChannels + channel];
            mOutput.push_back(sum);
        }
    }
    const std::size_t done = std::size_t(mPosition) - before;
    mInput.erase(mInput.begin(), mInput.begin() + std::ptrdiff_t(done * mChannels));
    mPosition -= double(done);
}
