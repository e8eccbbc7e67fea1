// Noise suppression as the SDK drives it: "method" 5 and the path of the plug-in.
#include "dsp/common/tests/speech.h"
#include "gst-plugins/src/audiocommon/tests/run.h"

struct Passage {
    size_t from, to;
    std::span<const float> of(const Sound& sound) const { return std::span(sound).subspan(from, to - from); }
};

/// Speech with pauses in a noisy room.
struct Room {
    Room()
    {
        for (const char* text : {"Good evening, and welcome to the stream.",
                                 "Tonight we build a small radio and talk about old computers.",
                                 "If you can hear the fan behind me, please tell me in the chat."}) {
            clean.resize(clean.size() + measure::rate * 3 / 2);
            pauses.push_back({clean.size() - measure::rate / 2, clean.size()});
            const Sound said = measure::speech(text);
            speech.push_back({clean.size(), clean.size() + said.size()});
            clean.insert(clean.end(), said.begin(), said.end());
        }
        noisy = measure::pinkNoise(-30, double(clean.size()) / measure::rate);
        for (size_t i = 0; i < clean.size(); ++i) noisy[i] += clean[i];
    }
    Sound clean, noisy;
    std::vector<Passage> speech, pauses;
};

static Sound stereoOf(const Sound& mono)
{
    Sound both;
    for (const float sample : mono) both.insert(both.end(), {sample, sample});
    return both;
}

static Sound leftOf(const Sound& stereo)
{
    Sound left;
    for (size_t i = 0; i < stereo.size(); i += 2) left.push_back(stereo[i]);
    return left;
}

TEST(NoiseSuppression, SpeechStaysAndNoiseGoes)
{
    const Room room;
    for (const int channels : {1, 2}) {
        const std::string element =
            "qvxaudions channels=" + std::to_string(channels) + " method=5 dfn-plugin-path=" VC_PLUGIN;
        Sound heard =
            run(element, channels == 2 ? stereoOf(room.noisy) : room.noisy, channels, [] { return 480; });
        if (channels == 2) heard = leftOf(heard);
        const size_t start = room.speech[0].from;
        const size_t delay = measure::delayOf(std::span(heard).subspan(start),
                                              std::span(room.clean).subspan(start, 24000), 1000);
        EXPECT_LE(delay, 480u);
        for (size_t i = 0; i < room.speech.size(); ++i) {
            const auto clean = room.speech[i].of(room.clean);
            const double before = measure::signalToNoise(room.speech[i].of(room.noisy), clean);
            const double after =
                measure::signalToNoise(std::span(heard).subspan(room.speech[i].from + delay), clean);
            EXPECT_GT(after, before + 4);
            EXPECT_LT(measure::level(room.pauses[i].of(heard)),
                      measure::level(room.pauses[i].of(room.noisy)) - 30);
        }
    }
}

/// The output for 100 ms of a pure tone.
static double levelWith(Runner& runner)
{
    const size_t before = runner.out.size();
    for (int i = 0; i < 10; ++i) runner.push(measure::pinkNoise(-20, 0.1));
    return measure::level(std::span(runner.out).subspan(before + 24000));
}

TEST(NoiseSuppression, TakesItsSettingsInAnyOrder)
{
    const auto set = [](Runner& runner, const char* property, const char* value) {
        gst_util_set_object_arg(G_OBJECT(runner.element()), property, value);
    };
    Runner runner("qvxaudions dfn-plugin-path=" VC_PLUGIN, 1);
    EXPECT_LT(levelWith(runner), -40) << "the path came before the engine";
    set(runner, "dfn-plugin-path", "/nowhere.so");
    EXPECT_NEAR(levelWith(runner), -20, 0.5) << "without a plug-in the sound passes";
    set(runner, "dfn-plugin-path", VC_PLUGIN);
    EXPECT_LT(levelWith(runner), -40) << "another path on a running element";
    set(runner, "method", "3");
    EXPECT_NEAR(levelWith(runner), -20, 0.5) << "there is no NVIDIA card";
    set(runner, "method", "2");
    EXPECT_LT(levelWith(runner), -40);
}

TEST(NoiseSuppression, SaysThatNvidiaIsNotSupported)
{
    Runner runner("qvxaudions", 1);
    for (const bool check : {false, true}) {
        gboolean supported = TRUE;
        g_object_set(runner.element(), "check-rtx", gboolean(check), nullptr);
        g_object_get(runner.element(), "support-rtx", &supported, nullptr);
        EXPECT_FALSE(supported);
    }
}

int main(int argc, char** argv)
{
    testing::InitGoogleTest(&argc, argv);
    gst_init(&argc, &argv);
    return RUN_ALL_TESTS();
}
