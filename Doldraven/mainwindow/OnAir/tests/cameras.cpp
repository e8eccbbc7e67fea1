// Cameras and capture cards in the real window, with simulated devices.
#include "Doldraven/Manager/Camera/CaptureRules.h"
#include "Doldraven/Manager/Device/DeviceController.h"
#include "Doldraven/Util/Analytics/Ga4Library.h"
#include "Doldraven/Util/Settings/DeviceSettingController.h"
#include "Doldraven/mainwindow/OnAir/OnAir.h"
#include "Doldraven/mainwindow/OnAir/tests/PluggedDevice.h"
#include "platform/paths/paths.h"
#include "tests/harness/rtmp.h"
#include "tests/harness/slowdisk.h"
#include "tests/harness/sound.h"
#include "ui/Texts.h"
#include <QApplication>
#include <QDialog>
#include <QDir>
#include <QElapsedTimer>
#include <QFileInfo>
#include <QScopeGuard>
#include <QSignalSpy>
#include <qvxsdk/Device/Controller/QvxQVXDeviceController.h>
#include <set>

using namespace journey;
using namespace uitest;
using vc::harness::Media;
using vc::harness::near;

namespace {

using Device = PluggedDevice;

const std::string Webcam = "vendor=1234,product=0001,formats=YUY2:640x360@30";
constexpr QRgb Placeholder = 0x2d2d2d;

// The bars of the test pattern, as bits for red, green and blue.
enum Bar { Black, Blue, Green, Cyan, Red, Magenta, Yellow, White };

Bar barOf(QRgb colour)
{
    constexpr int on = 100;
    return Bar((qRed(colour) > on) << 2 | (qGreen(colour) > on) << 1 | (qBlue(colour) > on));
}

CSceneManager& scenes()
{
    return *CSceneManager::singleton();
}

// Loads a profile that has no scenes yet, which takes the attached camera.
void startAfresh(const RunningApp& app)
{
    const QString profile = GlobalSettingController::getInstance()->getCurrentProfile();
    for (const QString& sceneId : app.sceneIds()) DeviceSettingController::deleteScene(profile, sceneId);
    scenes().stopMainGraph();
    app.reload();
}

// `x` and `y` are fractions of the canvas.
QRgb onAir(const RunningApp& app, double x, double y)
{
    const QImage image = grab(app.find("screenWidget"));
    return image.pixel(int(x * image.width()), int(y * image.height())) & RGB_MASK;
}

testing::AssertionResult shows(const RunningApp& app, double x, double y, Bar bar)
{
    QRgb seen = 0;
    if (waitFor([&] { return barOf(seen = onAir(app, x, y)) == bar; })) return testing::AssertionSuccess();
    screenshot(app.window(), "cameras-failure");
    return testing::AssertionFailure() << "the colour is " << QColor(seen).name().toStdString();
}

GraphVideoSourceInfo openSource(const CGraphManager& scene, const QString& id)
{
    const auto source = [&] { return scene.videoSources().value(id); };
    require([&] { return source().nSourceId >= 0 && !source().bOpening && !source().bBuildFail; },
            "the camera");
    return source();
}

CGraphManager::OverlayInfo overlayOf(const CGraphManager& scene, const QString& id)
{
    QList<OrderedSourceInfo> sources;
    scene.getOrderedOverlayInfo(sources);
    const auto found = std::ranges::find(sources, id, &OrderedSourceInfo::strDeviceId);
    if (found == sources.end()) throw std::runtime_error("no such source");
    return found->overlayInfo;
}

void place(CGraphManager& scene, const QString& id, QRect rect, int flip = 0)
{
    CGraphManager::OverlayInfo overlay = overlayOf(scene, id);
    overlay.mX = rect.x();
    overlay.mY = rect.y();
    overlay.mSize = {rect.width(), rect.height()};
    overlay.mFlip = QVXSDK::Graph::QvxFlipMethod(flip);
    ASSERT_TRUE(scene.setVideoOverlayInfo(scene.videoSources().value(id).nSourceId, overlay, id, true));
}

// Records one card by itself for a moment.
Media recordSource(const RunningApp& app, const QString& id, bool vrr = false)
{
    if (switchSourceRecording(id, true, vrr) != 0) throw std::runtime_error("The recording did not start");
    letRun(1500ms);
    EXPECT_EQ(switchSourceRecording(id, false), 0);
    return Media(app.recordings().last().toStdString());
}

void useProfile(ProfileUiMode mode)
{
    GlobalSettingController::getInstance()->setCurrentProfile(BUILT_IN_PROFILES[mode]);
}

// A capture card has recorded by itself for a moment, and the disk takes nothing any more.
class CardOnABlockedDisk : public testing::Test {
protected:
    void SetUp() override
    {
        card.command("signal", "640x360p30");
        require([&] { return openSource(app.scene(), card.id).nWidth == 640; }, "the signal's size");
        ASSERT_EQ(switchSourceRecording(card.id, true), 0);
        require([&] { return !app.recordings().isEmpty(); }, "the file");
        disk.setDelay(1h);
        letRun(3s);
    }

