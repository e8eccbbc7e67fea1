// Full-size recordings in real time, made by a program that uses only the SDK's public headers.
#include "platform/paths/paths.h"
#include "tests/harness/media.h"
#include "tests/harness/process.h"
#include <cmath>
#include <csignal>
#include <fstream>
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

// What players that ignore fragments count, and ffprobe without decoding.
int indexedFrames(const std::filesystem::path& file)
{
    const std::string count =
        vc::harness::outputOf({"ffprobe", "-v", "error", "-select_streams", "v", "-show_entries",
                               "stream=nb_frames", "-of", "csv=p=0", file});
    return count.starts_with("N/A") ? 0 : std::stoi(count);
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

// Killed at different moments, with still video and silence, where all frames can have the same size.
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

// After a crash the index lists no frames, and some players show none.
TEST(Recording, IsCompletedAfterItWasCutOff)
{
    namespace fs = std::filesystem;
    const Folder folder;
    const fs::path file = folder / "killed.mov", running = folder / "running.mp4";
    const fs::path journal = vc::paths::state() / "recordings";
    Process killed({smoke, "--seconds", "60", "--size", "640x360", "--format", "mov", "--output", file});
    Process other({smoke, "--seconds", "9", "--size", "640x360", "--output", running});
    ASSERT_TRUE(vc::harness::eventually([&] { return fs::exists(file) && fs::exists(running); }, 60));
    std::this_thread::sleep_for(5s);
    killed.signal(SIGKILL);
    killed.wait();

    // The same file with less of its last fragment, as a full disk or a power cut leaves it.
    std::vector<fs::path> files{file};
    for (const int missing : {1, 100, 1000, 2000}) {
        files.push_back(folder / (std::to_string(missing) + ".mov"));
        fs::copy_file(file, files.back());
        fs::resize_file(files.back(), fs::file_size(file) - unsigned(missing));
        std::ofstream(journal / std::to_string(missing)) << files.back().string();
    }
    const Media before(file);
    const std::string content = vc::harness::contents(file);
    const auto time = fs::last_write_time(file);
    ASSERT_LT(indexedFrames(file), before.video().frames);

    // No room for an index, not even in the smallest of the files.
    const std::string limit = "ulimit -f " + std::to_string(fs::file_size(files.back()) / 512 + 1);
    vc::harness::outputOf({"sh", "-c", limit + "; exec " + smoke + " --complete"});
    EXPECT_EQ(vc::harness::contents(file), content) << "without space the file stays as it was";

    // As when it is killed within the first second, before any frame is listed.
    const fs::path tooShort = folder / "short.mov";
    std::ofstream(tooShort) << content.substr(0, content.find("moof") - 4);
    std::ofstream(journal / "short") << tooShort.string();

    const std::string completed = vc::harness::outputOf({smoke, "--complete"});
    EXPECT_EQ(completed.find(running), completed.npos) << "somebody is still writing it";
    EXPECT_EQ(completed.find(tooShort), completed.npos) << "nothing can play it";
    for (const fs::path& one : files) {
        SCOPED_TRACE(one);
        EXPECT_NE(completed.find(one), completed.npos);
        const Media after(one);
        EXPECT_EQ(indexedFrames(one), after.video().frames);
        EXPECT_EQ(decodedFrames(one), after.video().frames);
        EXPECT_GE(after.video().duration, before.video().duration - 1.2);
    }
    const Media after(file);
    EXPECT_EQ(after.video().times, before.video().times);
    EXPECT_EQ(after.audio().frames, before.audio().frames);
    EXPECT_EQ(fs::last_write_time(file), time);

    other.wait();
    EXPECT_EQ(indexedFrames(running), decodedFrames(running));
    EXPECT_EQ(vc::harness::outputOf({smoke, "--complete"}), "") << "nothing is left to do";
}
