// The preset format and the two libraries that use it.
#include "dsp/common/tests/speech.h"
#include "dsp/diracbridge/diracbridge.h"
#include "dsp/presets/preset.h"
#include "dsp/timbrewell/timbrewell.h"
#include <atomic>
#include <gtest/gtest.h>
#include <thread>

using Bridge = DiracBridge::DiracBridge;
using measure::Sound;

TEST(VoicePreset, ReportsTheLineOfASyntaxError)
{
    const std::pair<const char*, const char*> cases[] = {
        {"[Other]\ngain db=1", "there is no preset \"Mine\""},
        {"[Mine]\n\nequaliser 1:2:3", "line 3: there is no effect \"equaliser\""},
        {"[Mine]\nequalizer 100:80", "line 2: a band is written centre:width:dB"},
        {"[Mine]\ngain db=loud", "line 2: \"loud\" is no number"},
        {"[Mine]\r\ngain db=1 # louder\r\ngain dB=1", "line 3: \"dB=1\" means nothing here"}};
    for (const auto& [text, message] : cases) {
        try {
            VoicePreset(text, "Mine", 48000, 1);
            ADD_FAILURE() << text;
        } catch (const std::runtime_error& error) {
            EXPECT_STREQ(error.what(), message);
        }
    }
    VoicePreset louder("[Other]\nnonsense\n[Mine]\ngain db=6\n[Next]\nnonsense", "Mine", 48000, 1);
    Sound sound(480, 0.25f);
    louder.process(sound, 0);
    EXPECT_NEAR(sound[479], 0.5, 0.01);
}

// ---- each preset sounds like none of the others

static Sound bandPass(const Sound& sound, double hz)
{
    const double w = 2 * std::numbers::pi * hz / measure::rate, alpha = std::sin(w) / 2.83, a0 = 1 + alpha;
    double x1 = 0, x2 = 0, y1 = 0, y2 = 0;
    Sound band;
    for (const double x : sound) {
        const double y = (alpha * (x - x2) + 2 * std::cos(w) * y1 - (1 - alpha) * y2) / a0;
        x2 = x1, x1 = x, y2 = y1, y1 = y;
        band.push_back(float(y));
    }
    return band;
}

/// Levels in dB of the octaves around 63 Hz to 16 kHz.
static std::vector<double> octaves(const Sound& sound)
{
    std::vector<double> levels;
    for (double hz = 62.5; hz < 17000; hz *= 2)
        levels.push_back(measure::level(bandPass(bandPass(bandPass(sound, hz), hz), hz)));
    return levels;
}

/// The largest difference between two signals in any octave, in dB, ignoring overall gain.
static double difference(const Sound& a, const Sound& b)
{
    const std::vector<double> first = octaves(a), second = octaves(b);
    const double louder = measure::level(a) - measure::level(b);
    double most = 0;
    for (size_t i = 0; i < first.size(); ++i) most = std::max(most, std::abs(first[i] - second[i] - louder));
    return most;
}

static Sound throughDirac(const char* preset, Sound sound)
{
    Bridge bridge(480, 1, 48000, "");
    EXPECT_EQ(bridge.loadDarInSystem32AndInit(L"Quorvane_2.0.dar", preset), 0) << preset;
    for (size_t at = 0; at + 480 <= sound.size(); at += 480)
        EXPECT_EQ(bridge.process(480, &sound[at], &sound[at]), 0);
    return sound;
}

static Sound throughTimbrewell(const char* preset, Sound sound)
{
    AudioEffect effect;
    const std::string file = std::string(preset) + ".voice";
    EXPECT_TRUE(effect.loadConfigFile(std::u16string(file.begin(), file.end()).c_str())) << preset;
    for (size_t at = 0; at + 480 <= sound.size(); at += 480) {
        float* data = &sound[at];
        AudioTrack track = {1, 48000, 480, &data};
        effect.process(&track);
    }
    return sound;
}

TEST(VoicePreset, PresetsAreDistinct)
{
    struct Engine {
        Sound (*process)(const char*, Sound);
        std::vector<const char*> presets;
    };
    const Engine engines[] = {{throughDirac, {"Speech_Voice", "Podcast", "Singing", "Instrument"}},
                              {throughTimbrewell, {"Robot", "Giant", "Dwarf", "Telephone"}}};
    const Sound speech =
        measure::speech("Good evening, and welcome to the stream. Tonight we build a radio.");
    for (const Engine& engine : engines) {
        std::vector<Sound> sounds = {speech};
        for (const char* const preset : engine.presets) {
            sounds.push_back(engine.process(preset, speech));
            EXPECT_NEAR(measure::level(sounds.back()), measure::level(speech), 9) << preset;
            EXPECT_LT(std::abs(*std::ranges::max_element(sounds.back())), 1) << preset;
            for (size_t i = 0; i + 1 < sounds.size(); ++i) {
                const double apart = difference(sounds[i], sounds.back());
                EXPECT_GT(apart, 3) << preset << " and " << (i ? engine.presets[i - 1] : "no preset");
            }
        }
    }
}

// ---- the bridge

TEST(DiracBridge, KeepsItsStateWhenAChangeFails)
{
    EXPECT_THROW(Bridge(L"/nowhere.dar", 480, 2, 48000, "Podcast"), std::runtime_error);
    Bridge bridge(480, 1, 48000, "");
    Sound sound(480, 0.5f);
    EXPECT_EQ(bridge.process(480, sound.data(), sound.data()), 1);
    EXPECT_EQ(sound[7], 0.5f);
    EXPECT_EQ(bridge.reconfigureAndLaunch("Podcast"), 1) << "there is no archive yet";
    EXPECT_NE(bridge.loadDarInSystem32AndInit(L"Quorvane_2.0.dar", "Nothing"), 0);
    EXPECT_EQ(bridge.loadDarInSystem32AndInit(L"Quorvane_2.0.dar", "Podcast"), 0);
    EXPECT_NE(bridge.loadDarInSystem32AndInit(L"/nowhere.dar", "Singing"), 0);
    EXPECT_NE(bridge.reconfigureAndLaunch("Nothing"), 0);
    EXPECT_STREQ(bridge.showConfiguration(), "Podcast");
    EXPECT_EQ(bridge.process(480, sound.data(), sound.data()), 0);
    EXPECT_EQ(bridge.process(479, sound.data(), sound.data()), 1) << "the engine would read on";
    EXPECT_EQ(bridge.reconfigureAndLaunch("Singing"), 0);
    EXPECT_STREQ(bridge.showConfiguration(), "Singing");

    std::vector<int16_t> shorts(480, 8000), before = shorts;
    EXPECT_EQ(bridge.process(480, shorts.data(), shorts.data()), 0);
    EXPECT_NE(shorts, before);
}

TEST(DiracBridge, ChangesWhileProcessing)
{
    Bridge bridge(480, 2, 48000, "");
    ASSERT_EQ(bridge.loadDarInSystem32AndInit(L"Quorvane_2.0.dar", "Podcast"), 0);
    std::atomic<bool> done = false;
    std::thread user([&] {
        for (int i = 0; i < 50; ++i) EXPECT_EQ(bridge.reconfigureAndLaunch(i % 2 ? "Podcast" : "Singing"), 0);
        done = true;
    });
    Sound left(480), right(480);
    float* both[] = {left.data(), right.data()};
    do EXPECT_EQ(bridge.process(480, both, both), 0) << "no block is left out";
    while (!done);
    user.join();
}
