// The pages of the settings dialog for the maker's devices, with simulated ones.
#include "Doldraven/Manager/Device/DeviceController.h"
#include "Doldraven/UiController/Settings/DialogAboutSetting.h"
#include "Doldraven/mainwindow/OnAir/OnAir.h"
#include "Doldraven/mainwindow/OnAir/tests/PluggedDevice.h"
#include "platform/paths/paths.h"
#include "tests/harness/rtmp.h"
#include <QCheckBox>
#include <QComboBox>
#include <filesystem>
#include <fstream>
#include <qvxsdk/Device/Controller/QvxQVXDeviceController.h>

using namespace journey;
using namespace uitest;

namespace {

// Files in the plug-in folder that are no device pages: the application must skip them.
class ForeignFiles : public testing::Environment {
    void SetUp() override
    {
        std::filesystem::copy(folder / "../dll/libEq.so", folder / "libAnEqualizer.so",
                              std::filesystem::copy_options::overwrite_existing);
        std::ofstream(folder / "a-note.txt") << "Not a plug-in";
    }
    void TearDown() override
    {
        std::filesystem::remove(folder / "libAnEqualizer.so");
        std::filesystem::remove(folder / "a-note.txt");
    }

    const std::filesystem::path folder = vc::paths::program() / "deviceSetting";
};
const auto* const foreignFiles = testing::AddGlobalTestEnvironment(new ForeignFiles);

QWidget& openSettings(const RunningApp& app, const char* tab)
{
    click(app.window(), "btnSettings");
    QWidget& dialog = waitForDialog("DialogAboutSetting");
    require([&] { return find(dialog, tab).isVisible(); }, tab);
    click(dialog, tab);
    return dialog;
}

std::optional<bool> modeOf(const QString& id)
{
    bool on = false;
    const auto device = DeviceManager::singleton()->getDeviceController(id);
    return device && device->vendorController()->get4K144(on) == QVXSDK::SUCCESS ? std::optional(on)
                                                                                 : std::nullopt;
}

TEST(DeviceSettings, ACardThatChangesItsModeComesBackWithItsPageAndItsVideo)
{
    const RunningApp app;
    PluggedDevice card("model=17,name=Game Card,formats=YUY2:640x360@30");
    app.scene().addDeviceToGraph(card.id);
    const auto isLive = [&] {
        return card.state().streaming && !app.scene().videoSources()[card.id].bOpening;
    };
    require(isLive, "its video");

    QWidget& dialog = openSettings(app, "rbtn_4_Mjpg144");
    auto& mode = find<QCheckBox>(dialog, "OnOffSwitch");
    require([&] { return mode.isEnabled() && mode.isChecked(); }, "the mode");
    EXPECT_TRUE(visibleText(dialog).contains("recent firmware"));
    screenshot(dialog, "settings-4k144");

    ModalAnswer keep("btnCancel");
    click(mode);
    EXPECT_TRUE(keep.wait());
    EXPECT_TRUE(waitFor([&] { return mode.isChecked(); }));
    EXPECT_EQ(modeOf(card.id), true);

    ModalAnswer change([](QWidget& question) {
        screenshot(question, "settings-4k144-question");
        click(question, "btnRed");
    });
    click(mode);
    EXPECT_TRUE(change.wait());
    require([&] { return !DeviceManager::singleton()->findVideoDevice(card.id); }, "the card to leave");
    EXPECT_TRUE(mode.isVisible());
    EXPECT_FALSE(mode.isEnabled());
    screenshot(dialog, "settings-4k144-away");
    require([&] { return mode.isEnabled(); }, "its return");
    EXPECT_FALSE(mode.isChecked());
    EXPECT_TRUE(mode.isVisible());
    EXPECT_EQ(modeOf(card.id), false);
    EXPECT_TRUE(waitFor(isLive));

    // While something records, the card must stay. Here a hotkey starts that while the question is open.
    OnAir& onAir = app.window().onAir();
    ModalAnswer late([&](QWidget& question) {
        onAir.toggleRecording();
        require([&] { return onAir.isRecording(); }, "the recording");
        click(question, "btnRed");
    });
    click(mode);
    EXPECT_TRUE(late.wait());
    letRun(1s);
    EXPECT_FALSE(mode.isEnabled() || mode.isChecked());
    EXPECT_EQ(modeOf(card.id), false);
    onAir.toggleRecording();
    require([&] { return mode.isEnabled(); }, "the file");

    card.unplug();
    EXPECT_TRUE(waitFor([&] { return !find(dialog, "rbtn_4_Mjpg144").isVisible() && !mode.isVisible(); }));
    click(dialog, "btnClose");
}

TEST(DeviceSettings, OldFirmwareCannotChangeItsMode)
{
    const RunningApp app;
    PluggedDevice card("model=17,formats=YUY2:640x360@30");
    QWidget& dialog = openSettings(app, "rbtn_4_Mjpg144");
    const auto& mode = find(dialog, "OnOffSwitch");
    for (const auto& [version, enabled] : {std::pair("1.0.7.6", false), std::pair("1.0.7.7", true)}) {
        card.command("value", "version " + QByteArray(version).toHex().toStdString());
        card.command("restart");
        require([&] { return !find(dialog, "rbtn_4_Mjpg144").isVisible(); }, "the card to leave");
        require([&] { return find(dialog, "rbtn_4_Mjpg144").isVisible(); }, "its return");
        click(dialog, "rbtn_4_Mjpg144");
        if (enabled)
            EXPECT_TRUE(waitFor([&] { return mode.isEnabled(); }));
        else
            letRun(1s);
        EXPECT_EQ(mode.isEnabled(), enabled) << version;
    }
    click(dialog, "btnClose");
}

TEST(DeviceSettings, TwoModelsShareOnePage)
{
    const RunningApp app;
    const PluggedDevice first("model=17,formats=YUY2:640x360@30", "3");
    const PluggedDevice second("model=23,formats=YUY2:640x360@30", "4");
    QWidget& dialog = openSettings(app, "rbtn_5_TK456");
    auto& mode = find<QCheckBox>(dialog, "OnOffSwitch");
    require([&] { return mode.isEnabled() && mode.isChecked(); }, "the mode of the TK456");
    ModalAnswer change("btnRed");
    click(mode);
    EXPECT_TRUE(change.wait());
    require([&] { return mode.isEnabled() && !mode.isChecked(); }, "its new mode");
    click(dialog, "rbtn_4_Mjpg144");
    EXPECT_TRUE(waitFor([&] { return mode.isEnabled() && mode.isChecked(); }));
    click(dialog, "rbtn_5_TK456");
    EXPECT_TRUE(waitFor([&] { return mode.isEnabled() && !mode.isChecked(); }));
    EXPECT_EQ(modeOf(first.id), true);
    EXPECT_EQ(modeOf(second.id), false);
    click(dialog, "btnClose");
}

TEST(DeviceSettings, ThePageDecidesWhatTheHotButtonDoes)
{
    const vc::harness::RtmpServer server;
    const RunningApp app([&] {
        GlobalSettingController::getInstance()->setStreamProfileInfo2("show", CDN_RTMP, "show",
                                                                      QString::fromStdString(server.url()),
                                                                      "show", 800, "640x360", 30, "H.264");
    });
    PluggedDevice recorder("model=11,formats=H264:640x360@30");
    const OnAir& onAir = app.window().onAir();
    QWidget& dialog = openSettings(app, "rbtn_3_HotBtn");
    screenshot(dialog, "settings-hot-button");
    find<QComboBox>(dialog, "ShortClickTypeList").setCurrentIndex(1);
    recorder.command("press", "short");
    require([&] { return onAir.isStreaming(); }, "the stream");
    EXPECT_FALSE(onAir.isRecording());
    recorder.command("press", "short");
    require([&] { return !onAir.isActive(); }, "its end");

    click(dialog, "ShortClickOnOffSwitch");
    EXPECT_FALSE(find(dialog, "ShortClickTypeList").isEnabled());
    recorder.command("press", "short");
    letRun(1s);
    EXPECT_FALSE(onAir.isActive());
    click(dialog, "btnClose");
}

TEST(DeviceSettings, TheFeatureStripListsTheDevices)
{
    const RunningApp app;
    click(app.window(), "btnDeviceSetting");
    QWidget& page = app.find("WidgetDeviceSettingPage");
    EXPECT_TRUE(app.find("labNoDevice").isVisible());
    {
        const PluggedDevice webcam("vendor=1234,name=Webcam", "3");
        const PluggedDevice card("model=17,name=Game Card,formats=YUY2:640x360@30");
        require([&] { return visibleText(page).contains("1.2.0.7"); }, "the firmware version");
        EXPECT_FALSE(visibleText(page).contains("Webcam"));
        EXPECT_TRUE(find(page, "labCurrentFw").toolTip().contains("3.1.4")) << "the versions of its parts";
        screenshot(app.window(), "device-list");
    }
    EXPECT_TRUE(waitFor([&] { return app.find("labNoDevice").isVisible(); }));
    click(app.window(), "btnSources");
}

} // namespace
