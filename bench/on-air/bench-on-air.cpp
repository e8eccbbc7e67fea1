// Measures the SDK under a host that is shaped like the application, at 60 frames a second.
//
//   build/env --fresh tests/with-sound tests/with-display tests/with-camera
//       build/tests/bench-on-air switch|idle|load|overload|all [SECONDS [WIDTH]]
//
//   switch     scene switches under a recording, 50 in 30 s
//   idle       processor time of ten scenes against one, with only the program preview running
//   load       landscape and portrait recordings and a stream, with ten scenes and their twins
//   overload   the same beside twelve busy processes
//
// Each figure is printed with its target.
#include "sdk/qvxsdk/tests/graph/studio.h"
#include "tests/harness/rtmp.h"
#include "tests/harness/sound.h"
#include <algorithm>
#include <csignal>
#include <cstdio>
#include <ctime>
#include <thread>

using namespace QVXSDK;
using namespace std::chrono_literals;
using tests::Footage;
using tests::Studio;
using Clock = std::chrono::steady_clock;
using Seconds = std::chrono::duration<double>;

namespace {

constexpr unsigned fps = 60;
constexpr double sceneTone = 1000, desktopTone = 3000;
constexpr auto settlingTime = 1500ms;

void printAudio(const Footage& footage, const char* target)
{
    std::printf("    longest silence: scene %.0f ms, desktop %.0f ms (%s)\n",
                1000 * footage.longestSilence(sceneTone), 1000 * footage.longestSilence(desktopTone), target);
}

void measureSwitches(Studio::Options options, Seconds length)
{
    constexpr Seconds spacing = 0.6s;
    options.microphone = true;
    Studio studio(options);
    studio.startOutputs();
    std::this_thread::sleep_for(settlingTime);

    const auto file = studio.startRecording();
    const auto start = Clock::now();
    std::vector<double> requested; // in frames
    Seconds longestCall{};
    for (int i = 0; spacing * (i + 0.5) < length; ++i) {
        // The offset varies the position of the switch within a frame.
        std::this_thread::sleep_until(start + spacing * (i + 0.5) + 1.7ms * (i % 10));
        const auto before = Clock::now();
        studio.switchTo((i + 1) % options.scenes);
        requested.push_back(Seconds(before - start).count() * fps);
        longestCall = std::max<Seconds>(longestCall, Clock::now() - before);
    }
    std::this_thread::sleep_until(start + length);
    const std::uint64_t drops = studio.stopEncoding();

    const Footage footage(file, fps);
    const auto changes = footage.sceneChanges();
    double earliest = 0, latest = 0;
    for (std::size_t i = 0; i < std::min(changes.size(), requested.size()); ++i) {
        earliest = std::min(earliest, double(changes[i]) - requested[i]);
        latest = std::max(latest, double(changes[i]) - requested[i]);
    }
    std::printf(
        "switch: %zu of %zu in the file, %.1f to %+.1f frames from the request (2), longest call %.0f ms\n"
        "    %zu frames (%.0f +- 2), %d missing (0), %d incomplete (0), %d repeated, drop counter %lu\n",
        changes.size(), requested.size(), earliest, latest, 1000 * longestCall.count(), footage.frames.size(),
        length.count() * fps, footage.missingFrames, footage.incompleteFrames(), footage.repeatedFrames(),
        drops);
    printAudio(footage, "0");
}

double coresOf(const Studio::Options& options, Seconds length)
{
    Studio studio(options);
    // Every scene has been on air once, and the last one shows the camera by reference.
    for (int scene = 0; scene < options.scenes; ++scene) {
        studio.switchTo(scene);
        std::this_thread::sleep_for(50ms);
    }
    std::this_thread::sleep_for(settlingTime);
    const std::clock_t before = std::clock();
    std::this_thread::sleep_for(length);
    return double(std::clock() - before) / CLOCKS_PER_SEC / length.count();
}

void measureIdleScenes(Studio::Options options, Seconds length)
{
    for (const bool twins : {false, true}) {
        options.twins = twins;
        options.thumbnails = false;
        options.scenes = 1;
        const double one = coresOf(options, length);
        options.scenes = 10;
        const double ten = coresOf(options, length);
        options.thumbnails = true;
        const double thumbnails = coresOf(options, length);
        std::printf("idle%s: one scene %.3f cores, ten %.2f x (1.15), with thumbnails %.2f x (1.5)\n",
                    twins ? " with twins" : "", one, ten / one, thumbnails / one);
    }
}

void measureLoad(Studio::Options options, Seconds length, int busyProcesses)
{
    options.scenes = 10;
    options.twins = options.thumbnails = options.microphone = true;
    const vc::harness::RtmpServer server;
    // Started first: forking a large process would stall all its threads.
    std::vector<vc::harness::Process> busy;
    for (int i = 0; i < busyProcesses; ++i)
        busy.emplace_back(std::vector<std::string>{"sh", "-c", "kill -STOP $$; while :; do :; done"});
    Studio studio(options);
    studio.switchTo(1);
    studio.startOutputs();
    std::this_thread::sleep_for(settlingTime);

    const auto landscape = studio.startRecording(Studio::Landscape);
    const auto portrait = studio.startRecording(Studio::Portrait);
    studio.startStream(server.url(), "show");
    std::this_thread::sleep_for(settlingTime);
    const std::clock_t before = std::clock();
    for (const auto& process : busy) process.signal(SIGCONT);
    std::this_thread::sleep_for(length);
    const double cores = double(std::clock() - before) / CLOCKS_PER_SEC / length.count();
    for (const auto& process : busy) process.signal(SIGKILL);
    const std::uint64_t drops = studio.stopEncoding();

    std::printf("load beside %d busy processes: %.1f cores, drop counters %lu\n", busyProcesses, cores,
                drops);
    for (const auto& [name, file] :
         {std::pair{"landscape", landscape}, {"portrait", portrait}, {"stream", server.recording("show")}}) {
        const Footage footage(file, fps);
        std::printf("  %s: %zu frames, %d missing, longest gap %.0f ms, %.2f %% repeated%s, at least %d new "
                    "a second%s\n",
                    name, footage.frames.size(), footage.missingFrames, 1000 * footage.longestFrameGap,
                    100.0 * footage.repeatedFrames() / double(footage.frames.size()),
                    busyProcesses ? "" : " (1)", footage.fewestNewFrames(fps), busyProcesses ? " (20)" : "");
        std::printf("    new frames in each second:");
        for (std::size_t first = 1; first + fps <= footage.frames.size(); first += fps)
            std::printf(" %d", footage.newFrames(first, fps));
        std::printf("\n");
        printAudio(footage, busyProcesses ? "100" : "0");
    }
}

} // namespace

int main(int argc, char** argv)
try {
    const std::string part = argc > 1 ? argv[1] : "all";
    const Seconds length(argc > 2 ? std::stod(argv[2]) : 30);
    const int width = argc > 3 ? std::stoi(argv[3]) : 1920;
    const Studio::Options options{.size = {width, width * 9 / 16}, .fps = fps};
    const auto runs = [&](const char* name) { return part == name || part == "all"; };

    if (QvxCore::init(Log::LOG_LEVEL_WARNING, Log::LOG_TYPE_REALTIME, nullptr) != SUCCESS) return 1;
    const vc::harness::Sound sound(vc::harness::Sound::around);
    if (runs("idle")) measureIdleScenes(options, length); // before the tones, which cost processor time too
    const auto microphone = sound.play("microphone-feed", sceneTone);
    const auto desktop = sound.play("speaker", desktopTone);
    if (runs("switch")) measureSwitches(options, length);
    if (runs("load")) measureLoad(options, length, 0);
    if (runs("overload")) measureLoad(options, length, 12);
    QvxCore::uninit();
    return 0;
} catch (const std::exception& error) {
    std::fprintf(stderr, "failed: %s\n", error.what());
    return 1;
}
