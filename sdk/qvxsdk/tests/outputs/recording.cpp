// Full-size recordings in real time, by a program that knows nothing of the SDK but its public headers.
#include "tests/harness/media.h"
#include "tests/harness/process.h"
#include <csignal>
#include <gtest/gtest.h>
#include <thread>

using namespace std::chrono_literals;
using vc::harness::Folder;
using vc::harness::Media;
using vc::harness::Process;

namespace {

const std::string smoke = std::string(std::getenv("VC_DIST")) + "/qvx-smoke";

// Shown from the beginning, as a player does.
int shownFrames(const std::filesystem::path& file)
{
    return std::stoi(
        vc::harness::outputOf({"ffprobe", "-v", "error", "-select_streams", "v", "-count_frames",
                               "-show_entries", "stream=nb_read_frames", "-of", "csv=p=0", file}));
}

} // namespace

TEST(Recording, LosesNoFrameInAMinute)
{
    const Folder folder;
    const auto file = folder / "a.mp4";
    const std::string said = vc::harness::outputOf({smoke, "--seconds", "60", "--output", file});
    EXPECT_NE(said.find(" 0 dropped"), std::string::npos) << said;
    const Media media(file);
    const double seconds = std::stod(said.substr(said.find(" in ") + 4));
    EXPECT_NEAR(seconds, 60, 0.1);
    EXPECT_NEAR(shownFrames(file), seconds * 60, 2);
    EXPECT_EQ(media.audio().codec, "aac");
    EXPECT_NEAR(media.audio().duration, 60, 0.1);
}

TEST(Recording, SurvivesTheEndOfItsProgram)
{
    const Folder folder;
    const auto file = folder / "a.mp4";
    Process program({smoke, "--seconds", "60", "--output", file});
    ASSERT_TRUE(vc::harness::eventually([&] { return std::filesystem::exists(file); }));
    std::this_thread::sleep_for(6s);
    program.signal(SIGKILL);
    program.wait();
    const Media media(file);
    EXPECT_GE(media.video().duration, 4);
    EXPECT_GE(media.audio().duration, 4);
    EXPECT_NEAR(shownFrames(file), media.video().frames, 2);
}
