// Tests what other programs receive from the running application: ffmpeg as a camera, parecord as a
// microphone.
#include "Doldraven/Manager/DeviceManager.h"
#include "Doldraven/Manager/Virtual/VirtualCameraEventHandler.h"
#include "Doldraven/mainwindow/OnAir/tests/Journey.h"
#include "apo/microphone/endpoint.h"
#include "tests/harness/pipewire.h"
#include "tests/harness/tone.h"
#include "ui/Texts.h"
#include <QDialog>
#include <QListWidget>

using namespace journey;
using vc::harness::contents;
using vc::harness::PipeWire;
using vc::harness::Process;

namespace {

constexpr QRgb red = 0xff0000, blue = 0x0000ff;

// Returns the ids of a red and a blue scene; the blue one is on air.
QStringList createScenes(const RunningApp& app)
{
    EXPECT_TRUE(
        app.scene().addImageToGraph("ImageCapture_0", "Red", app.picture(red, app.scene().canvasSize())));
    const QString second = "{blue}";
    EXPECT_TRUE(app.window().createSceneBySceneName(second));
    EXPECT_TRUE(app.window().setCurrentSceneBySceneId(second));
    EXPECT_TRUE(
        app.scene().addImageToGraph("ImageCapture_0", "Blue", app.picture(blue, app.scene().canvasSize())));
    return app.sceneIds();
}

class CameraClient {
public:
    // A letter for each stretch of frames: red, blue, or "?" for anything else.
    std::string seen() const
    {
        const std::string pixels = contents(m_folder / "frames");
        std::string letters;
        for (std::size_t i = 0; i + 2 < pixels.size(); i += 3) {
            const QRgb colour = uchar(pixels[i]) << 16 | uchar(pixels[i + 1]) << 8 | uchar(pixels[i + 2]);
            const char letter = vc::harness::near(colour, red, 40)    ? 'r'
                                : vc::harness::near(colour, blue, 40) ? 'b'
                                                                      : '?';
            if (!letters.ends_with(letter)) letters += letter;
        }
        return letters;
    }
    void waitFor(char letter) const
    {
        require([&] { return seen().ends_with(letter); }, "the scene to reach ffmpeg");
    }

private:
    vc::harness::Folder m_folder;
    Process m_ffmpeg{{"with-virtual-camera", "ffmpeg", "-nostdin", "-v", "error", "-f", "v4l2", "-video_size",
                      "640x360", "-i", "/dev/video42", "-vf", "crop=32:32,format=rgb24,scale=1:1:flags=area",
                      "-flush_packets", "1", "-f", "rawvideo", m_folder / "frames"}};
};

class MicrophoneClient {
public:
    // Waits for a fifth of a second of the tone, recorded from now on.
    void waitForTone() const
    {
        const std::size_t start = samples().size(), count = rate / 5;
        require(
            [&] {
                const std::vector<float> all = samples();
                return all.size() > start + 2 * count &&
                       std::abs(vc::harness::toneLevel(std::span(all).last(count), toneHz, rate) - toneDb) <
                           1;
            },
            "the tone to reach parecord");
    }

    // In ms, from the tone's beginning on.
    std::vector<int> gaps() const
    {
        std::vector<int> found;
        int quiet = 0;
        bool begun = false;
        for (const float sample : samples()) {
            if (std::abs(sample) < 0.01) {
                ++quiet;
                continue;
            }
            if (begun && quiet > rate / 1000) found.push_back(quiet * 1000 / rate);
            begun = true;
            quiet = 0;
        }
        return found;
    }

private:
    static constexpr int rate = 48000;

    std::vector<float> samples() const
    {
        const std::string bytes = contents(m_folder / "samples");
        std::vector<float> result(bytes.size() / sizeof(float));
        std::memcpy(result.data(), bytes.data(), result.size() * sizeof(float));
        return result;
    }

    vc::harness::Folder m_folder;
    Process m_parecord{{"parecord", "--raw", "--format=float32le", "--rate=48000", "--channels=1",
                        "--latency-msec=20", "-d", vc::microphone::sourceName, m_folder / "samples"}};
};

} // namespace

