// The pages that change a camera: what reaches the camera, judged by its transcript, and what they show.
#include "Doldraven/Interface/PluginIds.h"
#include "plugins/camera/CameraSettings.h"
#include "plugins/camera/tests/sunplus.h"
#include "plugins/tests/PluginStudio.h"
#include "tests/harness/camera.h"
#include <QCheckBox>
#include <QLabel>
#include <QPushButton>
#include <QScrollArea>
#include <QScrollBar>
#include <qvxsdk/Device/Manager/QvxDeviceManager.h>

namespace {

constexpr char SceneId[] = "{scene}";

class CameraPages : public PluginStudio {
protected:
    // A camera that streams into the scene.
    struct Camera {
        std::string port;
        QString id, path;
        int sourceId = -1;
    };

    void SetUp() override
    {
        ASSERT_NO_FATAL_FAILURE(PluginStudio::SetUp());
        page.resize(260, 461);
        start();
        scene = &loadScene(SceneId);
        scenes->setCurrentGraph(SceneId);
    }

    void TearDown() override
    {
        PluginStudio::TearDown();
        for (const std::string& port : m_ports) {
            cameras.unplug(port);
            uitest::require([&] { return listed(port).strId.isEmpty(); }, "the camera to go");
        }
    }

    Camera add(const std::string& port, const std::string& product)
    {
        cameras.plug("port=" + port + ",serial=S" + port + ",name=Camera " + port +
                     ",formats=YUY2:640x360@30," + product);
        m_ports.push_back(port);
        uitest::require([&] { return !listed(port).strId.isEmpty(); }, "the camera");
        const Camera camera{port, listed(port).strId, listed(port).strPath};
        EXPECT_TRUE(scene->addDeviceToGraph(camera.id));
        const auto record = [&] { return scene->videoSources().value(camera.id); };
        uitest::require([&] { return record().nSourceId >= 0 && !record().bOpening; }, "the camera to open");
        return {port, camera.id, camera.path, record().nSourceId};
    }

    // As the video effect dialog hands a source over: `isNew` when it was just added, else it was selected.
    IPluginInterface& handOver(const char* pluginId, const Camera& camera, bool isNew = false)
    {
        IPluginInterface& plugin = *host.find(pluginId);
        const auto [root, sub] = DeviceSettingController::pluginPath(settings->getCurrentProfile(), SceneId);
        plugin.slotDeviceChanged(scene->sdkGraph(), camera.path, camera.id, camera.sourceId);
        plugin.initSettingControllerPath(root, sub);
        if (plugin.isFunctionEnabled()) {
            plugin.slotUpdateUi();
            if (isNew) plugin.slotForceUpdateDeviceValue();
        }
        return plugin;
    }

    // Selects the camera and opens the page.
    QWidget& open(const char* pluginId, const Camera& camera)
    {
        QWidget& panel = *handOver(pluginId, camera).getMainUiWidget();
        for (QWidget* other : page.findChildren<QWidget*>(Qt::FindDirectChildrenOnly)) other->hide();
        panel.setParent(&page);
        panel.setGeometry(page.rect());
        panel.show();
        uitest::show(page);
        return panel;
    }

    void waitForControl(const QString& name)
    {
        uitest::require([&] { return uitest::find(page, name).isVisible(); }, name.toUtf8());
    }

    // Everything written to the camera since the last call. A write that nobody asked for is seen at the
    // latest by the next call.
    testing::AssertionResult receives(const Camera& camera, const QStringList& expected)
    {
        QStringList written;
        const auto read = [&] {
            for (QString line : QString::fromStdString(cameras.transcript(camera.port)).split('\n'))
                if (line.startsWith("CONTROL ") || line.startsWith("XU W "))
                    written << line.remove("CONTROL ");
            return written.size() >= expected.size();
        };
        if (uitest::waitFor(read) && written == expected) return testing::AssertionSuccess();
        return testing::AssertionFailure() << "it received " << written.join(", ").toStdString();
    }

