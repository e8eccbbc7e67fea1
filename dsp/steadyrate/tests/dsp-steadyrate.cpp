#include "dsp/steadyrate/steadyrate.h"
#include "tests/harness/tone.h"
#include <algorithm>
#include <functional>
#include <gtest/gtest.h>
#include <optional>

namespace {

constexpr int rate = 48000, block = 480;
constexpr double blockNs = 1e7;

struct Result {
    std::vector<float> samples; // of the left channel
    int gaps = 0, jumps = 0;
    double lag = 0; // ms between the last arrival and its time
};

// A tone from a device that is `ppm` too slow; `arrival` delays a block or, without a value, drops it.
Result run(int seconds, double ppm, const std::function<std::optional<double>(int block)>& delayMs = {})
{
    SteadyRate steady(rate, 2);
    Result result;
    std::vector<float> in(2 * block);
    std::int64_t next = -1;
    for (int i = 0; i < seconds * 100; ++i) {
        for (int j = 0; j < block; ++j)
            in[2 * j] = in[2 * j + 1] =
                float(.5 * std::sin(2 * std::numbers::pi * 440 * (i * block + j) / rate));
        const auto delay = delayMs ? delayMs(i) : 0;
        if (!delay) continue;
        const double arrival = i * blockNs * (1 + ppm * 1e-6) + *delay * 1e6;
        const auto out = steady.process(in, std::int64_t(arrival));
        if (out.samples.empty()) continue;
        if (next >= 0 && !out.jumped) result.gaps += std::abs(out.time - next) > 2;
        result.jumps += out.jumped;
        next = out.time + std::int64_t(double(out.samples.size()) / 2 * 1e9 / rate);
        result.lag = (arrival + blockNs - double(next)) / 1e6;
        for (std::size_t j = 0; j < out.samples.size(); j += 2) result.samples.push_back(out.samples[j]);
    }
    return result;
}

// The largest step between two samples shows every click.
double steepest(const std::vector<float>& samples)
{
    double step = 0;
    for (std::size_t i = 1000; i < samples.size(); ++i)
        step = std::max(step, double(std::abs(samples[i] - samples[i - 1])));
    return step;
}
const double toneStep = .5 * 2 * std::numbers::pi * 440 / rate;

} // namespace

TEST(SteadyRate, FollowsClockDrift)
{
    for (const double ppm : {-300., -50., 0., 50., 300.}) {
        SCOPED_TRACE(ppm);
        const Result result = run(60, ppm);
        EXPECT_EQ(result.gaps + result.jumps, 0);
        EXPECT_NEAR(result.lag, 0, 5);
        EXPECT_LT(steepest(result.samples), toneStep * 1.01);
        const std::span last(result.samples.end() - rate, result.samples.end());
        EXPECT_NEAR(vc::harness::toneLevel(last, 440 / (1 + ppm * 1e-6), rate), -6.02, 0.01);
    }
}

// Late blocks, and a stall followed by a burst, leave no artefacts.
TEST(SteadyRate, IgnoresJitter)
{
    const Result result = run(30, 0, [](int i) {
        const double pause = i >= 1000 && i < 1030 ? (1030 - i) * 10. : 0;
        return std::optional(pause + i * 7919 % 13);
    });
    EXPECT_EQ(result.gaps + result.jumps, 0);
    EXPECT_LT(steepest(result.samples), toneStep * 1.01);
    EXPECT_NEAR(result.lag, 0, 15);
}

TEST(SteadyRate, ABacklogAtTheStartAddsNoLag)
{
    for (const double backlogMs : {6., 80., 87.}) {
        const Result result =
            run(2, 0, [=](int i) { return std::optional(std::max(backlogMs - 10 * i, 0.)); });
        EXPECT_EQ(result.gaps + result.jumps, 0) << backlogMs;
        EXPECT_NEAR(result.lag, 0, 1) << backlogMs;
    }
}

TEST(SteadyRate, ResyncsOnceAfterALoss)
{
    const Result result =
        run(10, 0, [](int i) { return i >= 500 && i < 530 ? std::nullopt : std::optional(0.); });
    EXPECT_EQ(result.jumps, 1);
    EXPECT_EQ(result.gaps, 0);
    EXPECT_NEAR(result.lag, 0, 1);

    // The first block arrived earlier than all later ones.
    const Result hasty = run(10, 0, [](int i) { return std::optional(i ? 30. : 0.); });
    EXPECT_EQ(hasty.jumps, 1);
    EXPECT_NEAR(hasty.lag, 0, 1);

    // Blocks that arrive in pairs never have a regular pace.
    const Result paired = run(
        10, 0, [](int i) { return i >= 500 && i < 530 ? std::nullopt : std::optional(i % 2 ? 0. : 10.); });
    EXPECT_EQ(paired.jumps, 1);
    EXPECT_NEAR(paired.lag, 0, 1);
}