TEST(VirtualDevices, TheCameraFollowsTheSceneOnAir)
{
    const RunningApp app(chooseFormat);
    const QStringList scenes = createScenes(app);
    EXPECT_FALSE(VirtualCameraEventHandler::isVirtualCameraRunning());
    const CameraClient client;
    client.waitFor('b');
    EXPECT_TRUE(VirtualCameraEventHandler::isVirtualCameraRunning());
    for (int step = 0; step < 6; ++step) {
        ASSERT_TRUE(app.window().setCurrentSceneBySceneId(scenes[step % 2]));
        client.waitFor("rb"[step % 2]);
    }
    std::printf("ffmpeg saw %s\n", client.seen().c_str());
    if (longForm) {
        EXPECT_TRUE(client.seen().ends_with("brbrbrb")) << "the placeholder shows between two scenes";
    }

    for (int step = 0; step <= 20; ++step) app.window().setCurrentSceneBySceneId(scenes[step % 2]);
    app.reload();
    letRun(300ms);
    client.waitFor('r');
    ASSERT_TRUE(app.window().removeSceneBySceneId(scenes[0]));
    client.waitFor('b');

    QTimer::singleShot(0, [] {
        QWidget& question = waitForDialog(uiText("LAB_VIRTUAL_CAMERA"));
        static_cast<QDialog&>(question).reject();
    });
    EXPECT_FALSE(app.window().close()) << "closing would take the picture from the client";
}

TEST(VirtualDevices, TheFirstClientGetsTheShapeOfTheScene)
{
    const RunningApp app(chooseFormat);
    for (const auto& [button, listed] : {std::pair{"rbVertical", "720x1280"}, {"rbHorizontal", "1280x720"}}) {
        waitUntilUsable(app, button);
        uitest::click(app.window(), button);
        require(
            [&, listed = listed] {
                return vc::harness::outputOf(
                           {"with-virtual-camera", "v4l2-ctl", "-d", "42", "--list-formats-ext"})
                           .find(listed) != std::string::npos;
            },
            "the sizes to be listed upright or not, like the scene");
    }
}

TEST(VirtualDevices, AnotherProgramsCameraIsASourceButOurOwnIsNot)
{
    const RunningApp app(chooseFormat);
    require([] { return PipeWire::nodes().find("vireocast") != std::string::npos; }, "our own node");
    EXPECT_FALSE(app.find("rbDual").isVisible() || DeviceManager::singleton()->hasRemoteControlDevice());
    Process other = PipeWire::offerCamera("other-camera", "red");
    const auto cameras = [] { return DeviceManager::singleton()->getAllVideoDeviceList().size(); };
    require([&] { return cameras() > 0; }, "the camera to be listed");
    EXPECT_TRUE(app.find("rbDual").isVisible() && DeviceManager::singleton()->hasRemoteControlDevice());
    const CameraClient client;

    uitest::click(app.window(), "btnAddSource");
    QWidget& dialog = waitForDialog("DialogAddVideoSourceWindow");
    uitest::clickRow(dialog, "listSourceKinds", 0);
    ASSERT_EQ(uitest::find<QListWidget>(dialog, "listCameras").count(), 1);
    uitest::clickRow(dialog, "listCameras", 0);
    uitest::click(dialog, "btnOk");
    client.waitFor('r');

    other.stop();
    client.waitFor('?');
    require([&] { return cameras() == 0; }, "the camera to leave");
    other = PipeWire::offerCamera("other-camera", "blue");
    client.waitFor('b');
}

TEST(VirtualDevices, TheMicrophoneCarriesTheProgramThroughSwitchesAndRecordings)
{
    const MicrophoneTone tone;
    const RunningApp app(chooseFormat);
    const QStringList scenes = createScenes(app);
    EXPECT_FALSE(GlobalSettingController::getInstance()->getVirtualMicId().isEmpty());
    vc::microphone::Connection server;
    require([&] { return vc::microphone::Endpoint(server).exists(); }, "the microphone");

    const MicrophoneClient client;
    client.waitForTone();
    if (longForm) {
        letRun(2s);
        const std::size_t whileStarting = client.gaps().size();
        letRun(10s);
        EXPECT_EQ(client.gaps().size(), whileStarting) << "dropouts";
    }
    const auto step = [&](const char* name, const std::function<void()>& action) {
        const std::size_t before = client.gaps().size();
        action();
        client.waitForTone();
        const std::vector<int> gaps = client.gaps();
        std::printf("%s: %d ms of silence\n", name, std::reduce(gaps.begin() + before, gaps.end()));
        return gaps.size() - before;
    };
    std::size_t gaps = 0;
    for (int round = 0; round < (longForm ? 4 : 1); ++round) {
        gaps += step("scene switch", [&] { app.window().setCurrentSceneBySceneId(scenes[0]); });
        gaps += step("start of a recording", [&] { startRecording(app); });
        gaps +=
            step("scene switch while recording", [&] { app.window().setCurrentSceneBySceneId(scenes[1]); });
        gaps += step("end of the recording", [&] { stopRecording(app); });
    }
    EXPECT_TRUE(!longForm || gaps == 0);
    step("reload", [&] { app.reload(); });
}
