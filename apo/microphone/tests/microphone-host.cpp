// The microphone in a real sound server: what a recording program hears, and what is left afterwards.
#include "apo/microphone/endpoint.h"
#include "apo/microphone/lease.h"
#include "platform/process/process.h"
#include "tests/harness/sound.h"
#include <csignal>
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
