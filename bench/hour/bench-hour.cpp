// A long show with the real application at 1080p30: a camera with noise reduction, a screen, a text, a
// microphone with noise suppression, a recording, a stream and a client of the virtual camera, while a remote
// control switches the scene every five seconds.
//
//   build/alone 7200 --fresh with-sound with-display with-camera test_bench-hour [MINUTES]
//
// What the memory grows by counts after three minutes, when each scene has been on air and all queues have
// been full; that takes a show of ten minutes.
//
// The camera flashes and a second microphone beeps once a second, which shows lost time in the files and the
// offset between video and audio. Prints each figure and its limit.
#include "Doldraven/Manager/Editors/SceneEditor.h"
#include "Doldraven/Manager/Graph/CaptureTargets.h"
#include "Doldraven/Manager/Remote/WebsocketManager.h"
#include "Doldraven/UiController/AudioEffects/AudioPluginCoordinator.h"
#include "Doldraven/UiController/VideoEffects/VideoPluginCoordinator.h"
#include "Doldraven/mainwindow/OnAir/tests/PluggedDevice.h"
#include "tests/harness/rtmp.h"
#include "tests/harness/sound.h"
#include <QDir>
#include <QElapsedTimer>
#include <QTcpServer>
#include <malloc.h>

using namespace journey;
using namespace uitest;
using vc::harness::Media;
using vc::harness::Process;

namespace {

constexpr int mode1080p30 = 11;
constexpr double rate = 30;
constexpr double secondsPerScene = 5;
constexpr double settlingMinutes = 3;

GlobalSettingController& settings()
{
    return *GlobalSettingController::getInstance();
}

void configure(const std::string& server)
{
    settings().setRecordResolutionFpsIndex(mode1080p30);
    settings().setShowInstructionsDialog(false);
    settings().setStreamProfileInfo2("show", CDN_RTMP, "show", QString::fromStdString(server), "show", 2500,
                                     "1920x1080", int(rate), "H.264");
    QTcpServer probe;
    if (probe.listen()) settings().setWebSocketPort(probe.serverPort());
    WebsocketManager::ensurePassword();
}

// The camera fills both scenes, so that its flashes are always on air.
void createScenes(const RunningApp& app, const QString& camera)
{
    const QSize canvas = app.scene().canvasSize();
    const auto fill = [&] {
        require([&] { return app.scene().addDeviceToGraph(camera); }, "the camera");
        require([&] { return SceneEditor::current().place(camera, QRect({}, canvas)); }, "its place");
    };
    fill();
    ASSERT_TRUE(app.scene().addTextToGraph("TextCapture_0", "Title"));
    click(app.window(), "btnAddScene");
    require([&] { return app.scene().videoSources().isEmpty(); }, "the second scene");
    fill();
    const auto screen = CaptureTargets::list().screens.first();
    ASSERT_TRUE(app.scene().addMonitorToGraph("MonitorCapture_0", "Screen", screen, true, true));
    require(
        [&] {
            return SceneEditor::current().place("MonitorCapture_0", {40, 40, 480, 270});
        },
        "the screen");
}

struct Usage {
    double resident = 0, heap = 0; // MB; the heap without the free blocks that it keeps
    qsizetype files = 0;
};

Usage currentUsage()
{
    const QByteArrayList pages =
        QByteArray::fromStdString(vc::harness::contents("/proc/self/statm")).split(' ');
    const auto heap = mallinfo2();
    return {pages.value(1).toDouble() * double(sysconf(_SC_PAGESIZE)) / 1e6,
            double(heap.uordblks + heap.hblkhd) / 1e6,
            QDir("/proc/self/fd").entryList(QDir::Files | QDir::System | QDir::NoDotAndDotDot).size()};
}

// Prints what was lost, and how far the beeps are from their flashes.
void report(const char* name, const std::filesystem::path& file)
{
    const Media media(file);
    const Media::Stream& video = media.video();
    const std::vector<std::uint32_t> colours = media.colours(video.width / 2, video.height / 2);
    const std::vector<double> flashes = onsets(
        std::min(colours.size(), video.times.size()), 1,
        [&](std::size_t i) { return vc::harness::near(colours[i], 0xFFFFFF, 30); },
        [&](std::size_t i) { return video.times[i]; });
    const std::vector<float> samples = media.samples();
    const double sampleRate = media.audio().rate, start = std::max(0.0, media.audio().times.front());
    const std::vector<double> beeps = onsets(
        samples.size(), std::size_t(sampleRate / 100), [&](std::size_t i) { return samples[i] > 0.1f; },
        [&](std::size_t i) { return start + double(i) / sampleRate; });

    double longestStep = 0, shortestStep = 1e9;
    for (std::size_t i = 2; i < flashes.size(); ++i) {
        longestStep = std::max(longestStep, flashes[i] - flashes[i - 1]);
        shortestStep = std::min(shortestStep, flashes[i] - flashes[i - 1]);
    }
    std::printf("%s: %.1f s, %u frames, %+.0f against its length (0), longest gap %.2f frames (1)\n", name,
                video.duration, video.frames, video.frames - video.duration * rate,
                media.longestGap(video) * rate);
    std::printf("    %zu flashes, %.3f to %.3f s apart (1 +- 0.034), longest hole in the audio %.0f ms (0)\n",
                flashes.size(), shortestStep, longestStep, 1000 * media.longestAudioHole());
    ASSERT_GE(flashes.size(), 3u);
    ASSERT_FALSE(beeps.empty());
    for (const double flash : {flashes[1], flashes[flashes.size() - 2]}) {
        const double beep = std::ranges::min(beeps, {}, [&](double time) { return std::abs(time - flash); });
        std::printf("    flash at %.1f s, its beep %+.2f frames later (1)\n", flash, (beep - flash) * rate);
    }
}

} // namespace