    void changeSignal()
    {
        card.command("signal", "1280x720p30");
        require([&] { return openSource(app.scene(), card.id).nWidth == 1280; }, "the new size");
    }

    const RunningApp app;
    const vc::harness::SlowDisk disk{app.folder().toStdString()};
    Device card{"product=1364,name=Card,formats=NV12:640x360@30+NV12:1280x720@30"};
};

} // namespace

// The simulated camera refuses a second capture, so every scene that shows it shares the first.
TEST(Cameras, OneCameraServesThreeScenesAndOutlivesTheFirst)
{
    const RunningApp app;
    Device camera(Webcam);
    startAfresh(app);
    EXPECT_EQ(scenes().getCurrentVideoDeviceId(), camera.id);
    ASSERT_TRUE(shows(app, 0.2, 0.3, Yellow));

    for (int i = 0; i < 2; ++i) {
        click(app.window(), "btnAddScene");
        ASSERT_TRUE(app.scene().addDeviceToGraph(camera.id));
        EXPECT_TRUE(openSource(app.scene(), camera.id).bIsCopySource);
        EXPECT_FALSE(app.scene().addDeviceToGraph(camera.id));
    }
    const QStringList ids = app.sceneIds();
    place(*scenes().getGraph(ids[1]), camera.id, {640, 0, 640, 360});
    place(app.scene(), camera.id, {0, 0, 405, 720}, QVXSDK::Graph::FLIP_METHOD_CLOCKWISE);
    ASSERT_TRUE(app.scene().setDeviceBlurFill(camera.id));
    const auto expectFilled = [&] {
        EXPECT_TRUE(shows(app, 0.45, 0.19, Yellow));
        EXPECT_TRUE(shows(app, 0.9, 0.15, Green)); // the middle of the picture, enlarged
    };
    expectFilled();
    screenshot(app.window(), "cameras-blur-fill");

    QElapsedTimer handOver;
    handOver.start();
    ASSERT_TRUE(scenes().getGraph(ids[0])->removeDeviceFromGraph(camera.id, true, true));
    EXPECT_FALSE(openSource(*scenes().getGraph(ids[1]), camera.id).bIsCopySource);
    std::printf("the next scene took over after %lld ms\n", handOver.elapsed());
    EXPECT_EQ(overlayOf(*scenes().getGraph(ids[1]), camera.id).mX, 640);
    expectFilled();

    app.reload();
    expectFilled();
    EXPECT_TRUE(scenes().getGraph(ids[0])->videoSources().isEmpty());
    ASSERT_TRUE(app.window().removeSceneBySceneId(ids[1]));
    EXPECT_FALSE(openSource(app.scene(), camera.id).bIsCopySource);
    expectFilled();

    ASSERT_TRUE(app.scene().removeDeviceFromGraph(camera.id, true, true));
    EXPECT_TRUE(app.scene().videoSources().isEmpty());
    EXPECT_TRUE(waitFor([&] { return !camera.state().busy; }));
}

TEST(Cameras, TheFirstCameraFillsAPortraitCanvas)
{
    const RunningApp app;
    Device camera(Webcam);
    const Device phone("driver=v4l2 loopback", "3"); // other programs' cameras come last
    useProfile(PROFILE_PORTRAIT);
    startAfresh(app);
    EXPECT_EQ(overlayOf(app.scene(), camera.id).mSize.mHeight, 1280);
    EXPECT_TRUE(shows(app, 0.7, 0.2, Yellow)); // turned clockwise
    screenshot(app.window(), "cameras-first-portrait");

    useProfile(PROFILE_DUAL);
    startAfresh(app);
    EXPECT_TRUE(shows(app, 0.2, 0.3, Yellow));
    const CGraphManager& twin = *scenes().getMainGraphVertical();
    EXPECT_TRUE(openSource(twin, camera.id).bIsCopySource);
    EXPECT_EQ(overlayOf(twin, camera.id).mSize.mHeight, 1280);
    EXPECT_EQ(overlayOf(twin, camera.id).mX, (720 - 2276) / 2);
    EXPECT_TRUE(waitFor([&] {
        const QImage image = grab(app.find("screenWidget_V"));
        return barOf(image.pixel(image.width() / 2 - 10, image.height() / 3)) == Green;
    }));
    screenshot(app.window(), "cameras-first-dual");
}

