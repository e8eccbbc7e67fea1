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

// Whenever that comes, and also with a still picture and silence, which muxers describe in short.
TEST(Recording, SurvivesTheEndOfItsProgram)
{
    const Folder folder;
    std::vector<Process> programs;
    const auto file = [&](std::size_t number) { return folder / (std::to_string(number) + ".mp4"); };
    for (const char* size : {"1920x1080", "640x360", "320x180", "320x180"})
        programs.emplace_back(std::vector<std::string>{smoke, "--seconds", "60", "--size", size, "--output",
                                                       file(programs.size())});
    ASSERT_TRUE(vc::harness::eventually([&] { return std::filesystem::exists(file(3)); }));
    std::this_thread::sleep_for(6s);
    for (std::size_t i = 0; i < programs.size(); ++i) {
        programs[i].signal(SIGKILL);
        programs[i].wait();
        std::this_thread::sleep_for(400ms);
    }
    for (std::size_t i = 0; i < programs.size(); ++i) {
        SCOPED_TRACE(i);
        const Media media(file(i));
        EXPECT_GE(media.video().duration, 4);
        EXPECT_GE(media.audio().duration, 4);
        EXPECT_LT(media.longestGap(media.video()), 1.5 / 60);
        EXPECT_LT(media.longestGap(media.audio()), 1.5 * 1024 / 48000);
        EXPECT_EQ(shownFrames(file(i)), media.video().frames);
    }
}
