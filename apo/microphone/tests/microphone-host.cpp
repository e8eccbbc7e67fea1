// The microphone in a real sound server: what a recording program hears, and what is left afterwards.
#include "apo/microphone/endpoint.h"
#include "apo/microphone/lease.h"
#include "apo/microphone/ring.h"
#include "platform/process/process.h"
#include "tests/harness/sound.h"
#include "tests/harness/tone.h"
#include <csignal>
#include <cstring>
#include <gmock/gmock.h>

using namespace vc::harness;
using namespace vc::microphone;

namespace {

const std::string device = "Test Device";

class MicrophoneHost : public testing::TestWithParam<Sound::Where> {
protected:
    void TearDown() override
    {
        lease.reset();
        EXPECT_TRUE(eventually([] { return !isHostRunning(); }));
        EXPECT_EQ(modules() + source(), "");
    }

    // The first column of what the server lists under the microphone's name.
    static std::string numbers(const std::string& kind)
    {
        return outputOf({"sh", "-c", "pactl list short " + kind + " | grep vireocast_ | cut -f1"},
                        {.environment = {{"LD_PRELOAD", ""}}});
    }
    static std::string source() { return numbers("sources"); }
    static std::string modules() { return numbers("modules"); }
    static void unload()
    {
        const std::string module = modules();
        outputOf({"pactl", "unload-module", module.substr(0, module.find('\n'))});
        ASSERT_NE(modules(), module);
    }

    // PipeWire 0.3 adds the channels up for a mono recording.
    static bool isMix(double level)
    {
        return std::abs(level + 12) < 0.3 || (GetParam() == Sound::pipeWire && std::abs(level + 9) < 0.3);
    }

    testing::AssertionResult isHeard() const
    {
        if (!eventually([] { return std::ranges::count(source(), '\n') == 1; }))
            return testing::AssertionFailure() << "the sources are " << source();
        double level = 0;
        if (eventually([&] { return isMix(level = sound.level(sourceName, 997, 0.2)); }, 30))
            return testing::AssertionSuccess();
        return testing::AssertionFailure() << "the tone has " << level << " dB";
    }

    // Other tests and the user may run hosts of their own.
    static void killHost()
    {
        const std::string ours = std::string("XDG_RUNTIME_DIR=") + getenv("XDG_RUNTIME_DIR") + '\0';
        for (const int id : vc::process::running("qrnvirtualmicapo"))
            if (contents("/proc/" + std::to_string(id) + "/environ").find(ours) != std::string::npos)
                kill(id, SIGKILL);
        ASSERT_TRUE(eventually([] { return !isHostRunning(); }));
    }

