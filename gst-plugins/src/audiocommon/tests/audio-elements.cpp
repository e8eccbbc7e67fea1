// Tests what every audio effect element must do; a new one is a row of `elements`.
#include "gst-plugins/src/audiocommon/tests/example.h"
#include "gst-plugins/src/audiocommon/tests/run.h"
#include <gtest/gtest.h>
#include <thread>

using measure::Sound;

/// A setting that a user moves up and down, a step at a time. Where the gate itself distorts (a high ratio or
/// a short release with a tone near its threshold) there is nothing to measure.
struct Slider {
    const char* property;
    double from, to, step;
    const char* format = "%g";

    void set(GstElement* element, double value) const
    {
        char text[100];
        snprintf(text, sizeof(text), format, value);
        gst_util_set_object_arg(G_OBJECT(element), property, text);
    }
};

struct ElementRow {
    const char* factory;
    const char* settings; // as in a gst-launch-1.0 line; every effect that it has is on
    void (*heard)(const Sound& before, const Sound& after); // checks what the example in its header promises
    std::vector<Slider> sliders;                            // properties that must change without clicks
    // For the other properties: two values of each, between which a test switches while audio flows.
    std::vector<std::array<const char*, 3>> switches;
    int latencyMs = 0; // with `settings`
};

/// The gain in dB over the last quarter.
static double louder(const Sound& before, const Sound& after)
{
    const auto end = [](const Sound& sound) { return std::span(sound).last(sound.size() / 4); };
    return measure::level(end(after)) - measure::level(end(before));
}

static const ElementRow elements[] = {
    {"qvxaudioamp",
     "amp=60",
     [](const Sound& before, const Sound& after) { EXPECT_NEAR(louder(before, after), 6, 0.1); },
     {{"amp", -120, 0, 1}}},
    {"qvxaudioeq",
     "eq-info=100:100@1000:500@8000:4000 gain=6:-6:3",
     [](const Sound& before, const Sound& after) { EXPECT_NEAR(louder(before, after), -12, 0.5); },
     {{"gain", -24, 0, 1, "0:%g:0"}, {"gain", -24, 0, 1, "%g:0:0"}, {"gain", -24, 0, 1, "0:0:%g"}}},
    {"qvxaudiodeesser",
     "threshold=-30",
     [](const Sound& before, const Sound& after) { EXPECT_NEAR(louder(before, after), -12, 0.5); },
     {{"threshold", -60, 0, 1}, {"range", -60, 0, 1}, {"freq", 2000, 16000, 100}}},
    {"qvxaudioeffect",
     "enable-reverb=true enable-pitch=true semitone=5",
     [](const Sound& before, const Sound& after) {
         const auto end = std::span(after).last(after.size() / 4);
         EXPECT_GT(measure::levelAt(end, 880), measure::levelAt(end, 440) + 20);
     },
     {},
     {{"semitone", "-3", "5"}, {"enable-pitch", "false", "true"}, {"room-size", "0.2", "0.9"}},
     60},
    {"qvxaudioeffect2",
     "config-file=Giant.voice",
     [](const Sound&, const Sound& after) {
         const auto end = std::span(after).last(after.size() / 4);
         EXPECT_GT(measure::levelAt(end, 440 / std::sqrt(2)), measure::levelAt(end, 440) + 20);
     },
     {},
     {{"config-file", "Robot.voice", "Telephone.voice"}},
     70},
    {"qvxdiracaudio",
     "dar-file=Quorvane_2.0.dar config=Singing",
     [](const Sound& before, const Sound& after) { EXPECT_NEAR(louder(before, after), 2.8, 0.5); },
     {},
     {{"config", "Singing", "Speech_Voice"}},
     10},
    {"qvxaudions",
     "method=2",
     [](const Sound& before, const Sound& after) { EXPECT_LT(louder(before, after), -6); },
     {},
     {{"bypass", "true", "false"}},
     10},
    {"qvxcompressoraudio",
     "threshold=-30",
     [](const Sound& before, const Sound& after) { EXPECT_NEAR(louder(before, after), -0.75 * 24, 1); },
     {{"ratio", 1, 32, 1},
      {"threshold", -60, 0, 1},
      {"attack", 1, 500, 1},
      {"release", 30, 1000, 1},
      {"gain", -32, 0, 1}}},
    {"qvxnoisegateaudio",
     "threshold=-20 range=-50",
     [](const Sound& before, const Sound& after) { EXPECT_NEAR(louder(before, after), -40, 1); },
     {{"threshold", -60, 0, 1},
      {"ratio", 1, 30, 1},
      {"attack", 0.1, 100, 1},
      {"release", 100, 2000, 10},
      {"range", -60, 0, 1}}},
};

static Sound stereoOf(const Sound& left, const Sound& right)
{
    Sound both(left.size() * 2);
    for (size_t i = 0; i < left.size(); ++i) {
        both[2 * i] = left[i];
        both[2 * i + 1] = right[i];
    }
    return both;
}

class AudioElement : public testing::TestWithParam<ElementRow> {};

TEST_P(AudioElement, ExampleInItsHeaderDoesWhatItSays)
{
#ifdef __SANITIZE_THREAD__
    GTEST_SKIP() << "gst-launch-1.0 cannot load plug-ins that are built for ThreadSanitizer";
#endif
    const std::string line = exampleOf(GetParam().factory);
    ASSERT_FALSE(line.empty());
    const size_t from = line.find(GetParam().factory);
    ASSERT_NE(from, line.npos);
    const std::string without =
        line.substr(0, from) + "audio/x-raw,format=F32LE,rate=48000 " + line.substr(line.find('!', from));
    const Sound before = soundOf(without), after = soundOf(line);
    ASSERT_GT(before.size(), 1000u);
    ASSERT_EQ(after.size(), before.size());
    GetParam().heard(before, after);
}

