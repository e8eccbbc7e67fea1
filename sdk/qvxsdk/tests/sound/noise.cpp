#include "qvxsdk/Source/Audio/NoiseDetector.h"
#include <cmath>
#include <gtest/gtest.h>
#include <vector>

using QVXSDK::Source::NoiseDetector;

namespace {

constexpr int rate = 48000;

// Seconds until it is triggered, or 0. `loudness` of each moment in dB.
double timeToTrigger(NoiseDetector& detector, double (*loudness)(double time))
{
    std::vector<float> block(2 * rate / 100);
    for (int i = 0; i < 2000; ++i) {
        for (std::size_t j = 0; j < block.size(); ++j)
            block[j] = float(std::pow(10, loudness(i / 100.) / 20) * (j / 2 % 2 ? 1 : -1));
        EXPECT_TRUE(detector.process(block.data(), 2, rate / 100, true));
        if (detector.isTriggered()) return (i + 1) / 100.;
    }
    return 0;
}

} // namespace

TEST(NoiseDetector, DistinguishesAFanFromSpeech)
{
    NoiseDetector detector;
    EXPECT_FALSE(detector.process(nullptr, 2, 0, true)); // no sample rate yet
    detector.setSampleRate(rate);
    const auto fan = [](double) { return -40.; };
    const double first = timeToTrigger(detector, fan);
    EXPECT_GT(first, 3);
    EXPECT_LT(first, 6);
    detector.reset();
    EXPECT_EQ(timeToTrigger(detector, fan), first);

    detector.reset();
    const auto speech = [](double time) { return std::fmod(time, 1.5) < 0.6 ? -20. : -60.; };
    EXPECT_EQ(timeToTrigger(detector, speech), 0);
    detector.reset();
    EXPECT_EQ(timeToTrigger(detector, [](double) { return -70.; }), 0);
    detector.reset();
    EXPECT_EQ(timeToTrigger(detector, [](double) { return -200.; }), 0);
}
