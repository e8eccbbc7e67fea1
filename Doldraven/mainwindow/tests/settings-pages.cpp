// The settings dialog of the running application, judged by the files and cameras that follow from it.
#include "Doldraven/UiController/Settings/DialogAboutSetting.h"
#include "Doldraven/mainwindow/OnAir/OnAir.h"
#include "Doldraven/mainwindow/OnAir/RecordControl.h"
#include "Doldraven/mainwindow/tests/CameraWindow.h"
#include <QComboBox>
#include <QLineEdit>
#include <gmock/gmock.h>

using namespace journey;
using namespace uitest;
using vc::harness::Media;

namespace {

constexpr int mode1080p30 = 11, mode720p30 = 13;

GlobalSettingController& settings()
{
    return *GlobalSettingController::getInstance();
}

DialogAboutSetting& openSettings(const RunningApp& app, DialogAboutSetting::Tab tab)
{
    DialogAboutSetting& dialog = *app.window().ensureAboutSettingWindow();
    dialog.showPage(tab);
    dialog.open();
    require([&] { return QTest::qWaitForWindowExposed(&dialog); }, "the settings dialog");
    return dialog;
}

TEST(RecordSettings, ShapeTheNextFileAndStayLockedWhileItGrows)
{
    const RunningApp app([] { settings().setRecordResolutionFpsIndex(mode1080p30); });
    DialogAboutSetting& dialog = openSettings(app, DialogAboutSetting::Record);
    auto& format = find<QComboBox>(dialog, "cbRecordVideoFormat");
    auto& mode = find<QComboBox>(dialog, "cbRecordResolution");
    require([&] { return format.findText("HEVC") >= 0; }, "the encoder probe");
    format.setCurrentText("HEVC");
    mode.setCurrentText("1280x720 30fps");
    require([&] { return app.window().areScenesLoaded() && app.scene().canvasSize() == QSize(1280, 720); },
            "the new canvas");
    EXPECT_TRUE(mode.isEnabled());
    screenshot(app.window(), "settings-record-after-change");

    // As a hotkey or the remote control does it, while the dialog is open.
    RecordControl& record = app.window().onAir().record();
    record.startWithoutQuestion();
    require([&] { return record.state() == OutputState::Running; }, "the recording");
    EXPECT_FALSE(mode.isEnabled());
    screenshot(dialog, "settings-record-on-air");
    mode.setCurrentIndex(0); // a list that was open when the recording began
    letRun(2s);
    EXPECT_EQ(settings().getRecordResolutionFpsIndex(), mode720p30);
    EXPECT_EQ(record.state(), OutputState::Running);
    record.finish();
    require([&] { return mode.isEnabled(); }, "the end of the recording");
    dialog.accept();

    ASSERT_EQ(app.recordings().size(), 1);
    const Media file(app.recordings().first().toStdString());
    EXPECT_EQ(file.video().codec, "hevc");
    EXPECT_EQ(QSize(int(file.video().width), int(file.video().height)), QSize(1280, 720));
    EXPECT_EQ(file.video().properties.at("r_frame_rate"), "30/1");
    EXPECT_GT(file.video().duration, 0.4);
}

class RebuiltScenes : public CameraWindow {
protected:
    void chooseMode(DialogAboutSetting& dialog, const QString& mode, QSize canvas) const
    {
        find<QComboBox>(dialog, "cbRecordResolution").setCurrentText(mode);
        require([&] { return app.window().areScenesLoaded() && app.scene().canvasSize() == canvas; },
                "the new canvas");
        opened(cameraId);
    }

    Media record() const
    {
        startRecording(app);
        letRun(1500ms);
        stopRecording(app);
        return Media(app.recordings().last().toStdString());
    }
};

TEST_F(RebuiltScenes, KeepTheirCameraAndMicrophoneWithPlaceLevelAndEffects)
{
    const MicrophoneTone tone;
    add(cameraId);
    const double noisy = record().picture(1).grain();
    QWidget& effects = open();
    click(effects, "NoiceReductionOnOffSwitch");
    click(effects, "btnOk");
    CSceneManager::singleton()->getDefaultMicGraph()->setAudioLevel(idOf("Test Microphone"), 50);
    const Media before = record();
    const double clean = before.picture(1).grain(), quiet = before.level(toneHz);
    EXPECT_LT(clean, 0.8 * noisy);
    EXPECT_LT(quiet, toneDb - 3);

    DialogAboutSetting& dialog = openSettings(app, DialogAboutSetting::Record);
    const auto place = [](const QString& id) {
        return SceneEditor::rectOf(*SceneEditor::current().find(id));
    };
    const QString logo = "ImageCapture_0";
    const QRect corner(1024, 656, 256, 64);
    ASSERT_TRUE(app.scene().addImageToGraph(logo, "Logo", app.picture(Qt::red, corner.size())));
    ASSERT_TRUE(SceneEditor::current().place(logo, corner));
    chooseMode(dialog, "2560x1080 60fps", {2560, 1080});
    EXPECT_EQ(place(cameraId), QRect(800, 270, 960, 540)) << "the wide canvas stretched the camera";
    screenshot(app.window(), "settings-record-wide");
    chooseMode(dialog, "1280x720 30fps", {1280, 720});
    EXPECT_EQ(place(cameraId), QRect(320, 180, 640, 360));
    EXPECT_EQ(place(logo), corner) << "the wide canvas enlarged the small picture";
    ASSERT_TRUE(app.scene().removeDeviceFromGraph(logo, true, true));
    dialog.accept();

    const Media after = record();
    EXPECT_LT(after.picture(1).grain(), (clean + noisy) / 2);
    EXPECT_NEAR(after.level(toneHz), quiet, 1);
}

void renameCamera(DialogAboutSetting& dialog, const QString& name)
{
    type(dialog, "lineEditVirtualCamName", name);
    QTest::keyClick(&find(dialog, "lineEditVirtualCamName"), Qt::Key_Return);
    require([&] { return settings().getVirtualCamName() == name; }, "the new name");
}

TEST(VirtualCamera, ShowsItsNewNameToOtherPrograms)
{
    const RunningApp app;
    DialogAboutSetting& dialog = openSettings(app, DialogAboutSetting::VirtualCamera);
    const QString builtInName = settings().getVirtualCamName();
    const auto listed = [] {
        return vc::harness::outputOf({"with-virtual-camera", "v4l2-ctl", "-d", "42", "--list-devices"});
    };
    renameCamera(dialog, "Studio B");
    const std::string devices = listed();
    // The name belongs to the program folder, which other tests share.
    renameCamera(dialog, builtInName);
    EXPECT_THAT(devices, testing::HasSubstr("Studio B"));
    EXPECT_THAT(listed(), testing::HasSubstr(builtInName.toStdString()));
    dialog.accept();
}

} // namespace
