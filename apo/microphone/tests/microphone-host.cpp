// The microphone in a real sound server: what a recording program hears, and what is left afterwards.
#include "apo/microphone/endpoint.h"
#include "apo/microphone/lease.h"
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

class MicrophoneHost : public testing::Test {
protected:
    void TearDown() override
    {
        lease.reset();
        EXPECT_TRUE(eventually([] { return !isHostRunning(); }));
        EXPECT_EQ(modules(), "");
    }

    // The numbers of the server's modules that belong to the microphone.
    static std::string modules()
    {
        return outputOf({"sh", "-c", "pactl list short modules | grep vireocast_ | cut -f1"},
                        {.environment = {{"LD_PRELOAD", ""}}});
    }

    testing::AssertionResult isHeard() const
    {
        if (!eventually([] { return std::ranges::count(modules(), '\n') == 2; }))
            return testing::AssertionFailure() << "the modules are " << modules();
        double level = 0;
        if (eventually([&] { return std::abs((level = sound.level(sourceName, 997, 0.2)) + 12) < 0.3; }, 30))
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

    const Sound sound;
    const Process program{{"gst-launch-1.0", "-q", "audiotestsrc", "is-live=true", "freq=997",
                           "volume=0.2512", "!", "qvxvirtualaudiosink", "dev-name=" + device}};
    std::optional<Lease> lease{device};
};

TEST_F(MicrophoneHost, IsAMicrophoneThatChangesNoDefault)
{
    ASSERT_TRUE(isHeard());
    EXPECT_THAT(outputOf({"pactl", "list", "sources"}),
                testing::HasSubstr("\"Vireocast Virtual Microphone\""));
    EXPECT_EQ(outputOf({"sh", "-c", "pactl get-default-sink; pactl get-default-source"}),
              "speaker\nmicrophone\n");
    EXPECT_LT(sound.level("speaker.monitor"), -100);
    // Without a recording, the host plays nothing.
    EXPECT_TRUE(eventually([] { return outputOf({"pactl", "list", "short", "sink-inputs"}).empty(); }));
}

// A server moves the recorders of a source that is removed to a real microphone, and never back.
TEST_F(MicrophoneHost, KeepsItsRecordersOverARestart)
{
    ASSERT_TRUE(isHeard());
    const std::string before = modules();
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
        EXPECT_TRUE(eventually([&] { return std::abs(level() + 12) < 1; })) << "the mix is missing";
        lease.reset();
        EXPECT_TRUE(eventually([&] { return level() < -100; })) << "the end is not silent";
        for (int i = 0; i < 10; ++i) EXPECT_LT(level(), -100);
        EXPECT_EQ(modules(), before);
        lease.emplace(device);
    }
}

TEST_F(MicrophoneHost, ReplacesAKilledHostAndKeepsItsEndpoint)
{
    ASSERT_TRUE(isHeard());
    const std::string before = modules();
    killHost();
    EXPECT_TRUE(isHeard());
    EXPECT_EQ(modules(), before);
}

TEST_F(MicrophoneHost, ComesBackAfterTheFixerOrTheLossOfItsFeed)
{
    ASSERT_TRUE(isHeard());
    const std::string before = modules();
    EXPECT_EQ(Process({"VirtualMicRegFixer"}).wait(), 0);
    EXPECT_NE(modules(), before);
    ASSERT_TRUE(isHeard());

    const std::string fixed = modules();
    outputOf({"pactl", "unload-module", fixed.substr(0, fixed.find('\n'))});
    EXPECT_TRUE(isHeard());
}

TEST_F(MicrophoneHost, TheFixerRemovesWhatAKilledHostLeft)
{
    ASSERT_TRUE(isHeard());
    const vc::Channel keepsTheHost = vc::Channel::join(leaseName(device));
    lease.reset();
    killHost();
    EXPECT_NE(modules(), "");
    EXPECT_EQ(Process({"VirtualMicRegFixer"}, {.environment = {{"PULSE_SERVER", "unix:/nowhere"}}}).wait(),
              1);
    EXPECT_EQ(Process({"VirtualMicRegFixer"}).wait(), 0);
}

} // namespace
