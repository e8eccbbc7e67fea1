#include "dsp/clampford/limiter.h"
#include "dsp/common/tests/measure.h"
#include <gtest/gtest.h>

TEST(Limiter, FollowsItsCurve)
{
    for (const int threshold : {-60, -20, -6, 0}) {
        for (const double level : {-61., -30., -7., -3., 0., 6.}) {
            CLimiterLib limiter(measure::rate, 1);
            limiter.set(threshold, 100);
            measure::Sound sound = measure::square(level, 0.1);
            limiter.process(sound);
            EXPECT_NEAR(measure::level(sound), std::min<double>(level, threshold), 0.05) << threshold;
        }
    }
}

TEST(Limiter, NeverLetsAPeakThroughAndRecovers)
{
    CLimiterLib limiter(measure::rate, 2);
    limiter.set(-6, 100);
    measure::Sound sound = measure::programme(1);
    for (float& sample : sound) sample *= 4;
    limiter.process(sound);
    EXPECT_LE(*std::max_element(sound.begin(), sound.end()), 0.5012f);

    // A peak on the left channel also attenuates the right one until the envelope falls below the threshold.
    measure::Sound after(2 * 6000, 0.25f);
    after[0] = 1;
    limiter.prepare();
    limiter.process(after);
    EXPECT_NEAR(after[0], 0.501, 0.001);
    EXPECT_NEAR(after[1], 0.125, 0.001);
    EXPECT_LT(after[2 * 5100], 0.25f);
    EXPECT_EQ(after[2 * 5400], 0.25f);
}

TEST(Limiter, SameInBlocksOfAnySizeAndWithoutClicks)
{
    const measure::Sound sound = measure::programme(2);
    measure::Sound whole = sound, pieces = sound;
    CLimiterLib one(measure::rate, 2), other(measure::rate, 2);
    one.set(-20, 200);
    other.set(-20, 200);
    one.process(whole);
    std::mt19937 random(1);
    for (size_t at = 0, size; at < pieces.size(); at += size) {
        size = std::min<size_t>(2 * (1 + random() % 900), pieces.size() - at);
        other.process(std::span(pieces).subspan(at, size));
    }
    EXPECT_EQ(whole, pieces);

    CLimiterLib moving(measure::rate, 1);
    measure::Sound tone = measure::tone(1000, -12, 10);
    for (int i = 0; i < 1000; ++i) {
        moving.set(-std::abs(i % 120 - 60), 200);
        moving.process(std::span(tone).subspan(size_t(i) * 480, 480));
    }
    EXPECT_LT(measure::peakBeside(tone, 1000), -50);
}

TEST(Limiter, CInterface)
{
    CLimiterLib* handle = CreateLimiter(measure::rate, 1, 480);
    std::vector<short> samples = {-32768, 16000, 0};
    EXPECT_TRUE(LimiterAudioProcess(handle, samples.data(), 3));
    EXPECT_EQ(samples, (std::vector<short>{-32768, 16000, 0})) << "not set yet: unchanged";
    for (const auto& [threshold, release] : {std::pair{-61, 100}, {1, 100}, {-6, 0}, {-6, 1001}})
        EXPECT_FALSE(SetLimiterSetting(handle, threshold, release));
    EXPECT_TRUE(SetLimiterSetting(handle, -6, 100));
    EXPECT_TRUE(LimiterAudioProcess(handle, samples.data(), 3));
    EXPECT_NEAR(samples[0], -16422, 2);
    EXPECT_FALSE(LimiterAudioProcessFloat(handle, nullptr, 3));
    EXPECT_FALSE(SetLimiterSetting(nullptr, -6, 100));
    DisposeLimtier(handle);
}
