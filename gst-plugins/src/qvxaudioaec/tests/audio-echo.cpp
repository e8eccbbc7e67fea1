// Echo cancellation in real time over a real sound server: a guest's voice leaks from speaker to microphone.
#include "dsp/common/tests/speech.h"
#include "gst-plugins/src/audiocommon/tests/example.h"
#include "gst-plugins/src/audiocommon/tests/run.h"
#include "tests/harness/process.h"
#include "tests/harness/sound.h"
#include <pulse/simple.h>

using vc::harness::Folder, vc::harness::outputOf, vc::harness::Process;

/// Reads what the speaker plays in real time. As from a microphone, two or three blocks arrive at once.
class Monitor {
public:
    static constexpr size_t frames = 1024;

    explicit Monitor(const char* speaker)
    {
        const pa_sample_spec format{PA_SAMPLE_FLOAT32LE, measure::rate, 1};
        const pa_buffer_attr buffer{~0u, ~0u, ~0u, ~0u, frames * sizeof(float)};
        stream_ = pa_simple_new(nullptr, "test", PA_STREAM_RECORD, speaker, "room", &format, nullptr, &buffer,
                                nullptr);
        if (!stream_) throw std::runtime_error("no sound server");
    }
    ~Monitor() { pa_simple_free(stream_); }
    Monitor(const Monitor&) = delete;
    Sound read()
    {
        Sound block(frames);
        EXPECT_EQ(pa_simple_read(stream_, block.data(), block.size() * sizeof(float), nullptr), 0);
        return block;
    }

private:
    pa_simple* stream_;
};

static std::span<const float> part(const Sound& sound, double from, double to)
{
    return std::span(sound).subspan(size_t(from * measure::rate), size_t((to - from) * measure::rate));
}

/// By how many dB the echo became fainter in the median second. If a busy server delivers the reference late,
/// the canceller has to adapt again, which takes a second or two.
static double removedEcho(const Sound& microphone, const Sound& out, int from, int to)
{
    std::vector<double> seconds;
    for (; from < to; ++from)
        seconds.push_back(measure::level(part(microphone, from, from + 1)) -
                          measure::level(part(out, from, from + 1)));
    std::ranges::sort(seconds);
    return seconds[seconds.size() / 2];
}

static Sound guestSpeaks()
{
    return measure::speech(
        "Thank you for having me. We have rebuilt the old radio of my grandfather, and it took "
        "us nearly two years. The hardest thing was to find the valves, because nobody makes them "
        "any more. In the end we found a box of them in a cellar in another town.");
}

/// Feeds the element the simulated microphone in real time: the host's voice plus the guest's, low-passed and
/// 50 ms late.
static Sound talk(Runner& runner, const Sound& guest, Sound host, const char* speaker = "@DEFAULT_MONITOR@")
{
    host.resize((host.size() / Monitor::frames + 1) * Monitor::frames);
    const Folder folder;
    std::ofstream(folder / "guest.raw", std::ios::binary)
        .write(reinterpret_cast<const char*>(guest.data()), long(guest.size() * sizeof(float)));
    Monitor monitor(speaker);
    const Process player({"pacat", "--playback", "--format=float32le", "--rate=48000", "--channels=1",
                          "--latency-msec=50", folder / "guest.raw"});
    Sound played(50 * 48), microphone;
    float dull = 0;
    while (microphone.size() < host.size()) {
        const Sound now = monitor.read();
        const size_t at = microphone.size();
        played.insert(played.end(), now.begin(), now.end());
        for (size_t i = at; i < at + now.size(); ++i) {
            dull += 0.5f * (played[i] - dull);
            microphone.push_back(0.4f * dull + host[i]);
        }
        runner.push(std::span(microphone).subspan(at));
    }
    return microphone;
}

TEST(EchoCancelling, RemovesTheGuestsEcho)
{
    constexpr int hostSpeaks = 7, end = 11;
    Sound host = measure::speech("And does it play again? I would love to hear it.", "en+f3");
    host.insert(host.begin(), size_t(hostSpeaks * measure::rate), 0);
    host.resize(size_t(end * measure::rate));
    Runner runner("qvxaudioaec channels=1", 1);
    const Sound microphone = talk(runner, guestSpeaks(), host);
    ASSERT_GE(runner.out.size(), host.size());
    EXPECT_GT(removedEcho(microphone, runner.out, 3, hostSpeaks), 15);
    const auto said = part(host, hostSpeaks, end - 1), heard = part(runner.out, hostSpeaks, end);
    const size_t late = measure::delayOf(heard, said, 1000);
    // 0.65 on Debian 12 and 0.55 on Debian 13, where it falls to 0.35 for some seconds when the canceller
    // adapts.
    EXPECT_GT(measure::dot(heard.subspan(late), said) / measure::dot(said, said), 0.25)
        << "the host is still there";
}

/// Each time with another default output.
TEST(EchoCancelling, FollowsTheDefaultOutput)
{
    vc::harness::Sound devices(vc::harness::Sound::around);
    const auto choose = [](const char* name) {
        outputOf({"pactl", "set-default-sink", name}, {.environment = {{"LD_PRELOAD", ""}}});
    };
    Runner runner("qvxaudioaec channels=1", 1);
    talk(runner, guestSpeaks(), Sound(measure::rate));
    devices.plugSpeaker("headphones", "Headphones");
    devices.plugLateSpeaker("late", "Heard 200 ms late");
    for (const auto& [name, heard] :
         {std::pair("headphones", "headphones.monitor"), {"late", "speaker.monitor"}}) {
        choose(name);
        const size_t before = runner.out.size();
        const Sound microphone = talk(runner, guestSpeaks(), Sound(7 * measure::rate), heard);
        const Sound after(runner.out.begin() + long(before), runner.out.end());
        EXPECT_GT(removedEcho(microphone, after, 4, 7), 15) << name;
    }
    choose("speaker");
    devices.unplug("late");
    devices.unplug("headphones");
}

TEST(EchoCancelling, ExampleInItsHeaderRuns)
{
#ifdef __SANITIZE_THREAD__
    GTEST_SKIP() << "gst-launch-1.0 cannot load plug-ins that are built for ThreadSanitizer";
#endif
    EXPECT_GT(soundOf(exampleOf("qvxaudioaec")).size(), 1000u);
}

int main(int argc, char** argv)
{
    testing::InitGoogleTest(&argc, argv);
    gst_init(&argc, &argv);
    return RUN_ALL_TESTS();
}