TEST_P(AudioElement, OutputIsIndependentOfBufferSize)
{
    const std::string element = std::string(GetParam().factory) + " " + GetParam().settings;
    for (const int channels : {1, 2}) {
        const Sound left = measure::programme(3);
        const Sound sound = channels == 1 ? left : stereoOf(left, measure::noise(-12, 3));
        std::mt19937 random(5);
        const Sound whole = run(element, sound, channels, [] { return 480 * 300; });
        const Sound pieces = run(element, sound, channels, [&] { return 1 + random() % 1500; });
        ASSERT_EQ(whole.size(), sound.size());
        ASSERT_EQ(pieces.size(), sound.size());
        EXPECT_NE(whole, sound) << "the effect is not heard";
        EXPECT_EQ(firstDifference(whole, pieces), whole.size());
    }
}

TEST_P(AudioElement, SurvivesNaNAndInfinity)
{
    const std::string element = std::string(GetParam().factory) + " " + GetParam().settings;
    Sound sound = measure::programme(1), silent = sound;
    sound[4000] = NAN;
    sound[4001] = INFINITY;
    silent[4000] = silent[4001] = 0;
    const auto whole = [] { return 480; };
    EXPECT_EQ(run(element, sound, 1, whole), run(element, silent, 1, whole));
}

TEST_P(AudioElement, RefusesAudioWithoutCaps)
{
    GstHarness* const harness = gst_harness_new(GetParam().factory);
    gst_harness_push_event(harness, gst_event_new_stream_start("without caps"));
    EXPECT_EQ(gst_pad_push(harness->srcpad, gst_buffer_new_allocate(nullptr, 4096, nullptr)),
              GST_FLOW_NOT_NEGOTIATED);
    gst_harness_teardown(harness);
}

TEST_P(AudioElement, SettingsMoveWithoutClicks)
{
    if (GetParam().sliders.empty()) GTEST_SKIP();
    const Sound tone = measure::tone(1000, -12, 0.01);
    for (const Slider& slider : GetParam().sliders) {
        Runner runner(std::string(GetParam().factory) + " " + GetParam().settings, 1);
        const auto set = [&](double value) { slider.set(runner.element(), value); };
        double value = slider.from, step = slider.step;
        set(value);
        for (int i = 0; i < 200; ++i) runner.push(tone);
        for (int i = 0; i < 1000; ++i) {
            if (value + step > slider.to || value + step < slider.from) step = -step;
            set(value += step);
            runner.push(tone);
        }
        const auto settled = std::span(runner.out).subspan(100 * tone.size()); // without the start
        EXPECT_LT(measure::peakBeside(settled, 1000), -50) << slider.property;
    }
}

TEST_P(AudioElement, TakesSettingsFromAnotherThread)
{
    ASSERT_FALSE(GetParam().sliders.empty() && GetParam().switches.empty());
    Runner runner(std::string(GetParam().factory) + " channels=1 " + GetParam().settings, 1);
    std::atomic<bool> done = false;
    std::thread user([&] {
        for (int i = 0; i < 1000; ++i)
            for (const Slider& slider : GetParam().sliders)
                slider.set(runner.element(), i % 2 ? slider.from : slider.to);
        // These can rebuild the engine, which takes a fade each time.
        for (int i = 0; i < 20; ++i)
            for (const auto& [property, first, second] : GetParam().switches)
                gst_util_set_object_arg(G_OBJECT(runner.element()), property, i % 2 ? second : first);
        done = true;
    });
    const Sound sound = measure::programme(0.05);
    size_t pushed = 0;
    for (; !done || !pushed; pushed += sound.size()) runner.push(sound);
    user.join();
    runner.end();
    EXPECT_EQ(runner.out.size(), pushed);
    EXPECT_TRUE(std::all_of(runner.out.begin(), runner.out.end(), [](float s) { return std::abs(s) < 40; }));
}

TEST_P(AudioElement, ReportsItsLatency)
{
    Runner runner(std::string(GetParam().factory) + " " + GetParam().settings, 1);
    runner.push(measure::programme(0.05));
    EXPECT_EQ(gst_harness_query_latency(runner.harness()) / GST_MSECOND, GstClockTime(GetParam().latencyMs));
}

INSTANTIATE_TEST_SUITE_P(All, AudioElement, testing::ValuesIn(elements),
                         [](const auto& row) { return std::string(row.param.factory); });

TEST(VoiceChanger, KeepsADisguiseWhenAnotherCannotBeLoaded)
{
    Runner runner("qvxaudioeffect2 config-file=Giant.voice", 1);
    const Sound voice = measure::tone(440, -12, 0.5);
    runner.push(voice);
    gst_util_set_object_arg(G_OBJECT(runner.element()), "config-file", "Missing.voice");
    runner.push(voice);
    runner.push(voice);
    const auto end = std::span(runner.out).last(voice.size() / 2);
    EXPECT_GT(measure::levelAt(end, 440 / std::sqrt(2)), measure::levelAt(end, 440) + 20);
}

int main(int argc, char** argv)
{
    testing::InitGoogleTest(&argc, argv);
    gst_init(&argc, &argv);
    return RUN_ALL_TESTS();
}
