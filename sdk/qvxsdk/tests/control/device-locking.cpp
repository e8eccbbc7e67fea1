// Several threads and processes on one device. The other process is this program, running a disabled test.
#include "fixture.h"
#include "tests/harness/process.h"
#include "tests/harness/virtualclock.h"
#include <csignal>
#include <filesystem>
#include <thread>

using vc::harness::Process;

namespace {

constexpr int operationsPerThread = 2500;

std::string hex(int byte)
{
    return {"0123456789abcdef"[byte >> 4], "0123456789abcdef"[byte & 15]};
}

Process startOther(const std::string& test, const std::string& paths)
{
    return Process({std::filesystem::read_symlink("/proc/self/exe"), "--gtest_also_run_disabled_tests",
                    "--gtest_brief=1", "--gtest_filter=*." + test},
                   {.environment = {{"DEVICE", paths}}, .cameras = true});
}

// Each of the four users has a question whose answer differs from the others'. Returns the wrong answers.
int use(Controller& controller, int user)
{
    int wrong = 0;
    for (int i = 0; i < operationsPerThread; ++i) {
        QvxTK690SourceMode source{};
        QvxEDIDSplitterMode splitter{};
        QvxHDMIVersion version{};
        bool hdcp = false;
        if (user == 0) wrong += controller.getTK690SourceMode(source) || source != 2;
        if (user == 1) wrong += controller.getEDIDSplitterMode(splitter) || splitter != -1;
        if (user == 2) wrong += controller.getHDMIVersion(version) || version != 1;
        if (user == 3) wrong += controller.getHDCPMode(hdcp) || !hdcp;
    }
    return wrong;
}

// Two threads on one controller.
void useTwice(const char* path, int firstUser)
{
    const vc::harness::VirtualClock clock(false);
    Controller controller(path);
    ASSERT_EQ(controller.open(), SUCCESS);
    std::jthread second([&] { EXPECT_EQ(use(controller, firstUser + 1), 0); });
    EXPECT_EQ(use(controller, firstUser), 0);
}

} // namespace

TEST(OtherProcess, DISABLED_Uses)
{
    useTwice(std::getenv("DEVICE"), 2);
}

TEST(OtherProcess, DISABLED_Holds)
{
    struct : vc::link::Clock {
        std::chrono::milliseconds now() override { return {}; }
        void wait(std::chrono::milliseconds) override { pause(); }
    } forever;
    vc::link::setClock(&forever);
    Controller controller(std::getenv("DEVICE"));
    bool on = false;
    EXPECT_FALSE(controller.open() || controller.getHDCPMode(on));
}

TEST(Locking, NoAnswerGoesToTheWrongCaller)
{
    // The two inputs of a TK690 are USB devices of their own that share one HID interface.
    Plugged inputA("24", "3.1"), inputB(",product=6d11", "3.2");
    for (const auto& [command, answer] : {std::pair(3, 2), {17, 3}, {16, 0}, {9, 1}})
        inputA.run("value setting" + std::to_string(command) + " " + hex(answer));
    Process other = startOther("DISABLED_Uses", inputB.path());
    ASSERT_TRUE(vc::harness::eventually([&] { return !inputA.transcript().empty(); }, 60));
    useTwice(inputA.path(), 0);
    EXPECT_EQ(other.wait(), 0);
}

TEST(Locking, AKilledHolderFreesTheDevice)
{
    Plugged device("24");
    Controller controller(device.path());
    ASSERT_EQ(controller.open(), SUCCESS);
    Process holder = startOther("DISABLED_Holds", device.path());
    ASSERT_TRUE(vc::harness::eventually([&] { return !device.transcript().empty(); }, 60));

    std::jthread waiter([&] { EXPECT_EQ(controller.setHDCPMode(true), SUCCESS); });
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    EXPECT_EQ(device.transcript(), "");
    holder.signal(SIGKILL);
    waiter.join();
    EXPECT_EQ(device.transcript(), "HID FEATURE: 00 89 01 01");
}

TEST(Locking, VolumesSurviveOtherCallsAndClosing)
{
    Plugged device("10");
    Controller controller(device.path());
    for (int round = 1; round <= 20; ++round) {
        ASSERT_EQ(controller.open(), SUCCESS);
        std::jthread poll([&] {
            QvxDeviceStateInfo state;
            while (controller.getDeviceState(state) == SUCCESS) std::this_thread::yield();
        });
        for (int volume = 0; volume <= round; ++volume)
            EXPECT_EQ(controller.setLineInVolume(volume), SUCCESS);
        controller.close();
        EXPECT_EQ(device.run("control 13").substr(4, 2), hex(round));
    }
}
