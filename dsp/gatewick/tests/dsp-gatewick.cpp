#include "dsp/common/tests/measure.h"
#include "dsp/gatewick/expander.h"
#include "dsp/gatewick/gatewick.h"
#include <gtest/gtest.h>

using namespace NoiseGateLib;

TEST(Expander, FollowsItsCurve)
{
    struct Row {
        float threshold, ratio, range;
    };
    for (const Row& row : {Row{-40, 4, -30}, Row{-20, 1.5, -60}, Row{-60, 100, -10}, Row{0, 2, -60}}) {
        for (const double level : {-90., -61., -50., -41., -30., -19., -3.}) {
            qvxafx::Expander expander(measure::rate);
            expander.setParameters(std::array{row.threshold, row.ratio, 1.0f, 50.0f, row.range});
            measure::Sound sound = measure::square(level, 1);
            expander.process(sound);
            const double below = std::min(level - row.threshold, 0.) * (row.ratio - 1);
            EXPECT_NEAR(measure::level(std::span(sound).last(480)),
                        level + std::max<double>(below, row.range), 0.1)
                << row.threshold << " dB, 1:" << row.ratio << " at " << level << " dB";
        }
    }
}

TEST(Expander, LetsAVoiceThroughWithAnyAttack)
{
    for (const float attack : {0.1f, 1.0f, 20.0f, 100.0f}) {
        qvxafx::Expander expander(measure::rate);
        expander.setParameters(std::array{-40.0f, 4.0f, attack, 500.0f, -30.0f});
        measure::Sound pause = measure::noise(-80, 2), voice = measure::tone(120, -15, 1);
        expander.process(pause);
        expander.process(voice);
        const auto from = [&](double seconds) {
            return std::span(voice).subspan(size_t(seconds * measure::rate));
        };
        EXPECT_NEAR(measure::level(from(0.5).first(480 * 5)), -18, 0.5) << attack << " ms";
        for (double at = 0.5; at < 0.9; at += 0.01)
            EXPECT_NEAR(measure::level(from(at).first(400)), measure::level(from(0.9).first(400)), 0.2) << at;
    }
}

TEST(Gatewick, ExpanderCodes)
{
    EXPECT_EQ(CreateNoiseGate(EXPANDER, measure::rate, 2), nullptr);
    NoiseGate* gate = CreateNoiseGate(EXPANDER, measure::rate, 1);
    NoiseGateFilterSetting setting;
    setting.expanderThresholdDb = -40;
    setting.expanderRatio = 200;
    setting.expanderAttackMs = 1;
    setting.expanderReleaseMs = 10;
    setting.expanderRangeDb = -30;
    EXPECT_EQ(SetNoisetGateFilterData(EXPANDER, gate, &setting), NG_CLAMPED);
    EXPECT_EQ(SetAudioInfo(EXPANDER, gate, measure::rate, 1), NG_NOT_SUPPORTED);
    EXPECT_EQ(SetVADMode(EXPANDER, gate, 1), NG_NO_VOICE_DETECTION);
    EXPECT_EQ(UseNoiseGateFilter(EXPANDER, gate, false), NG_FAILURE);
    EXPECT_EQ(UseNoiseGateFilter(GATE, gate, true), NG_FAILURE) << "used as what it is not";
    EXPECT_EQ(UseNoiseGateFilter(EXPANDER, nullptr, true), NG_NULL_HANDLE);
    float none = 0;
    short noShort = 0;
    EXPECT_EQ(TransferAudioData(EXPANDER, gate, &none, 0), NG_FAILURE);
    EXPECT_EQ(TransferAudioDataShort(EXPANDER, gate, &noShort, 0), NG_FAILURE);
    // The clamped setting is applied, including its new release time.
    measure::Sound sound = measure::square(-60, 0.1);
    EXPECT_EQ(TransferAudioData(EXPANDER, gate, sound.data(), int(sound.size())), NG_SUCCESS);
    EXPECT_NEAR(measure::level(std::span(sound).last(480)), -90, 0.1);
    DisposeNoiseGate(gate);
}

TEST(Gatewick, GateOpensForSpeechAndClosesAfterIt)
{
    NoiseGate* gate = CreateNoiseGate(GATE, measure::rate, 2);
    const auto pass = [gate](double level, double seconds) { // stereo
        measure::Sound sound = measure::square(level, 2 * seconds);
        EXPECT_EQ(TransferAudioData(GATE, gate, sound.data(), int(sound.size() / 2)), NG_SUCCESS);
        return measure::level(std::span(sound).last(96)) - level;
    };
    EXPECT_NEAR(pass(-60, 0.1), 0, 0.01) << "disabled";
    UseNoiseGateFilter(GATE, gate, true);
    EXPECT_LT(pass(-60, 0.1), -100);
    EXPECT_NEAR(pass(-10, 0.05), 0, 0.01);
    EXPECT_NEAR(pass(-60, 0.15), 0, 0.01) << "held for 200 ms";
    EXPECT_NEAR(pass(-60, 0.3), -6, 0.5) << "half way down the 500 ms";
    EXPECT_LT(pass(-60, 0.5), -100);

    NoiseGateFilterSetting wrong;
    wrong.holdMs = -1;
    EXPECT_EQ(SetNoisetGateFilterData(GATE, gate, &wrong), NG_NEGATIVE_TIME);
    EXPECT_EQ(SetAudioInfo(GATE, gate, measure::rate, 3), NG_CHANNELS);
    EXPECT_EQ(SetAudioInfo(GATE, gate, 0, 1), NG_SAMPLE_RATE);
    EXPECT_EQ(TransferAudioData(GATE, gate, nullptr, 1), NG_NULL_BUFFER);
    DisposeNoiseGate(gate);
}