    SettingsGroup storedFor(const Camera& camera) const
    {
        const auto [root, sub] = DeviceSettingController::pluginPath(settings->getCurrentProfile(), SceneId);
        return SettingsGroup(root.toStdString()).group(sub.toStdString()).group("Video").child(camera.id);
    }

    vc::harness::Cameras cameras;
    CGraphManager* scene = nullptr;

private:
    static VideoDeviceInfo listed(const std::string& port)
    {
        for (const VideoDeviceInfo& device : DeviceManager::singleton()->getAllVideoDeviceList())
            if (device.strName == QString::fromStdString("Camera " + port)) return device;
        return {};
    }

    std::vector<std::string> m_ports;
};

const QStringList basicDefaults{"brightness 128", "contrast 128", "hue 0", "saturation 128", "sharpness 3"};

TEST_F(CameraPages, OneStepOfASliderIsOneWrite)
{
    const Camera camera = add("3", "model=33");
    storedFor(camera).group("PluginNormalVideoSetting").set("Hue", 20);
    handOver(PluginId::BasicControls, camera, true);
    EXPECT_TRUE(
        receives(camera, {"brightness 128", "contrast 128", "hue 20", "saturation 128", "sharpness 3"}));

    QWidget& basic = open(PluginId::BasicControls, camera);
    waitForControl("BrightnessSlider");
    EXPECT_EQ(slider("Hue").value(), 20);
    EXPECT_EQ(uitest::find<QLabel>(page, "HueLevel").text(), "56");
    QTest::keyClick(&slider("Brightness"), Qt::Key_Right);
    EXPECT_TRUE(receives(camera, {"brightness 153"}));
    EXPECT_EQ(storedFor(camera).group("PluginNormalVideoSetting").keys(), (QStringList{"Brightness", "Hue"}));

    for (int level = 0; level <= 200; ++level) slider("Contrast").setValue(level);
    uitest::require([&] { return cameras.transcript("3").ends_with("contrast 200"); }, "the last value");

    uitest::click(basic, "restoreButton");
    EXPECT_TRUE(receives(camera, {"brightness 128", "contrast 128", "hue 0"}));
    EXPECT_EQ(analytics.events, QStringList());
}

TEST_F(CameraPages, AnAutomaticModeHidesItsSlider)
{
    const Camera camera = add("3", "model=33");
    open(PluginId::AdvancedControls, camera);
    waitForControl("AutoExposureOnOffSwitch");
    EXPECT_FALSE(slider("ExposureLevel").isVisible());
    uitest::click(page, "AutoExposureOnOffSwitch");
    EXPECT_TRUE(slider("ExposureLevel").isVisible());
    EXPECT_TRUE(receives(camera, {"exposure_automatic 1", "exposure 156"}));
    slider("ExposureLevel").setValue(-9);
    EXPECT_TRUE(receives(camera, {"exposure 20"}));
    operate({"PowerLineFrequencyLevelList", 2});
    slider("GammaLevel").setValue(300);
    EXPECT_TRUE(receives(camera, {"power_line_frequency 2", "gamma 300"}));
    EXPECT_EQ(analytics.events,
              (QStringList{"PluginAdvancedVideoSetting EnableAutoExposure off 0",
                           "PluginAdvancedVideoSetting PowerLineFrequencyCurrentIndex on 2"}));

    uitest::click(page, "restoreButton");
    EXPECT_TRUE(receives(camera, {"power_line_frequency 1", "exposure_automatic 3", "gamma 220"}));
}

TEST_F(CameraPages, ScrollingThePageChangesNothing)
{
    const Camera camera = add("3", "model=33");
    open(PluginId::AdvancedControls, camera);
    waitForControl("BacklightLevelSlider");
    QScrollBar& bar = *uitest::find<QScrollArea>(page, "scrollArea").verticalScrollBar();
    for (const char* name : {"BacklightLevelSlider", "PowerLineFrequencyLevelList"}) {
        bar.setValue(0);
        turnWheel(uitest::find(page, name));
        EXPECT_GT(bar.value(), 0) << name;
    }
    EXPECT_TRUE(receives(camera, {}));
}

TEST_F(CameraPages, AnAddedCameraGetsItsValuesWhileAnotherIsSelected)
{
    const Camera first = add("3", "model=33"), second = add("4", "model=26");
    storedFor(first).group("PluginNormalVideoSetting").set("Brightness", 10);
    handOver(PluginId::BasicControls, first, true);
    open(PluginId::BasicControls, second);
    EXPECT_TRUE(receives(first, QStringList{"brightness 10"} + basicDefaults.mid(1)));
    waitForControl("BrightnessSlider");
    slider("Brightness").setValue(20);
    EXPECT_TRUE(receives(second, {"brightness 20"}));

    // A source without a camera, and none at all.
    for (const QString& id : {QString("gone"), QString()}) {
        IPluginInterface& basic = handOver(PluginId::BasicControls, {.port = "5", .id = id, .sourceId = 9});
        EXPECT_FALSE(basic.isFunctionEnabled());
        slider("Brightness").setValue(slider("Brightness").value() + 1);
        EXPECT_TRUE(storedFor({.id = "gone"}).children().isEmpty());
    }
    EXPECT_TRUE(receives(first, {}));
    EXPECT_TRUE(receives(second, {}));
    open(PluginId::BasicControls, second);
    EXPECT_EQ(slider("Brightness").value(), 20);
    slider("Brightness").setValue(30);
    EXPECT_TRUE(receives(second, {"brightness 30"}));
}

TEST_F(CameraPages, AreOfferedForWhatTheCameraHas)
{
    const Camera webcam = add("3", "product=0001"), card = add("4", "model=7");
    for (const char* page :
         {PluginId::BasicControls, PluginId::AdvancedControls, PluginId::Focus, PluginId::AutoFraming})
        EXPECT_FALSE(handOver(page, webcam).isFunctionEnabled()) << page;

    // Only the card itself can say that it has no focus.
    IPluginInterface& focus = *host.find(PluginId::Focus);
    const QSignalSpy changes(&focus, &IPluginInterface::onFunctionEnabledChanged);
    handOver(PluginId::Focus, card);
    ASSERT_TRUE(uitest::waitFor([&] { return changes.size() == 1; }));
    EXPECT_EQ(changes[0], (QVariantList{PluginId::Focus, false}));
    EXPECT_FALSE(focus.isFunctionEnabled());
    handOver(PluginId::Focus, webcam);
    EXPECT_FALSE(handOver(PluginId::Focus, card).isFunctionEnabled());

    open(PluginId::AdvancedControls, card);
    waitForControl("GammaLevelSlider");
    EXPECT_FALSE(uitest::find(page, "ExposureLevelSlider").isVisible());
}

TEST_F(CameraPages, AskAgainForWhatTheCameraDidNotAnswer)
{
    using namespace QVXSDK::Device;
    const Camera camera = add("3", "model=33");
    QvxVideoSourceDevice device;
    ASSERT_EQ(Manager::QvxDeviceManager::getVideoSourceDevice(camera.id.toUtf8(), device), QVXSDK::SUCCESS);
    CameraSettings settings(device, {});
    cameras.unplug("3");
    EXPECT_TRUE(settings.findRanges({Controller::DEVICE_SETTING_GAMMA}).isEmpty());
    cameras.plug("port=3,serial=S3,name=Camera 3,model=33");
    EXPECT_EQ(settings.findRanges({Controller::DEVICE_SETTING_GAMMA}).size(), 1);

    cameras.unplug("3");
    cameras.plug("port=3,serial=S3,name=Camera 3,model=33");
    settings.set(Controller::DEVICE_SETTING_GAMMA, {.level = 200});
    EXPECT_TRUE(receives(camera, {"gamma 200"}));
}

TEST_F(CameraPages, AManualWhiteBalanceFollowsAnAutomaticOneWhereTheCameraNeedsIt)
{
    const Camera camera = add("3", "vendor=2574,product=0554");
    const SettingsGroup stored = storedFor(camera).group("PluginAdvancedVideoSetting");
    stored.set("AutoWhiteBalanceOnOff", false);
    stored.set("WhiteBalanceLevel", 3000);
    handOver(PluginId::AdvancedControls, camera, true);
    EXPECT_TRUE(receives(camera, {"power_line_frequency 1", "zoom 100", "backlight_compensation 1",
                                  "exposure_automatic 3", "white_balance_automatic 1",
                                  "white_balance_automatic 0", "white_balance 3000", "gamma 220"}));
}

TEST_F(CameraPages, FocusIsAutomaticManualOrFixed)
{
    const Camera plain = add("4", "model=33");
    open(PluginId::Focus, plain);
    waitForControl("comboBoxFocus");
    EXPECT_EQ(uitest::find<QComboBox>(page, "comboBoxFocus").count(), 2);

    const Camera camera = add("3", "product=E6D4");
    QWidget& focus = open(PluginId::Focus, camera);
    auto& modes = uitest::find<QComboBox>(focus, "comboBoxFocus");
    ASSERT_TRUE(uitest::waitFor([&] { return modes.count() == 3; }));
    sunplusAutofocus = 0;
    operate({"comboBoxFocus", 1});
    EXPECT_TRUE(receives(camera, {"focus_automatic 0", "focus 0"}));
    for (const auto& [button, level] : {std::pair("btnSubstract", 5), {"btnSubstract", 10}, {"btnAdd", 5}}) {
        uitest::click(page, button);
        EXPECT_TRUE(receives(camera, {"focus " + QString::number(level)}));
    }
    uitest::screenshot(focus, "camera-focus-manual");
    EXPECT_EQ(sunplusAutofocus, 0);

    operate({"comboBoxFocus", 2});
    EXPECT_TRUE(receives(camera, {"focus_automatic 1"}));
    EXPECT_EQ(sunplusAutofocus, 0x10);
    uitest::screenshot(focus, "camera-focus-fixed");
    sunplusAutofocus = 0;
    uitest::click(page, "btnRefocus");
    EXPECT_TRUE(uitest::waitFor([&] { return sunplusAutofocus == 0x10; }));

    uitest::click(page, "restoreButton");
    EXPECT_TRUE(receives(camera, {"focus_automatic 1"}));
    EXPECT_EQ(sunplusAutofocus, 0x20);
    EXPECT_EQ(storedFor(camera).group("PluginFocusVideoSetting").get("FocusType", -1), 0);
    EXPECT_EQ(analytics.events, (QStringList{"PluginFocusVideoSetting FocusCurrentIndex on 1",
                                             "PluginFocusVideoSetting FocusCurrentIndex on 2"}));

    // The other camera has no such mode.
    storedFor(plain).group("PluginFocusVideoSetting").set("FocusType", 2);
    open(PluginId::Focus, plain);
    EXPECT_EQ(modes.currentText(), "Auto Focus");
}

TEST_F(CameraPages, AiFramingFollowsTheCamera)
{
    const Camera camera = add("3", "product=D47A");
    IPluginInterface& framing = *host.find(PluginId::AutoFraming);
    IPluginInterface& advanced = *host.find(PluginId::AdvancedControls);
    QObject::connect(&framing, &IPluginInterface::onStateChanged, &advanced,
                     [&](const QString&, bool on) { advanced.slotConflictProperty("AutoFraming", on); });
    const QSignalSpy states(&framing, &IPluginInterface::onStateChanged);
    open(PluginId::AutoFraming, camera);
    ASSERT_TRUE(uitest::waitFor([&] { return states.size() == 1; }));
    EXPECT_FALSE(framing.getOnOff());
    EXPECT_TRUE(receives(camera, {}));

    cameras.command("fail 3 0 1000");
    uitest::click(page, "OnOffSwitch");
    EXPECT_TRUE(framing.getOnOff());
    ASSERT_TRUE(uitest::waitFor([&] { return states.size() == 2; }));
    EXPECT_FALSE(framing.getOnOff());
    cameras.command("fail 3 0 0");
    cameras.transcript("3");

    uitest::click(page, "OnOffSwitch");
    operate({"sensitivityList", 0});
    ASSERT_TRUE(uitest::waitFor([&] { return states.size() == 3; }));
    EXPECT_TRUE(framing.getOnOff());
    EXPECT_TRUE(receives(camera, {"XU W 21: 40", "XU W 21: 40 00 00 02"}));
    uitest::click(page, "btnDetection");
    EXPECT_TRUE(receives(camera, {"XU W 24: 01"}));

    // The gesture: the camera pauses, and shows its reminder.
    cameras.setControl("3", 24, {0});
    cameras.setControl("3", 21, {0x44, 0, 0, 0, 0});
    EXPECT_TRUE(uitest::waitFor([&] { return uitest::find<QCheckBox>(page, "hintIconSwitch").isChecked(); }));
    EXPECT_EQ(uitest::find<QPushButton>(page, "btnDetection").text(), "Start Detection");
    EXPECT_TRUE(receives(camera, {}));
    EXPECT_EQ(analytics.events, (QStringList{"PluginAutoFramingVideo EnableAutoFraming on 1",
                                             "PluginAutoFramingVideo EnableAutoFraming on 1",
                                             "PluginAutoFramingVideo SensitivityCurrentIndex on 0"}));
    uitest::screenshot(page, "camera-framing");

    // A pass over all pages ends with the framing.
    open(PluginId::AdvancedControls, camera);
    waitForControl("ZoomLevelSlider");
    framing.slotUpdateUi();
    ASSERT_TRUE(uitest::waitFor([&] { return !slider("ZoomLevel").isEnabled(); }));
    EXPECT_TRUE(uitest::visibleText(page).contains("not be available when AI Framing"));
    uitest::screenshot(page, "camera-Advanced-framing");
    cameras.setControl("3", 21, {0, 0, 0, 0, 0});
    framing.slotForceUpdateDeviceValue(); // as for a camera that was opened again
    EXPECT_TRUE(uitest::waitFor([&] { return slider("ZoomLevel").isEnabled(); }));

    // The camera answers when its scene has been removed.
    const qsizetype answers = states.size();
    cameras.setControl("3", 21, {0x44, 0, 0, 0, 0});
    framing.slotUpdateUi();
    ASSERT_TRUE(scenes->removeGraph(SceneId, true));
    ASSERT_TRUE(uitest::waitFor([&] { return states.size() > answers; }));
    EXPECT_TRUE(
        DeviceSettingController::getProfileInfo(settings->getCurrentProfile()).listSceneInfo.isEmpty());
}

TEST_F(CameraPages, EveryPageIsComplete)
{
    const Camera camera = add("3", "product=D47A");
    page.resize(260, 680);
    const std::pair<const char*, const char*> pages[] = {
        {PluginId::BasicControls, "SharpnessSlider"},
        {PluginId::AdvancedControls, "AutoWhiteBalanceOnOffSwitch"},
        {PluginId::Focus, "comboBoxFocus"},
        {PluginId::AutoFraming, "OnOffSwitch"}};
    for (const auto& [id, control] : pages) {
        QWidget& panel = open(id, camera);
        waitForControl(control);
        if (id != PluginId::Focus && id != PluginId::BasicControls) uitest::click(panel, control);
        const QString texts = uitest::visibleText(panel);
        EXPECT_FALSE(texts.contains("LAB_")) << texts.toStdString();
        QTest::qWait(100); // for the layout
        uitest::screenshot(panel, "camera-" + host.find(id)->getName());
    }

    QWidget& icon = uitest::find(page, "tooltipIcon");
    QTest::mouseMove(&icon, icon.rect().center());
    QWidget& explanation = *icon.findChild<QWidget*>();
    ASSERT_TRUE(uitest::waitFor([&] { return explanation.isVisible(); }));
    uitest::screenshot(explanation, "camera-gesture");
    QTest::mouseMove(&page, {1, 1});
    EXPECT_TRUE(uitest::waitFor([&] { return !explanation.isVisible(); }));
}

} // namespace
