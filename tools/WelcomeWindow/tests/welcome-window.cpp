#include "platform/paths/paths.h"
#include "tests/harness/display.h"
#include <csignal>
#include <gtest/gtest.h>

using namespace vc::harness;

// A shell takes the place of Vireocast.
TEST(WelcomeWindow, IsShownWhileTheProgramThatStartedItRuns)
{
    const Display display;
    const Folder folder;
    const std::string splash = vc::paths::program() / "WelcomeWindow";
    std::filesystem::copy_file("/bin/sh", folder / "Vireocast");
    std::filesystem::copy_file("/bin/sh", folder / "other");

    Process program({folder / "Vireocast", "-c", '"' + splash + "\" & echo $! >splash; wait; sleep 1000"},
                    {.folder = folder.path()});
    EXPECT_TRUE(display.waitForWindow("Vireocast", 60));
    const int id = std::stoi(contents(folder / "splash"));
    EXPECT_EQ(kill(id, 0), 0);
    program.signal(SIGKILL);
    program.wait();
    EXPECT_TRUE(eventually([&] { return kill(id, 0) != 0; }, 60));

    EXPECT_EQ(Process({folder / "other", "-c", '"' + splash + "\"; exit $?"}).wait(), 0);
}