TEST(Hour, OnAir)
{
    const double minutes = std::max(0.2, QCoreApplication::arguments().value(1, "0.5").toDouble());
    vc::harness::Sound sound(vc::harness::Sound::around);
    const vc::harness::Sound::Beeps beeps(sound, "Beeper");
    vc::harness::outputOf({"pactl", "set-default-source", "Beeper"});
    const vc::harness::RtmpServer service;
    const RunningApp app([&] { configure(service.url()); });
    vc::harness::outputOf({"pactl", "set-default-source", "microphone"});
    PluggedDevice camera("vendor=1234,product=0001,flash=1,formats=YUY2:1920x1080@30");
    vc::harness::Cameras().plug("port=5,serial=S5,product=c195,name=Presenter");
    createScenes(app, camera.id);
    app.scene().addAudioDeviceToGraph(idOf("Presenter"));
    AudioPluginCoordinator::singleton()->onUpdateAutoEnableAiNs(true);
    VideoPluginCoordinator::singleton()->forceDefaultDeNoise(app.sceneIds().first(), camera.id);

    const vc::harness::Folder folder;
    const Process client{{"with-virtual-camera", "ffmpeg", "-nostdin", "-v", "error", "-f", "v4l2",
                          "-video_size", "1280x720", "-i", "/dev/video42", "-vf",
                          "scale=1:1:flags=area,format=gray", "-flush_packets", "1", "-f", "rawvideo",
                          folder / "frames"}};
    require([&] { return !vc::harness::contents(folder / "frames").empty(); }, "the virtual camera");

    startRecording(app);
    std::optional<bool> isLive;
    app.window().startStreamFromWebSocket([&](bool success) { isLive = success; });
    require([&] { return isLive.has_value(); }, "the stream");
    ASSERT_TRUE(*isLive);
    require([] { return WebsocketManager::singleton()->isServerListening(); }, "the remote control");
    Process remote({"node", qEnvironmentVariable("SCENE_SWITCHER").toStdString(),
                    QString("ws://127.0.0.1:%1").arg(settings().getWebSocketPort()).toStdString(),
                    settings().getWebSocketPassword().toStdString(), std::to_string(secondsPerScene)});

    const unsigned dropped = camera.state().dropped;
    Usage early, now;
    for (int part = 1; part <= 12; ++part) {
        const bool isSettling = minutes * (part - 1) / 12 < settlingMinutes;
        letRun(std::chrono::milliseconds(qint64(minutes * 5000)));
        now = currentUsage();
        if (isSettling) early = now;
        std::printf("%5.1f min: %.0f MB resident, %.0f MB of heap, %lld open files\n", minutes * part / 12,
                    now.resident, now.heap, static_cast<long long>(now.files));
        std::fflush(stdout);
    }
    EXPECT_TRUE(remote.running());
    std::printf("after %.0f minutes: resident %+.0f MB (20), heap %+.0f MB (0), open files %+lld (0)\n"
                "%u camera frames dropped (0)\n",
                settlingMinutes, now.resident - early.resident, now.heap - early.heap,
                static_cast<long long>(now.files - early.files), camera.state().dropped - dropped);
    const std::size_t received = vc::harness::contents(folder / "frames").size();
    std::printf("the virtual camera's client received %zu frames\n", received);
    remote.stop();
    std::optional<bool> isOver;
    app.window().stopStreamFromWebSocket([&](bool success) { isOver = success; });
    require([&] { return isOver.has_value(); }, "the end of the stream");
    stopRecording(app);
    report("recording", app.recordings().last().toStdString());
    report("stream", service.recording("show"));
}