TEST(Cameras, ASourceThatIsAddedAgainOpensItsNewModeAndKeepsItsCopies)
{
    const RunningApp app;
    Device camera(Webcam + "+YUY2:320x180@30");
    CGraphManager& first = app.scene();
    ASSERT_TRUE(first.addDeviceToGraph(camera.id));
    place(first, camera.id, {0, 0, 405, 720}, QVXSDK::Graph::FLIP_METHOD_CLOCKWISE);
    ASSERT_TRUE(first.setDeviceCopyFill(camera.id));
    click(app.window(), "btnAddScene");
    ASSERT_TRUE(app.scene().addDeviceToGraph(camera.id));
    ASSERT_EQ(openSource(app.scene(), camera.id).nWidth, 640);

    DeviceManager::singleton()
        ->getDeviceSetting("Video", camera.id, {}, first.graphId())
        ->setLastResolution({320, 180});
    ASSERT_TRUE(first.removeDeviceFromGraph(camera.id, false, true));
    ASSERT_TRUE(first.addDeviceToGraph(camera.id));
    EXPECT_FALSE(openSource(first, camera.id).bIsCopySource);
    EXPECT_EQ(first.videoSources().size(), 3);
    EXPECT_EQ(openSource(app.scene(), camera.id).nWidth, 320);
    EXPECT_TRUE(shows(app, 0.2, 0.3, Yellow));
}

TEST(Cameras, TheZoomYieldsToACameraThatFramesByItself)
{
    const RunningApp app;
    Device camera("product=6e21,formats=YUY2:640x360@30");
    openSource(app.scene(), camera.id);
    click(app.window(), "btnAddScene");
    ASSERT_TRUE(app.scene().addDeviceToGraph(camera.id));
    const auto zoom = [&](CGraphManager* scene) {
        EXPECT_TRUE(scene->updateEptzZoom(openSource(*scene, camera.id).nSourceId, 200, {}));
    };
    const auto crop = [&](const CGraphManager* scene) { return overlayOf(*scene, camera.id).mCropLeft; };
    for (CGraphManager* const scene : scenes().getAllGraphList()) {
        zoom(scene);
        EXPECT_EQ(crop(scene), 160);
    }

    const DeviceControllerPtr device = DeviceManager::singleton()->getDeviceController(camera.id);
    ASSERT_EQ(device->vendorController()->setAutoFramingMode(true), QVXSDK::SUCCESS);
    zoom(&app.scene());
    EXPECT_TRUE(waitFor([&] { return crop(&app.scene()) == 0; }));
    app.reload();
    for (const CGraphManager* const scene : scenes().getAllGraphList())
        EXPECT_TRUE(waitFor([&] { return crop(scene) == 0; })) << "a scene keeps its old zoom";
}

TEST(Cameras, FillModesKeepTheirOwnLayouts)
{
    const RunningApp app;
    Device camera(Webcam);
    ASSERT_TRUE(app.scene().addDeviceToGraph(camera.id));
    place(app.scene(), camera.id, {100, 0, 405, 720}, QVXSDK::Graph::FLIP_METHOD_CLOCKWISE);

    ASSERT_TRUE(app.scene().setDeviceCopyFill(camera.id));
    for (const double x : {0.25, 0.6, 0.9}) EXPECT_TRUE(shows(app, x, 0.19, Yellow)) << x;
    screenshot(app.window(), "cameras-copy-fill");

    ASSERT_TRUE(app.scene().setDeviceCropAndFill(camera.id, 100, {{0, 0}, app.scene().canvasSize()}));
    EXPECT_EQ(app.scene().videoSources().size(), 1);
    EXPECT_FALSE(app.scene().updateEptzZoom(openSource(app.scene(), camera.id).nSourceId, 200, {}));
    app.reload();
    EXPECT_TRUE(shows(app, 0.9, 0.4, Blue));

    ASSERT_TRUE(app.scene().leaveFillMode(camera.id));
    EXPECT_EQ(overlayOf(app.scene(), camera.id).mX, 100);
    EXPECT_TRUE(shows(app, 0.35, 0.19, Yellow));
}

