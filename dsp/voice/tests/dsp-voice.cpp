#include "dsp/common/tests/measure.h"
#include "dsp/voice/amplify.h"
#include "dsp/voice/autopan.h"
#include "dsp/voice/deesser.h"
#include "dsp/voice/vocoder.h"
#include "dsp/voice/voiceeffect.h"
#include <gtest/gtest.h>

using measure::Sound;

static std::span<const float> lastHalf(const Sound& sound)
{
    return std::span(sound).last(24000);
}

TEST(Deesser, TurnsTheHighBandDownByItsCurve)
{
    // DC plus a tone at the Nyquist frequency: the crossover separates them completely, and the level
    // alternates between two values, for which the envelope follower (5 ms attack, 500 ms release) has a
    // known mean.
    struct Row {
        float threshold, range;
        double high; // on top of a DC of 0.4
    };
    for (const Row& row : {Row{-20, -16, 0.002}, Row{-20, -16, 0.05}, Row{-20, -16, 0.1}, Row{-20, -16, 0.39},
                           Row{-40, -60, 0.02}, Row{-40, -60, 0.3}, Row{-5, -10, 0.1}}) {
        Deesser deesser(measure::rate, libqvxvoice::SplitBand);
        deesser.setThreshold(row.threshold);
        deesser.setRange(row.range);
        Sound sound(measure::rate * 4);
        for (size_t i = 0; i < sound.size(); ++i) sound[i] = float(0.4 + (i % 2 ? row.high : -row.high));
        deesser.process(sound);
        const double loud = 20 * std::log10(0.4 + row.high), quiet = 20 * std::log10(0.4 - row.high);
        const double whole = loud - (loud - quiet) / 101;
        const double above = std::max(20 * std::log10(row.high) - whole - row.threshold, 0.);
        const double gain = 20 * std::log10(std::abs(sound.back() - sound[sound.size() - 2]) / 2 / row.high);
        EXPECT_NEAR(gain, std::max<double>(-0.875 * above, row.range), 0.3)
            << row.high << " at " << row.threshold;
    }
}

TEST(Deesser, IgnoresSettingsOfTheOtherMode)
{
    Deesser single(measure::rate, libqvxvoice::SingleBand), split(measure::rate, libqvxvoice::SplitBand);
    single.setThreshold(-30);
    split.setThreshold(-30.0f);
    split.setThreshold(-50);
    split.setFrequency(20000.0f);
    int whole = 0;
    float real = 0, untouched = 7;
    single.getThreshold(whole);
    single.getThreshold(untouched);
    EXPECT_EQ(whole, -30);
    EXPECT_EQ(untouched, 7);
    split.getThreshold(real);
    EXPECT_EQ(real, -30);
    split.getFrequency(real);
    EXPECT_EQ(real, 16000) << "clamped";

    // What the single band lets through of a hiss and of a hum.
    Sound hiss = measure::tone(10000, 0, 1), hum = measure::tone(150, 0, 1);
    single.process(hiss);
    single.prepare();
    single.process(hum);
    EXPECT_LT(measure::levelAt(lastHalf(hiss), 10000), -6);
    EXPECT_NEAR(measure::levelAt(lastHalf(hum), 150), 0, 0.5);
}

TEST(VoiceEffect, ShiftsPitchAndFadesIn)
{
    const Sound tone = measure::tone(400, -12, 3);
    for (const int semitones : {-12, -5, 0, 7, 12}) {
        QvxVoiceEffect effect(measure::rate, 1);
        effect.setPitchSemiTones(semitones);
        effect.setPitchSemiTones(13);
        effect.setPitchEnable(true);
        Sound sound = tone;
        effect.process(sound, 0);
        EXPECT_NEAR(measure::levelAt(lastHalf(sound), 400 * std::pow(2, semitones / 12.0)), -12, 1.5)
            << semitones;
        EXPECT_LT(measure::peakBeside(std::span(sound).first(9600), 400), -50) << "begins unchanged";
    }
}

TEST(VoiceEffect, PitchMovesWithoutGaps)
{
    QvxVoiceEffect effect(measure::rate, 1);
    effect.setPitchEnable(true);
    Sound sound = measure::tone(400, -12, 20);
    std::mt19937 random(1);
    double quietest = 0;
    for (size_t at = 0; at < sound.size(); at += 480) {
        if (random() % 5 == 0) effect.setPitchSemiTones(int(random() % 25) - 12);
        const auto block = std::span(sound).subspan(at, 480);
        effect.process(block, 0);
        if (at > measure::rate) quietest = std::min(quietest, measure::level(block));
    }
    EXPECT_GT(quietest, -25);
}

