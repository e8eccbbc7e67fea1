#include "dsp/common/tests/speech.h"
#include "dsp/echolane/echolane.h"
#include <gtest/gtest.h>

using measure::Sound;

/// The simulated echo: delayed, low-passed, and with a second, weaker path.
static Sound echoOf(const Sound& played, size_t delay)
{
    Sound echo(played.size());
    float dull = 0;
    for (size_t i = delay + 700; i < played.size(); ++i) {
        dull += 0.5f * (played[i - delay] + 0.4f * played[i - delay - 700] - dull);
        echo[i] = 0.4f * dull;
    }
    return echo;
}

static Sound cleaned(Sound microphone, const Sound& reference, int channel)
{
    Echolane* const handle = CreateEcholane(0, 480, 48000, 48000);
    for (size_t at = 0; at + 480 <= microphone.size(); at += 480)
        EXPECT_TRUE(EcholaneProcessFloat(handle, 0, &microphone[at], &reference[at], channel));
    DisposeEcholane(0, handle);
    return microphone;
}

static std::span<const float> from(const Sound& sound, double seconds)
{
    return std::span(sound).subspan(size_t(seconds * measure::rate));
}

TEST(Echolane, RemovesEchoAndKeepsNearSpeech)
{
    const Sound far =
        measure::speech("Here is the news. A storm has reached the coast, and the trains are late. "
                        "All schools stay closed tomorrow, and the ferries stay in the harbour.");
    Sound near = measure::speech("Hello everybody, can you hear me?", "en+f3");
    near.insert(near.begin(), 4 * measure::rate, 0);
    near.resize(far.size());
    const auto said = from(near, 4);
    for (const int milliseconds : {20, 50, 125}) {
        const Sound echo = echoOf(far, size_t(milliseconds) * 48);
        Sound both = echo;
        for (size_t i = 0; i < both.size(); ++i) both[i] += near[i];
        EXPECT_LT(measure::level(from(cleaned(echo, far, 0), 3)), measure::level(from(echo, 3)) - 30);

        const Sound talk = cleaned(both, far, 1);
        const auto heard = from(talk, 4).subspan(measure::delayOf(from(talk, 4), said, 1000));
        EXPECT_GT(measure::dot(heard, said) / measure::dot(said, said), 0.6) << milliseconds;
    }
}

TEST(Echolane, PassesAudioWhileReferenceIsSilent)
{
    const Sound near = measure::speech("Hello everybody, can you hear me?");
    const Sound heard = cleaned(near, Sound(near.size()), 0);
    const size_t late = measure::delayOf(heard, near, 1000);
    EXPECT_GT(measure::signalToNoise(std::span(heard).subspan(late), near), 60);

    // The echo canceller fades in when the reference starts, so both need the same delay.
    const Sound faint = measure::pinkNoise(-60, double(near.size()) / measure::rate + 1);
    EXPECT_NEAR(double(measure::delayOf(cleaned(near, faint, 0), near, 1000)), double(late), 2);
}

TEST(Echolane, RefusesOtherBlocksAndChannels)
{
    EXPECT_EQ(CreateEcholane(0, 441, 44100, 44100), nullptr);
    Echolane* const handle = CreateEcholane(0, 480, 48000, 48000);
    Sound sound(480);
    EXPECT_FALSE(EcholaneProcessFloat(handle, 0, sound.data(), sound.data(), 2));
    EXPECT_FALSE(EcholaneProcessFloat(nullptr, 0, sound.data(), sound.data(), 0));
    DisposeEcholane(0, handle);
}