TEST(Cameras, AFillModeFollowsTheShapeOfTheVideo)
{
    const RunningApp app;
    Device camera(Webcam + "+YUY2:320x240@30");
    CGraphManager& scene = app.scene();
    ASSERT_TRUE(scene.addDeviceToGraph(camera.id));
    place(scene, camera.id, {100, 0, 405, 720}, QVXSDK::Graph::FLIP_METHOD_CLOCKWISE);
    ASSERT_TRUE(scene.setDeviceCopyFill(camera.id));
    openSource(scene, camera.id);

    ASSERT_TRUE(scenes().setCaptureMode(camera.id, {QVXSDK::VIDEO_FORMAT_YUY2, {320, 240}, {30, 1}}));
    EXPECT_EQ(openSource(scene, camera.id).nWidth, 320);
    EXPECT_EQ(overlayOf(scene, camera.id).mX, 370);
    const QString band = FillId::second(camera.id);
    EXPECT_EQ(openSource(scene, band).nWidth, 320);
    EXPECT_EQ(overlayOf(scene, band).mX, 910);

    ASSERT_TRUE(scene.leaveFillMode(camera.id));
    EXPECT_EQ(overlayOf(scene, camera.id).mSize.mWidth, 540);
}

TEST(Cameras, AnUnpluggedCameraReturnsToItsPlaceInTheRecording)
{
    const RunningApp app(chooseFormat);
    Device camera(Webcam);
    const QSize canvas = app.scene().canvasSize();
    constexpr QRgb beneath = 0xff8000;
    app.scene().addImageToGraph("ImageCapture_0", "Beneath", app.picture(QColor(beneath), canvas));
    ASSERT_TRUE(app.scene().addDeviceToGraph(camera.id));
    place(app.scene(), camera.id, {QPoint(canvas.width(), canvas.height()) / 4, canvas * 3 / 4});
    ASSERT_TRUE(app.scene().updateEptzZoom(openSource(app.scene(), camera.id).nSourceId, 200, {1000, 0}));
    ASSERT_TRUE(shows(app, 0.5, 0.4, Yellow));
    startRecording(app);
    letRun(500ms);

    camera.unplug();
    // Beside the notice about the lost camera.
    EXPECT_TRUE(waitFor([&] { return near(onAir(app, 0.9, 0.3), Placeholder); }));
    ASSERT_TRUE(app.scene().updateEptzZoom(app.scene().videoSources()[camera.id].nSourceId, 200, {}));
    EXPECT_EQ(overlayOf(app.scene(), camera.id).mCropRight, 0); // the placeholder stays whole
    screenshot(app.window(), "cameras-unplugged");
    letRun(500ms);
    QElapsedTimer away;
    away.start();
    camera.plug();
    ASSERT_TRUE(shows(app, 0.5, 0.4, Yellow));
    std::printf("the picture was back after %lld ms\n", away.elapsed());
    if (longForm) {
        EXPECT_LE(away.elapsed(), 2000);
    }
    letRun(500ms);
    stopRecording(app);

    const Media media(app.recordings().value(0).toStdString());
    std::printf("%u frames, longest gap %.0f ms\n", media.video().frames,
                media.longestGap(media.video()) * 1000);
    if (longForm) {
        EXPECT_LT(media.longestGap(media.video()), 1.5 / fps);
    }
    const auto colours = frameColours(app.recordings().value(0));
    EXPECT_TRUE(std::ranges::any_of(colours, [](QRgb colour) { return near(colour, Placeholder); }));
    EXPECT_EQ(std::ranges::count_if(colours, [](QRgb colour) { return near(colour, beneath); }), 0);
}

TEST(Cameras, APhoneThatIsTurnedReturnsInItsNewSize)
{
    const RunningApp app(chooseFormat);
    Device phone("driver=v4l2 loopback,formats=YUY2:640x360@30");
    ASSERT_TRUE(app.scene().addDeviceToGraph(phone.id));
    EXPECT_EQ(openSource(app.scene(), phone.id).nWidth, 640);
    startRecording(app);
    phone.command("write", "none");
    phone.command("write", "YUY2:368x640@30");
    EXPECT_TRUE(waitFor([&] { return app.scene().videoSources()[phone.id].nWidth == 368; }));
    EXPECT_TRUE(shows(app, 0.1, 0.5, Cyan));
    stopRecording(app);
}

TEST(Cameras, NothingBeneathACameraIsOnAirWhileItsModeChanges)
{
    const RunningApp app(chooseFormat);
    Device camera(Webcam + "+YUY2:320x180@30");
    const QSize canvas = app.scene().canvasSize();
    constexpr QRgb beneath = 0xff8000;
    app.scene().addImageToGraph("ImageCapture_0", "Beneath", app.picture(QColor(beneath), canvas));
    ASSERT_TRUE(app.scene().addDeviceToGraph(camera.id));
    place(app.scene(), camera.id, {{}, canvas});
    ASSERT_TRUE(shows(app, 0.2, 0.3, Yellow));
    startRecording(app);
    letRun(500ms);
    ASSERT_TRUE(scenes().setCaptureMode(camera.id, {QVXSDK::VIDEO_FORMAT_YUY2, {320, 180}, {30, 1}}));
    ASSERT_TRUE(waitFor([&] { return openSource(app.scene(), camera.id).nWidth == 320; }));
    letRun(500ms);
    stopRecording(app);
    const auto colours = frameColours(app.recordings().value(0));
    EXPECT_EQ(std::ranges::count_if(colours, [](QRgb colour) { return near(colour, beneath); }), 0);
}

