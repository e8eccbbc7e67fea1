// The general settings page and the page of the virtual camera, driven through the settings dialog.
#include "Doldraven/UiController/OnAirState.h"
#include "Doldraven/UiController/Settings/DialogAboutSetting.h"
#include "Doldraven/UiController/Settings/General/VersionList.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "platform/paths/paths.h"
#include "tests/ui/UiTest.h"
#include "ui/Texts.h"
#include <QCheckBox>
#include <QComboBox>
#include <QLineEdit>
#include <QTemporaryDir>
#include <fstream>

using namespace uitest;

namespace {

class GeneralPage : public testing::Test {
protected:
    static void SetUpTestSuite()
    {
        std::filesystem::create_directories(vc::paths::config());
        std::ofstream(vc::paths::config() / "endpoints.ini")
            << "[WebApi]\nAddress=https://updates.invalid\n[Support]\nPrivacy=https://privacy.invalid\n";
    }

    void SetUp() override
    {
        SettingsGroup().clear();
        settings.setCurrentProfile("P");
        settings.setSnapshotPath(folder.path());
    }

    void open(DialogAboutSetting::Tab tab = DialogAboutSetting::General)
    {
        dialog.hide();
        dialog.showPage(tab);
        show(dialog);
    }

    void chooseFolder(const QString& chosen)
    {
        ModalAnswer answer([&](QWidget& box) {
            QWidget& field = find(box, "fileNameEdit");
            field.setFocus();
            EXPECT_TRUE(waitFor([&] { return field.hasFocus(); })); // else the selection replaces its text
            for (const QString& path : {folder.path(), chosen}) type(box, "fileNameEdit", path);
            static_cast<QDialog&>(box).accept();
        });
        click(dialog, "btnChangePath");
        EXPECT_TRUE(answer.wait());
    }

    QTemporaryDir folder;
    GlobalSettingController& settings = *GlobalSettingController::getInstance();
    DialogAboutSetting dialog;
};

TEST_F(GeneralPage, StoresEachSwitch)
{
    open();
    screenshot(dialog, "settings-general");
    const std::pair<const char*, std::function<bool()>> switches[] = {
        {"cbNoiseNotify",
         [&] { return settings.getAlwaysNoiseNotify() && settings.getCurrentNoiseNotify(); }},
        {"cbVSync", [&] { return settings.getOpenVSync(); }},
        {"blockAutoUpdateSwitch", [&] { return settings.getAutoUpdate(); }},
        {"cbAllowGa", [&] { return settings.getAgreeGa(); }}};
    for (const auto& [name, stored] : switches) {
        const bool before = stored();
        EXPECT_EQ(find<QCheckBox>(dialog, name).isChecked(), before) << name;
        click(dialog, name);
        EXPECT_EQ(stored(), !before) << name;
    }
}

TEST_F(GeneralPage, OffersOnlyLanguagesWithTexts)
{
    Texts::setLanguage("xx_XX");
    open();
    const auto& languages = find<QComboBox>(dialog, "cbbLanguage");
    EXPECT_EQ(languages.currentText(), "English");
    for (int i = 0; i < languages.count(); ++i)
        EXPECT_TRUE(Texts::hasLanguage(languages.itemData(i).toString())) << i;
    Texts::setLanguage("en_US");
}

TEST_F(GeneralPage, SavesOnlyWhereFilesCanBeWritten)
{
    const QString other = folder.filePath("a/b"); // typing it leaves "a" selected as well
    QDir().mkpath(other);
    open();
    chooseFolder(other);
    EXPECT_TRUE(waitFor([&] { return settings.getSnapshotPath() == other; }));
    EXPECT_TRUE(QDir(other + "/Vireocast").exists());

    chooseFolder("/proc");
    EXPECT_TRUE(waitFor([&] { return find(dialog, "labelErrorPath").isVisible(); }));
    EXPECT_EQ(settings.getSnapshotPath(), videosFolder());

    settings.setSnapshotPath("/missing");
    open();
    EXPECT_TRUE(waitFor([&] { return settings.getSnapshotPath() == videosFolder(); }));
    EXPECT_FALSE(find(dialog, "labelErrorPath").isVisible());
}

TEST_F(GeneralPage, LocksWhatWouldDisturbARecording)
{
    open();
    OnAirState::instance().setOnAir(true);
    screenshot(dialog, "settings-general-locked");
    EXPECT_FALSE(find(dialog, "btnChangePath").isEnabled());
    EXPECT_TRUE(find(dialog, "cbNoiseNotify").isEnabled());
    find<QCheckBox>(dialog, "cbVSync").toggle();
    EXPECT_FALSE(settings.getOpenVSync());
    EXPECT_FALSE(find<QCheckBox>(dialog, "cbVSync").isChecked());
    OnAirState::instance().setOnAir(false);
    EXPECT_TRUE(find(dialog, "btnChangePath").isEnabled());
}

TEST_F(GeneralPage, TheVirtualCameraNeedsAName)
{
    open(DialogAboutSetting::VirtualCamera);
    screenshot(dialog, "settings-virtual-camera");
    for (const char* empty : {"", "  "}) {
        type(dialog, "lineEditVirtualCamName", empty);
        QTest::keyClick(&find(dialog, "lineEditVirtualCamName"), Qt::Key_Return);
        EXPECT_EQ(find<QLineEdit>(dialog, "lineEditVirtualCamName").text(), "Vireocast Virtual Camera");
    }
    EXPECT_EQ(settings.getVirtualCamName(), "Vireocast Virtual Camera");
}

DeviceInfoPtr product(const QString& name, const QVariantMap& values, const QString& deviceName = {})
{
    QVariantMap all = values;
    all["ProductName"] = name;
    return std::make_shared<DeviceInfoController>("group", all, deviceName);
}

TEST(Firmware, IsListedForTheProductsThatShowIt)
{
    const auto video = [](const QString& name, const QString& path, const DeviceInfoPtr& info) {
        VideoDeviceInfo device;
        device.strName = name;
        device.strPath = path;
        device.pInfo = info;
        device.strTotalFirmwareVersion = "1.2";
        return firmwareOf(device);
    };
    const QVariantMap shown{{"Ui_ShowFw", "true"}, {"Port1", "C1-1"}};
    const QString secondInput = "/dev/usb#vid_3a9f&pid_6d11#1";
    EXPECT_EQ(video("Box C1-1", secondInput, product("TK690", shown)), (FirmwareVersion{"TK690 1_2", "1.2"}));
    EXPECT_EQ(video("Box C1-2", secondInput, product("TK690", shown)), std::nullopt);
    EXPECT_EQ(video("Box C1-1", "", product("TK690", shown)), std::nullopt);
    EXPECT_EQ(video("Webcam C1-1", "/dev/video0", product("Unknown", shown)), std::nullopt);
    EXPECT_EQ(video("Box", "/dev/video0", product("Box", {})), std::nullopt);
    EXPECT_EQ(video("Webcam", "/dev/video0", nullptr), std::nullopt);

    const std::pair<const char*, const char*> releases[] = {
        {"1.0.2.5", "10.25"}, {"1.2.3", "1.2.3"}, {"", "0.0"}};
    for (const auto& [release, version] : releases) {
        AudioDeviceInfo microphone;
        microphone.strVidPid = "vid_3a9f&pid_6c2a";
        microphone.strRevision = release;
        microphone.pInfo = product("HV644", {{"SupportAudioFw", "true"}});
        EXPECT_EQ(firmwareOf(microphone), (FirmwareVersion{"HV644", version})) << release;
    }
}

} // namespace