TEST(VoiceEffect, ReverbRingsOnAndStopsWhenSwitchedOff)
{
    QvxVoiceEffect effect(measure::rate, 2);
    effect.setReverbEnable(true);
    effect.setRoomSize(0.05f); // out of range
    EXPECT_EQ(effect.getRoomSize(), 0.5f);
    Sound silence(measure::rate), burst = measure::programme(2), untouched = burst;
    effect.process(burst, 0);
    effect.process(silence, 0);
    EXPECT_GT(measure::level(std::span(silence).first(4800)), -50);
    EXPECT_LT(measure::level(std::span(silence).last(4800)),
              measure::level(std::span(silence).first(4800)) - 20);
    effect.setReverbEnable(false);
    effect.process(silence, 0); // fades out
    Sound after = untouched;
    effect.process(after, 0);
    EXPECT_EQ(after, untouched);
    effect.process(after, 2); // no such channel
    EXPECT_EQ(after, untouched);
}

TEST(VoiceEffect, ReverbMovesWithoutClicks)
{
    QvxVoiceEffect effect(measure::rate, 1);
    effect.setReverbEnable(true);
    Sound sound = measure::tone(1000, -12, 12);
    for (size_t i = 0; i < sound.size() / 480; ++i) {
        const float value = 0.1f + 0.01f * float(std::abs(int(i % 180) - 90));
        (effect.*std::array{&QvxVoiceEffect::setRoomSize, &QvxVoiceEffect::setDamp, &QvxVoiceEffect::setWet,
                            &QvxVoiceEffect::setDry}[i / 180 % 4])(value);
        effect.process(std::span(sound).subspan(i * 480, 480), 0);
    }
    EXPECT_LT(measure::peakBeside(std::span(sound).subspan(2 * measure::rate), 1000), -50);
}

TEST(VoiceEffect, EchoComesBackLater)
{
    QvxVoiceEffect effect(measure::rate, 1);
    effect.setDelay(100);
    effect.setIntensity(0.5f);
    effect.setFeedback(0.5f);
    effect.setEchoEnable(true);
    Sound sound(2 * measure::rate);
    effect.process(sound, 0); // fades in
    sound[0] = 1;
    effect.process(sound, 0);
    EXPECT_FLOAT_EQ(sound[0], 1);
    EXPECT_FLOAT_EQ(sound[4800], 0.5f);
    EXPECT_FLOAT_EQ(sound[9600], 0.25f);
    EXPECT_FLOAT_EQ(sound[4799], 0);
}

TEST(Amplify, TenthsOfADecibel)
{
    for (const auto& [amp, gain] : {std::pair{0.0f, 1.0f}, {60.0f, 1.9953f}, {-120.0f, 0.2512f}}) {
        Amplify amplify;
        amplify.setAmp(amp);
        Sound sound(10, 0.9f);
        amplify.process(sound);
        EXPECT_NEAR(sound[0], 0.9f * gain, 1e-3);
        float back;
        amplify.getAmp(back);
        EXPECT_NEAR(back, amp, 1e-3);
    }
    Amplify twice;
    twice.setRatio(2);
    short samples[] = {30000, -30000, 100};
    twice.process(samples, 3);
    EXPECT_EQ(samples[0], 32767);
    EXPECT_EQ(samples[1], -32768);
}

TEST(AutoPan, FollowsASine)
{
    AutoPan pan(measure::rate);
    Sound sound(measure::rate, 1.0f);
    pan.process(sound);
    EXPECT_EQ(sound[0], 0);
    EXPECT_NEAR(sound[12000], 1, 1e-3);
    EXPECT_NEAR(sound[36000], -1, 1e-3);
}

TEST(Vocoder, CarrierSpeaksWithTheVoice)
{
    // A modulator at 500 Hz opens only that band of a broadband carrier.
    Vocoder vocoder(measure::rate);
    vocoder.setHighFrequencyLevel(0);
    vocoder.setHighBandLevel(0);
    vocoder.setBandCount(99);                     // no such bank
    const Sound carrier = measure::square(-6, 2); // 1 kHz and its odd harmonics
    Sound low = measure::tone(1000, -6, 2), high = measure::tone(5000, -6, 2), silent(low.size());
    for (Sound* voice : {&low, &high, &silent}) {
        vocoder.prepare();
        vocoder.process(*voice, carrier);
    }
    EXPECT_GT(measure::levelAt(lastHalf(low), 1000), measure::levelAt(lastHalf(low), 5000) + 10);
    EXPECT_GT(measure::levelAt(lastHalf(high), 5000), measure::levelAt(lastHalf(high), 1000) + 10);
    EXPECT_LT(measure::level(lastHalf(silent)), -100);
}