TEST(Cameras, ACameraThatAnotherProgramHoldsIsReportedAndTakenWhenItIsFree)
{
    const RunningApp app;
    Device camera(Webcam);
    std::optional<vc::harness::Process> other;
    other.emplace(std::vector<std::string>{"gst-launch-1.0", "-q", "v4l2src",
                                           "device=/dev/" + camera.state().node, "!", "fakesink"},
                  vc::harness::Options{.cameras = true});
    require([&] { return camera.state().streaming; }, "the other program");
    QSignalSpy occupied(&scenes(), &CSceneManager::notifyDeviceOccupied);
    ASSERT_TRUE(app.scene().addDeviceToGraph(camera.id));
    require([&] { return !occupied.isEmpty(); }, "the report");
    EXPECT_TRUE(app.scene().videoSources().value(camera.id).bBuildFail);

    other.reset();
    openSource(app.scene(), camera.id);
    EXPECT_EQ(occupied.size(), 1);
    for (QWidget* window : QApplication::topLevelWidgets())
        if (auto* dialog = qobject_cast<QDialog*>(window); dialog && dialog->isModal()) dialog->reject();
}

TEST(CaptureCards, FollowTheSignalMapHdrAndRecordByThemselves)
{
    const RunningApp app;
    Device card(
        "product=1364,name=Card,formats=NV12:640x360@30+NV12:1280x720@30+P010:640x360@30+P010:1280x720@30");
    card.command("signal", "640x360p30");
    // An empty new profile takes one of the maker's devices as it arrives.
    require([&] { return openSource(app.scene(), card.id).nWidth == 640; }, "the signal's size");
    ASSERT_TRUE(shows(app, 0.2, 0.3, Yellow));
    const QRgb inEightBits = onAir(app, 0.06, 0.3);
    DeviceManager::singleton()
        ->getDeviceSetting("Video", card.id, {}, app.scene().graphId())
        ->setLastFormat(QVXSDK::VIDEO_FORMAT_P010);
    scenes().onPluginNeedRebuild(card.id);
    EXPECT_EQ(openSource(app.scene(), card.id).nVideoFormat, QVXSDK::VIDEO_FORMAT_P010);
    // Until the first frame, the last one stays. A fake camera's ten bits are darker.
    ASSERT_TRUE(waitFor([&] { return !near(onAir(app, 0.06, 0.3), inEightBits); }) &&
                shows(app, 0.2, 0.3, Yellow));

    // The same code values mean much more light in an HDR signal.
    const QRgb sdr = onAir(app, 0.06, 0.3);
    card.command("signal", "640x360p30 hdr");
    EXPECT_TRUE(waitFor([&] { return qGray(onAir(app, 0.06, 0.3)) > qGray(sdr) + 20; }));
    EXPECT_TRUE(scenes().getSourceFpsInfo(card.id).hdr);
    screenshot(app.window(), "cameras-tone-mapped");
    card.command("signal", "640x360p30");
    EXPECT_TRUE(waitFor([&] { return near(onAir(app, 0.06, 0.3), sdr); }));

    // The file has the card's own picture, whatever the scene does with it.
    ASSERT_TRUE(app.scene().setSourceHidden(card.id, true));
    ASSERT_EQ(switchSourceRecording(card.id, true), 0);
    EXPECT_TRUE(scenes().isAnyDeviceRecording());
    letRun(1500ms);
    ASSERT_EQ(switchSourceRecording(card.id, false), 0);
    ASSERT_EQ(app.recordings().size(), 1);
    const Media media(app.recordings().first().toStdString());
    std::printf("source recording: video %.2f s, audio %.2f s\n", media.video().duration,
                media.audio().duration);
    EXPECT_TRUE(QFileInfo(app.recordings().first()).fileName().startsWith("SourceRecord_"));
    EXPECT_EQ(media.video().width, 640u);
    EXPECT_EQ(barOf(media.picture(media.video().duration / 2).colour(120, 100)), Yellow);

    // A new signal opens the card again, which completes the file.
    ASSERT_EQ(switchSourceRecording(card.id, true), 0);
    letRun(500ms);
    card.command("signal", "1280x720p30");
    require([&] { return openSource(app.scene(), card.id).nWidth == 1280; }, "the new size");
    EXPECT_FALSE(scenes().isAnyDeviceRecording());
    ASSERT_EQ(app.recordings().size(), 2);
    EXPECT_GT(Media(app.recordings().last().toStdString()).video().frames, 0u);
    const QString ended = uiText("LAB_SOURCE_RECORD_ENDED").arg("Card");
    QWidget& notice = waitForDialog(ended);
    screenshot(notice, "cameras-own-recording-ended");
    notice.close();

    ASSERT_EQ(switchSourceRecording(card.id, true), 0);
    letRun(500ms);
    card.unplug();
    waitForDialog(ended).close();
}

