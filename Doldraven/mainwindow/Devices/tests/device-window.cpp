// The real window with simulated capture devices: hot button, light, notices and a storm of plugs.
#include "Doldraven/Manager/Device/DeviceController.h"
#include "Doldraven/Manager/Device/tests/PlugStorm.h"
#include "Doldraven/mainwindow/Devices/FrameRateWatch.h"
#include "Doldraven/mainwindow/OnAir/OnAir.h"
#include "Doldraven/mainwindow/OnAir/tests/PluggedDevice.h"
#include "tests/harness/rtmp.h"
#include "ui/SettingsGroup.h"
#include "ui/Texts.h"
#include <QApplication>
#include <qvxsdk/Device/Controller/QvxQVXDeviceController.h>

using namespace journey;
using namespace uitest;

namespace {

// A simulated device that is a source of the scene on air.
class Box : public PluggedDevice {
public:
    Box(const RunningApp& app, const std::string& description) : PluggedDevice(description, "3")
    {
        app.scene().addDeviceToGraph(id);
        require([&] { return state().streaming && !app.scene().videoSources()[id].bOpening; }, "its video");
    }

    DeviceController& controller() const { return *DeviceManager::singleton()->getDeviceController(id); }

    [[nodiscard]] bool showsPattern(int wanted) const
    {
        return waitFor([=, this] {
            QVXSDK::Device::Controller::QvxLEDPattern pattern{};
            return controller().vendorController()->getLEDPattern(pattern) == QVXSDK::SUCCESS &&
                   pattern == wanted;
        });
    }

