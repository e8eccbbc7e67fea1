// Full-size recordings in real time, made by a program that uses only the SDK's public headers.
#include "tests/harness/media.h"
#include "tests/harness/process.h"
#include <cmath>
#include <csignal>
#include <gtest/gtest.h>
#include <thread>

using namespace std::chrono_literals;
using vc::harness::Folder;
using vc::harness::Media;
using vc::harness::Process;

namespace {

const std::string smoke = std::string(std::getenv("VC_DIST")) + "/qvx-smoke";

// Decodes from the start, as a player does.
int decodedFrames(const std::filesystem::path& file)
{
    return std::stoi(
        vc::harness::outputOf({"ffprobe", "-v", "error", "-select_streams", "v", "-count_frames",
                               "-show_entries", "stream=nb_read_frames", "-of", "csv=p=0", file}));
}

} // namespace

// The long form: VC_RECORDING_SECONDS=60.
TEST(Recording, LosesNoFrame)
{
    const char* const length = std::getenv("VC_RECORDING_SECONDS");
    const Folder folder;
    const auto file = folder / "a.mp4";
    const std::string report =
        vc::harness::outputOf({smoke, "--seconds", length ? length : "5", "--output", file});
    EXPECT_NE(report.find(" 0 dropped"), std::string::npos) << report;
    const Media media(file);
    const double seconds = std::stod(report.substr(report.find(" in ") + 4));
    EXPECT_NEAR(decodedFrames(file), seconds * 60, 2);
    EXPECT_EQ(media.audio().codec, "aac");
    EXPECT_NEAR(media.audio().duration, seconds, 0.1);
}

// Killed at different moments, with still video and silence, for which the muxer abbreviates its tables.
TEST(Recording, SurvivesSigkill)
{
    const Folder folder;
    std::vector<Process> programs;
    const auto file = [&](std::size_t number) { return folder / (std::to_string(number) + ".mp4"); };
    for (const char* size : {"1920x1080", "640x360", "320x180", "320x180"})
        programs.emplace_back(std::vector<std::string>{smoke, "--seconds", "60", "--size", size, "--output",
                                                       file(programs.size())});
    ASSERT_TRUE(vc::harness::eventually(
        [&] {
            return std::distance(std::filesystem::directory_iterator(folder.path()), {}) ==
                   std::ssize(programs);
        },
        60));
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
        // An overloaded encoder skips frames, but a lost fragment leaves a gap of a second, and a wrong
        // default duration leaves the frame grid.
        EXPECT_LT(media.longestGap(media.video()), 0.75);
        const std::vector<double>& times = media.video().times;
        for (std::size_t frame = 1; frame < times.size(); ++frame) {
            const double slots = (times[frame] - times[frame - 1]) * 60;
            ASSERT_NEAR(slots, std::max(std::round(slots), 1.), 0.1) << frame;
        }
        EXPECT_LT(media.longestGap(media.audio()), 1.5 * 1024 / 48000);
        EXPECT_EQ(decodedFrames(file(i)), media.video().frames);
    }
}