TEST_F(CardOnABlockedDisk, IsBackOnAirBeforeItsRecordingIsSaved)
{
    changeSignal();
    disk.setDelay(0ms);
    const QDir unfinished(QString::fromStdString(vc::paths::state() / "recordings"));
    EXPECT_TRUE(waitFor([&] { return unfinished.isEmpty(); }));
    EXPECT_GT(Media(app.recordings().first().toStdString()).video().duration, 0.5);
}

TEST_F(CardOnABlockedDisk, SaysThatItsRecordingIsStillBeingSaved)
{
    std::optional<int> code;
    scenes().startOutputGraphVrrDeviceRecord(false, card.id, {}, {}, 2, false,
                                             [&](int result) { code = result; });
    const QPointer<QWidget> notice = &waitForDialog(uiText("LAB_RECORD_STILL_SAVING"));
    changeSignal();
    EXPECT_FALSE(code);
    disk.setDelay(0ms);
    require([&] { return code.has_value(); }, "the end of the recording");
    EXPECT_EQ(code, 0);
    EXPECT_TRUE(waitFor([&] { return !notice; }));
}

TEST(CaptureCards, TwoRecordAtOnceEachWithItsOwnAudio)
{
    const RunningApp app;
    vc::harness::Sound sound(vc::harness::Sound::around);
    Device dolby("model=18,name=Box,bitstream=1,formats=NV12:640x360@30");
    Device pci("model=22,name=Card,formats=YUY2:640x360@30", "7");
    // Six channels at 44.1 kHz, from byte 28 of the driver's audio property.
    pci.command("value", "Device.1043 " + std::string(56, '0') + "06000000" + "44ac0000" + "00000000");
    ASSERT_TRUE(app.scene().addDeviceToGraph(pci.id));
    openSource(app.scene(), dolby.id);
    openSource(app.scene(), pci.id);
    require(
        [&] {
            return std::ranges::any_of(app.scene().audioSources(), [](const auto& source) {
                return !source.strMainDeviceId.isEmpty() && source.nSourceId >= 0;
            });
        },
        "the bitstream");
    require(
        [&] {
            QString containerId, audioId;
            return scenes().findPairAudioDevice(pci.id, containerId, audioId);
        },
        "the audio input of the PCI card");
    const std::string film = app.folder().toStdString() + "/film.ac3";
    vc::harness::Sound::encodeAc3(film, 440, 60);
    const auto player = sound.playAc3("port2-bitstream-feed", film);
    const auto tone = sound.play("port7-feed", toneHz, toneDb);

    ASSERT_EQ(switchSourceRecording({}, true), 0);
    letRun(2000ms);
    ASSERT_EQ(switchSourceRecording({}, false), 0);
    ASSERT_EQ(app.recordings().size(), 2);
    std::multiset<std::pair<bool, bool>> tones;
    for (const QString& file : app.recordings()) {
        const Media media(file.toStdString());
        std::printf("video %.2f s, audio %.2f s, AC-3 tone %.0f dB, PCM tone %.0f dB\n",
                    media.video().duration, media.audio().duration, media.level(440), media.level(toneHz));
        tones.insert({media.level(440) > -50, media.level(toneHz) > -50});
    }
    EXPECT_EQ(tones, (std::multiset<std::pair<bool, bool>>{{true, false}, {false, true}}));
}

TEST(CaptureCards, AnHdrSourceIsRecordedInTenBitsOrToneMapped)
{
    scenes().setHdrPreview(true);
    const auto restore = qScopeGuard([] { scenes().setHdrPreview(false); });
    const RunningApp app;
    Device card("model=18,name=Box,formats=NV12:640x360@30+P010:640x360@30");
    card.command("signal", "640x360p30 hdr");
    require([&] { return scenes().getSourceFpsInfo(card.id).hdr; }, "the HDR signal");

    const Media mapped = recordSource(app, card.id, true);
    EXPECT_EQ(mapped.video().properties.at("pix_fmt"), "yuv420p");
    EXPECT_EQ(barOf(mapped.picture(0).colour(120, 100)), Yellow);

    GlobalSettingController::getInstance()->setRecordVideoFormat("HEVC");
    const Media tenBit = recordSource(app, card.id);
    EXPECT_EQ(tenBit.video().properties.at("pix_fmt"), "yuv420p10le");
    EXPECT_EQ(tenBit.video().properties.at("color_transfer"), "smpte2084");
}