    bool recordsToCard() const
    {
        DeviceController::StateInfo state;
        return controller().getSourceStateInfo(state) && state.recording;
    }
};

constexpr int problem = 0, idle = 1, recording = 8, streaming = 9;

TEST(HotButton, StartsAndStopsARecordingAndTheLightFollows)
{
    const RunningApp app;
    OnAir& onAir = app.window().onAir();
    Box recorder(app, "model=11,name=Recorder,formats=H264:1280x720@30");
    EXPECT_TRUE(recorder.showsPattern(idle));
    auto* scenes = CSceneManager::singleton();
    recorder.command("card", "ready 50000");
    require([&] { return scenes->getDeviceRecordState(recorder.id).remainingSeconds > 0; }, "the card");

    recorder.command("press", "short");
    require([&] { return onAir.isRecording(); }, "the recording");
    EXPECT_TRUE(recorder.showsPattern(recording));
    require([&] { return recorder.recordsToCard(); }, "the card to record too");
    letRun(1s);

    // A long press is the close button, which asks first.
    ModalAnswer keepRunning("btnCancel");
    recorder.command("press", "long");
    EXPECT_TRUE(keepRunning.wait());
    EXPECT_TRUE(onAir.isRecording());

    recorder.command("press", "short");
    require([&] { return !onAir.isActive(); }, "the file");
    EXPECT_TRUE(recorder.showsPattern(idle));
    ASSERT_EQ(app.recordings().size(), 1);
    EXPECT_FALSE(frameColours(app.recordings()[0]).empty());

    // While only the card records, a press ends that and starts nothing.
    require([&] { return !scenes->isAnyDeviceRecording() && !recorder.recordsToCard(); }, "the card to rest");
    scenes->startOutputGraphDeviceRecord(true);
    require([&] { return scenes->isAnyDeviceRecording(); }, "the card recording");
    recorder.command("press", "short");
    require([&] { return !recorder.recordsToCard(); }, "the card to stop");
    EXPECT_TRUE(recorder.showsPattern(idle));
    EXPECT_FALSE(onAir.isActive());
}

TEST(HotButton, StartsAndStopsAStreamWithoutAQuestion)
{
    vc::harness::RtmpServer server;
    const RunningApp app([&] {
        GlobalSettingController::getInstance()->setStreamProfileInfo2("show", CDN_RTMP, "show",
                                                                      QString::fromStdString(server.url()),
                                                                      "show", 800, "640x360", 30, "H.264");
    });
    Box recorder(app, "model=11,formats=H264:1280x720@30");
    SettingsGroup("DeviceSetting/Video/HotButton").child(recorder.id).set("ShortClickType", 1);

    recorder.command("press", "short");
    require([&] { return app.window().onAir().isStreaming(); }, "the stream");
    EXPECT_TRUE(recorder.showsPattern(streaming));
    EXPECT_FALSE(app.window().onAir().isRecording());
    server.stop();
    EXPECT_TRUE(recorder.showsPattern(problem));
    recorder.command("press", "short");
    require([&] { return !app.window().onAir().isActive(); }, "its end");
    EXPECT_TRUE(recorder.showsPattern(idle));
}

TEST(DeviceNotices, ACardWithoutItsHidInterfaceAsksForTheOriginalCable)
{
    const RunningApp app;
    const Box card(app, "model=23,hid=0,away=300,formats=YUY2:640x360@30");
    DeviceManager::singleton()->catchDeviceTotalVersion(card.id, &app.window(), [](const QString&) {});
    QWidget& box = waitForDialog(uiText("LAB_ERROR_HID_Q"));
    screenshot(box, "cable-warning");
    click(box, "btnCancel");
}

TEST(DeviceNotices, ASlowCardGetsABox)
{
    const RunningApp app;
    Box card(app, "model=16,formats=YUY2:640x360@30");
    bool frozen = false;
    QTimer stutter;
    stutter.callOnTimeout([&] { (frozen = !frozen) ? card.command("freeze") : card.command("thaw"); });
    stutter.start(150ms);
    QWidget& box = waitForDialog(uiText("LAB_LOW_PERF"));
    screenshot(box, "low-frame-rate");
    click(box, "btnCancel");
}

TEST(DeviceNotices, ThePerformancePopupFollowsTheInput)
{
    const RunningApp app;
    EXPECT_FALSE(app.find("btnPerformance").isEnabled());
    std::optional<Box> card(std::in_place, app, "model=16,name=Game Card,formats=YUY2:1280x720@30");
    waitUntilUsable(app, "btnPerformance");
    click(app.window(), "btnPerformance");
    QWidget& popup = waitForDialog("DialogCapDeviceInfo");
    EXPECT_TRUE(visibleText(popup).contains("1280 × 720p 30"));
    EXPECT_TRUE(waitFor([&] { return visibleText(popup).contains("Stereo, 48 kHz"); }));
    card->command("signal", "3840x2160p60 hdr");
    require([&] { return visibleText(popup).contains("3840 × 2160p 60 HDR"); }, "the new input");
    screenshot(popup, "performance");

    card.reset();
    EXPECT_TRUE(waitFor([&] { return !visibleText(popup).contains("Game Card"); }));
    EXPECT_FALSE(app.find("btnPerformance").isEnabled());
    click(popup, "btnClose");
}

TEST(DeviceNotices, ThePerformancePopupTellsOfMissingRights)
{
    qputenv("FAKECAM_HID_DENIED", "1");
    const RunningApp app;
    const Box card(app, "model=16,formats=YUY2:640x360@30");
    waitUntilUsable(app, "btnPerformance");
    click(app.window(), "btnPerformance");
    QWidget& popup = waitForDialog("DialogCapDeviceInfo");
    EXPECT_TRUE(waitFor([&] { return visibleText(popup).contains(uiText("LAB_PERFORMANCE_NO_ACCESS")); }));
    screenshot(popup, "performance-no-access");
    click(popup, "btnClose");
    qunsetenv("FAKECAM_HID_DENIED");
}

TEST(DeviceNotices, ACardThatStaysAwayIsNamedAndEachErrorHasOneBox)
{
    const RunningApp app;
    auto* scenes = CSceneManager::singleton();
    DeviceManager::singleton()->expectDeviceBack("a", "First");
    DeviceManager::singleton()->expectDeviceBack("b", "Second");
    scenes->checkDeviceIsOccupied();
    screenshot(waitForDialog("First、Second " + uiText("LAB_DEVICE_NOT_CONNECTED_USB")), "occupied");

    for (int i = 0; i < 2; ++i) emit scenes->askApShowErrorMessage(-44);
    QWidget& box = waitForDialog("AC-3");
    screenshot(box, "ac3-missing");
    click(box, "btnCancel");
    for (const QWidget* window : QApplication::topLevelWidgets())
        EXPECT_FALSE(window->isVisible() && visibleText(*window).contains("AC-3"));
}

TEST(DeviceNotices, TheAv1RefusalNamesTheProductsThatPermitIt)
{
    const RunningApp app([] { GlobalSettingController::getInstance()->setRecordVideoFormat("AV1"); });
    waitUntilUsable(app, "recordFuncBtn");
    click(app.window(), "recordFuncBtn");
    QWidget& box = waitForDialog("Supported devices:\nTK208, TK226");
    screenshot(box, "av1-refusal");
    click(box, "btnRed");
    QWidget& settings = waitForDialog("DialogAboutSetting");
    EXPECT_TRUE(find(settings, "cbRecordVideoFormat").isVisible());
    click(settings, "btnClose");
}

TEST(DeviceNotices, ASlowCardIsReportedOnceAndOnlyWhenItStaysSlow)
{
    FrameRateWatch watch;
    const auto reports = [&](int count, double measured) {
        int result = 0;
        while (count--) result += watch.isTooLow("card", measured, 60);
        return result;
    };
    EXPECT_EQ(reports(9, 30) + reports(1, 59), 0);
    EXPECT_EQ(reports(9, 30), 0);
    EXPECT_EQ(reports(30, 0), 0);
    EXPECT_EQ(reports(30, 30), 1);
}

TEST(HotPlug, TheWindowKeepsRunningThroughAStormOfPlugs)
{
    const RunningApp app;
    const Box recorder(app, "model=11,formats=H264:640x360@30");
    // One of the cameras that come and go is a source.
    app.scene().addDeviceToGraph(PluggedDevice("formats=YUY2:640x360@30", "11").id);

    storm::run();
    EXPECT_FALSE(app.scene().videoSources()[recorder.id].bBuildFail);
}

} // namespace