    Sound sound{GetParam()};
    const Process program{{"gst-launch-1.0", "-q", "audiotestsrc", "is-live=true", "freq=997",
                           "volume=0.2512", "!", "qvxvirtualaudiosink", "dev-name=" + device}};
    std::optional<Lease> lease{device};
};

INSTANTIATE_TEST_SUITE_P(On, MicrophoneHost, testing::Values(Sound::own, Sound::pipeWire),
                         [](const auto& info) {
                             return info.param == Sound::pipeWire ? "PipeWire" : "PulseAudio";
                         });

TEST_P(MicrophoneHost, IsAMicrophoneThatChangesNoDefault)
{
    ASSERT_TRUE(isHeard());
    EXPECT_THAT(outputOf({"pactl", "list", "sources"}),
                testing::HasSubstr("\"Vireocast Virtual Microphone\""));
    EXPECT_EQ(outputOf({"sh", "-c", "pactl get-default-sink; pactl get-default-source"}),
              "speaker\nmicrophone\n");
    EXPECT_LT(sound.level("speaker.monitor"), -100);
}

// A server moves the programs that play into an output that is removed to any other.
TEST_P(MicrophoneHost, CarriesTheMixAloneWhenTheLastOutputGoes)
{
    ASSERT_TRUE(isHeard());
    const Process music({"sound", "play", "speaker", "440", "-6", "60"});
    ASSERT_TRUE(eventually([&] { return sound.level("speaker.monitor", 440) > -20; }));
    sound.unplug("microphone");
    sound.unplug("speaker");
    EXPECT_TRUE(isHeard());
    EXPECT_LT(sound.level(sourceName, 440), -80);
    EXPECT_EQ(numbers("sinks"), "");
}

// Programs for JACK, and patchbays, do not record from it. PulseAudio has none of them.
class LinkedMicrophone : public MicrophoneHost {};
INSTANTIATE_TEST_SUITE_P(On, LinkedMicrophone, testing::Values(Sound::pipeWire));

TEST_P(LinkedMicrophone, IsFedWhileAProgramIsLinkedToIt)
{
    ASSERT_TRUE(isHeard());
    EXPECT_TRUE(eventually([] { return !hasConsumer(device); }));
    const std::string before = source();
    const auto link = [](const std::string& option) {
        for (const std::string channel : {"FL", "FR"})
            outputOf({"pw-link", option, std::string(sourceName) + ":capture_" + channel,
                      "speaker:playback_" + channel});
    };
    link("--linger");
    const auto isFed = [&] { return isMix(sound.level("speaker.monitor", 997, 0.2)); };
    EXPECT_TRUE(eventually(isFed));
    lease.reset();
    EXPECT_TRUE(eventually([&] { return sound.level("speaker.monitor") < -100; }));
    lease.emplace(device);
    EXPECT_TRUE(eventually(isFed));
    EXPECT_EQ(source(), before);
    link("--disconnect");
    EXPECT_TRUE(eventually([] { return !hasConsumer(device); }));
}

// A server moves the recorders of a source that is removed to a real microphone, and never back.
TEST_P(MicrophoneHost, KeepsItsRecordersOverARestart)
{
    ASSERT_TRUE(isHeard());
    const std::string before = source();
    const Folder folder;
    const std::string recording = folder / "recording";
    Process recorder({"parecord", "--raw", "--format=float32le", "--rate=48000", "--channels=1",
                      "--latency-msec=20", "-d", sourceName, recording},
                     {.environment = {{"LD_PRELOAD", ""}}});
    // The newest tenth of a second, once it has been recorded.
    auto level = [&, heard = std::size_t{0}]() mutable {
        constexpr std::size_t size = 4800 * sizeof(float);
        std::string bytes;
        eventually([&] { return (bytes = contents(recording)).size() >= heard + size; });
        heard = bytes.size();
        std::vector<float> samples(4800);
        std::memcpy(samples.data(), bytes.data() + bytes.size() / 4 * 4 - size, size);
        return toneLevel(samples, 0, 48000);
    };
    const auto voice = sound.play("microphone-feed", 440, -6);
    for (int restart = 0; restart < 2; ++restart) {
        EXPECT_TRUE(eventually([&] { return isMix(level()); })) << "the mix is missing";
        lease.reset();
        EXPECT_TRUE(eventually([&] { return level() < -100; })) << "the end is not silent";
        for (int i = 0; i < 10; ++i) EXPECT_LT(level(), -100);
        EXPECT_EQ(source(), before);
        lease.emplace(device);
    }
}

TEST_P(MicrophoneHost, ReplacesAKilledHostAndKeepsItsEndpoint)
{
    ASSERT_TRUE(isHeard());
    const std::string before = modules();
    killHost();
    EXPECT_TRUE(isHeard());
    EXPECT_EQ(modules(), before);
}

// Such as that of a start with another runtime folder, whose pipe nobody fills.
TEST_P(MicrophoneHost, ReplacesASourceThatItCannotFeed)
{
    ASSERT_TRUE(isHeard());
    const vc::Channel keepsTheHost = vc::Channel::join(leaseName(device));
    lease.reset();
    killHost();
    unload();
    outputOf({"pactl", "load-module", "module-remap-source", std::string("source_name=") + sourceName,
              "master=microphone"});
    const std::string foreign = source();
    lease.emplace(device);
    ASSERT_TRUE(eventually([&] { return source() != foreign; })); // a recording of it would hang
    EXPECT_TRUE(isHeard());
}

TEST_P(MicrophoneHost, ComesBackAfterTheFixerOrItsLoss)
{
    ASSERT_TRUE(isHeard());
    const std::string before = source();
    EXPECT_EQ(Process({"VirtualMicRegFixer"}).wait(), 0);
    EXPECT_NE(source(), before);
    ASSERT_TRUE(isHeard());

    unload();
    EXPECT_TRUE(isHeard());
}

TEST_P(MicrophoneHost, TheFixerRemovesWhatAKilledHostLeft)
{
    ASSERT_TRUE(isHeard());
    const vc::Channel keepsTheHost = vc::Channel::join(leaseName(device));
    lease.reset();
    killHost();
    EXPECT_NE(source(), "");
    EXPECT_EQ(Process({"VirtualMicRegFixer"}, {.environment = {{"PULSE_SERVER", "unix:/nowhere"}}}).wait(),
              1);
    EXPECT_EQ(Process({"VirtualMicRegFixer"}).wait(), 0);
}

} // namespace