TEST(CaptureCards, TheSdCardRecordsWithTheProgramUntilItIsRemoved)
{
    const RunningApp app;
    Device recorder("product=1806,name=Recorder,formats=NV12:640x360@30");
    recorder.command("card", "ready 60000");
    const auto card = [&] { return scenes().getDeviceRecordState(recorder.id); };
    require([&] { return card().remainingSeconds > 0; }, "the card");
    EXPECT_TRUE(waitFor([&] { return app.scene().audioSources().size() == 1; }));
    const QSignalSpy reopened(&scenes(), &CSceneManager::videoSourceAdded);

    click(app.window(), "recordFuncBtn");
    QWidget& question = waitForDialog(uiText("LAB_SYNC_SOURSE_RECORD_TO_SD_CARD"));
    screenshot(question, "cameras-card-question");
    click(question, "btnRed");
    waitUntilUsable(app, "recordStopFuncBtn");
    EXPECT_TRUE(waitFor([&] { return card().recording; }));
    waitUntilUsable(app, "recordPlayPauseCb");
    click(app.window(), "recordPlayPauseCb");
    EXPECT_TRUE(waitFor([&] { return !card().recording; }));
    click(app.window(), "recordPlayPauseCb");
    EXPECT_TRUE(waitFor([&] { return card().recording; }));
    screenshot(app.window(), "cameras-card-recording");
    EXPECT_TRUE(reopened.isEmpty()); // the file would begin with a gap

    recorder.command("card", "none");
    click(waitForDialog(uiText("LAB_MSG_REMOVE_SD_CARD_TO_STOP_RECORD")), "btnCancel");
    waitUntilUsable(app, "recordFuncBtn");
    EXPECT_GT(Media(app.recordings().value(0).toStdString()).video().frames, 0u);
}

TEST(CaptureCards, TheDiskAndTheSdCardShareTheirWarnings)
{
    const SmallDisk disk;
    if (!disk.isMounted()) GTEST_SKIP() << "may not mount";
    const RunningApp app;
    GlobalSettingController::getInstance()->setSnapshotPath(disk.path());
    GlobalSettingController::getInstance()->setShowSyncDeviceRecordMsg(false);
    Device recorder("product=1806,name=Recorder,formats=H264:640x360@30");
    const auto insertCard = [&](const std::string& freeMb, auto isExpected) {
        recorder.command("card", "ready " + freeMb);
        require([&] { return isExpected(scenes().getDeviceRecordState(recorder.id).remainingSeconds); },
                "the card");
    };
    insertCard("500", [](int seconds) { return seconds > 60 && seconds < 900; });
    click(app.window(), "recordFuncBtn");
    QWidget& warning = waitForDialog(uiText("LAB_SD_PC_STORAGE_SPACE_LESS_MIN"));
    screenshot(warning, "disk-and-card-low");
    click(warning, "btnCancel");
    stopRecording(app);
    letRun(1s);
    const std::string sent = vc::harness::Cameras().transcript("2"), light = "XU W 11: 01 ";
    EXPECT_EQ(sent.substr(sent.rfind(light) + light.size(), 2), "04") << "the device warns no longer";

    insertCard("1", [](int seconds) { return seconds >= 0 && seconds < 60; });
    disk.leaveFree(100);
    click(app.window(), "recordFuncBtn");
    QWidget& refusal = waitForDialog(uiText("LAB_STORAGE_OF_SD_PC_IS_FULL"));
    screenshot(refusal, "disk-and-card-full");
    chooseFolder(refusal, app.folder());
    click(waitForDialog(uiText("LAB_STORAGE_OF_SD_IS_FULL")), "btnCancel");
    EXPECT_FALSE(app.window().onAir().isActive());
}

TEST(CaptureCards, TheirLightsTellOfAFullDisk)
{
    const SmallDisk disk;
    if (!disk.isMounted()) GTEST_SKIP() << "may not mount";
    const vc::harness::RtmpServer service;
    const RunningApp app;
    auto* settings = GlobalSettingController::getInstance();
    settings->setSnapshotPath(disk.path());
    settings->setShowSyncDeviceRecordMsg(false);
    settings->setStreamProfileInfo2("show", CDN_RTMP, "show", QString::fromStdString(service.url()), "show",
                                    800, "640x360", 30, "H.264");
    Device recorder("product=1806,name=Recorder,formats=H264:640x360@30");
    recorder.command("card", "ready 100000");
    require([&] { return scenes().getDeviceRecordState(recorder.id).remainingSeconds > 900; }, "the card");
    enum Light { Error = 0, Idle = 1, Warning = 4, Recording = 8, Streaming = 9, RecordingAndStreaming = 10 };
    auto shows = [shown = -1](Light light) mutable {
        const auto isShown = [&] {
            const std::string sent = vc::harness::Cameras().transcript("2"), write = "XU W 11: 01 ";
            const std::size_t last = sent.rfind(write);
            if (last != sent.npos) shown = std::stoi(sent.substr(last + write.size(), 2), nullptr, 16);
            return shown == light;
        };
        if (waitFor(isShown)) return testing::AssertionSuccess();
        return testing::AssertionFailure() << "the light is " << shown;
    };

    // A warning outlasts the recording, for a user who is away.
    settings->setIsSyncDeviceRecord(true);
    startRecording(app);
    click(waitForDialog(uiText("LAB_PC_STORAGE_SPACE_LESS_MIN")), "btnCancel");
    require([&] { return scenes().isAnyDeviceRecording(); }, "the recording on the card");
    stopRecording(app);
    require([&] { return !scenes().isAnyDeviceRecording(); }, "the end of the recording on the card");
    letRun(1s);
    EXPECT_TRUE(shows(Warning));

    settings->setIsSyncDeviceRecord(false);
    disk.leaveFree(100);
    const auto refuse = [&](const char* textId) -> QWidget& {
        click(app.window(), "recordFuncBtn");
        QWidget& refusal = waitForDialog(uiText(textId));
        EXPECT_TRUE(shows(Error));
        return refusal;
    };
    const auto switchCard = [&](bool start) { scenes().startOutputGraphDeviceRecord(start, recorder.id); };
    const auto switchStream = [&](bool) { app.window().onAir().toggleStream(); };
    const std::pair<std::function<void(bool)>, Light> others[] = {{switchStream, Streaming},
                                                                  {switchCard, Recording}};
    for (const auto& [switchOther, light] : others) {
        switchOther(true);
        EXPECT_TRUE(shows(light));
        click(refuse("LAB_STORAGE_OF_PC_IS_FULL"), "btnCancel");
        EXPECT_TRUE(shows(light));
        QWidget& refusal = refuse("LAB_STORAGE_OF_PC_IS_FULL");
        switchOther(false);
        require([&] { return !app.window().onAir().isActive() && !scenes().isAnyDeviceRecording(); },
                "the end");
        EXPECT_TRUE(shows(Error));
        // What begins now has no error, even if nobody has read the message.
        switchOther(true);
        EXPECT_TRUE(shows(light));
        click(refusal, "btnCancel");
        switchOther(false);
        EXPECT_TRUE(shows(Idle));
    }

    settings->setIsSyncDeviceRecord(true);
    switchStream(true);
    EXPECT_TRUE(shows(Streaming));
    QWidget& refusal = refuse("LAB_STORAGE_OF_PC_IS_FULL");
    switchCard(true);
    require([&] { return scenes().isAnyDeviceRecording(); }, "the recording on the card");
    click(refusal, "btnCancel");
    EXPECT_TRUE(shows(RecordingAndStreaming));
    switchCard(false);
    switchStream(false);
    EXPECT_TRUE(shows(Idle));

    recorder.command("card", "ready 1");
    require([&] { return scenes().getDeviceRecordState(recorder.id).remainingSeconds < 60; },
            "the full card");
    refuse("LAB_STORAGE_OF_SD_PC_IS_FULL");
}

TEST(CaptureCards, ArrivalsAndSourceRecordingsAreCounted)
{
    QDir().mkpath(QString::fromStdString(vc::paths::config()));
    QFile endpoints(QString::fromStdString(vc::paths::config() / "endpoints.ini"));
    ASSERT_TRUE(endpoints.open(QIODevice::WriteOnly));
    endpoints.write("[Analytics]\nMeasurementId=G-1\nApiSecret=s\nAddress=http://127.0.0.1:9/\n");
    endpoints.close();
    const auto restore = qScopeGuard([&] { endpoints.remove(); });
    const RunningApp app([] { GlobalSettingController::getInstance()->setAgreeGa(true); });
    Ga4Library::collectUserInfo();
    QStringList events;
    QObject context;
    QObject::connect(Ga4Library::getInstance(), &Ga4Library::eventAccepted, &context,
                     [&](const QByteArray& body) { events << body; });
    const Device card("product=1364,name=Card,formats=NV12:640x360@30");
    openSource(app.scene(), card.id);
    recordSource(app, card.id);
    EXPECT_EQ(events.filter("Device_Change").filter("Insert").size(), 1) << qPrintable(events.join('\n'));
    EXPECT_EQ(events.filter("SourceRecord").size(), 1) << qPrintable(events.join('\n'));
}
