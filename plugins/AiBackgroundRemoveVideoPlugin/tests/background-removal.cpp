// Background removal as a viewer gets it: the camera films a green wall, then somebody before it. A red
// picture lies below the camera.
#include "Doldraven/Interface/PluginIds.h"
#include "plugins/tests/CameraStudio.h"
#include "ui/Texts.h"
#include <QDir>
#include <QJsonObject>
#include <QPainter>
#include <QPushButton>
#include <QScrollArea>
#include <QScrollBar>
#include <QStandardPaths>
#include <qvxsdk/qvxsdk.h>

namespace {

constexpr char captureButton[] = "btnCaptureImage";
constexpr QRgb Wall = 0x2f9e44, Skin = 0xc58c6a, Shirt = 0x2b4a8b;
constexpr QPoint Face{320, 130}, Chest{320, 300}, Corner{40, 40};

class BackgroundRemoval : public CameraStudio {
protected:
    void SetUp() override
    {
        ASSERT_NO_FATAL_FAILURE(CameraStudio::SetUp());
        DeviceSettingController("Video", settings->getCurrentProfile(), SceneId, "image")
            .setPosition(QRect({}, Canvas), Canvas);
        ASSERT_TRUE(scene->addImageToGraph("image", "Image", image("red", Red)));
        ASSERT_TRUE(scene->moveOverlayOrder({{1, 2}, {2, 1}}, true));
        filmScene(false);
        bindCamera(PluginId::BackgroundRemoval);
    }

    // The wall is lit from one side, and the camera adds noise.
    void filmScene(bool withSubject, QRgb wall = Wall)
    {
        QImage picture(Canvas, QImage::Format_RGB32);
        QPainter painter(&picture);
        QLinearGradient light({}, {double(Canvas.width()), 0});
        light.setColorAt(0, QColor(wall).lighter(104));
        light.setColorAt(1, QColor(wall).darker(108));
        painter.fillRect(picture.rect(), light);
        if (withSubject) paintSubject(painter, Skin, Shirt);
        painter.end();
        const QString path = folder.filePath("scene.png");
        ASSERT_TRUE(picture.save(path));
        film({"-f", "lavfi", "-i", "movie=" + path.toStdString() + ",loop=255:1,noise=alls=6:allf=t"});
        waitForFrames(15);
    }

    static void paintSubject(QPainter& painter, const QColor& skin, const QColor& shirt)
    {
        painter.setPen(Qt::NoPen);
        painter.setBrush(shirt);
        painter.drawRoundedRect(200, 210, 240, 200, 60, 60);
        painter.setBrush(skin);
        painter.drawEllipse(Face, 60, 80);
    }

    void waitForFrames(unsigned count, const char* port = Port)
    {
        const unsigned first = cameras.state(port).captured;
        uitest::require([&] { return cameras.state(port).captured >= first + count; }, "frames");
    }

    QPushButton& button(const char* name) const { return uitest::find<QPushButton>(page, name); }
    void waitForCapture() const
    {
        uitest::require([&] { return button(captureButton).isEnabled(); }, "the capture");
    }

    void captureBackground()
    {
        operate({captureButton});
        waitForCapture();
        EXPECT_EQ(button(captureButton).text(), "Capture again");
    }

    static QStringList pictures()
    {
        return QDir(QStandardPaths::writableLocation(QStandardPaths::AppDataLocation) +
                    "/plugin/QvxAiBackgroundRemove")
            .entryList(QDir::Files);
    }

    SettingsGroup valuesOf(const QString& sceneId, const QString& id) const
    {
        const auto [root, sub] = DeviceSettingController::pluginPath(settings->getCurrentProfile(), sceneId);
        return SettingsGroup(root.toStdString())
            .group(sub.toStdString())
            .group("Video")
            .child(id)
            .group("AiBackGroundRemove");
    }

    static bool isRemoving(const CGraphManager& graph, int sourceId)
    {
        using namespace QVXSDK::Source;
        SdkGraph::waitForAll();
        Processor::QvxVideoProcessorParam param;
        const auto* const camera =
            dynamic_cast<const Controller::QvxVideoSourceController*>(graph.getSourceController(sourceId));
        return camera && camera->getVideoProcessorParam(param) == QVXSDK::SUCCESS &&
               param.isProcessorEnabled(Processor::CHROMA_KEY_BGRM);
    }

    // The share of the background that shows the red picture.
    static double replaced(const vc::harness::Picture& picture)
    {
        QImage subject(Canvas, QImage::Format_RGB32);
        subject.fill(Qt::black);
        QPainter painter(&subject);
        paintSubject(painter, Qt::white, Qt::white);
        painter.end();
        int background = 0, red = 0;
        for (int y = 0; y < Canvas.height(); ++y)
            for (int x = 0; x < Canvas.width(); ++x) {
                if (subject.pixelColor(x, y) != Qt::black) continue;
                ++background;
                red += vc::harness::near(picture.colour(x, y), Red, 24);
            }
        return double(red) / background;
    }

    static void expectColour(const vc::harness::Picture& picture, const QPoint& at, QRgb colour,
                             int tolerance)
    {
        EXPECT_PRED3(vc::harness::near, picture.colour(at.x(), at.y()), colour, tolerance);
    }
};

TEST_F(BackgroundRemoval, ShowsThePictureBelowAndKeepsTheSubject)
{
    uitest::screenshot(page, "background-removal-start");
    captureBackground();
    EXPECT_TRUE(shows(preview, Corner, Red));
    filmScene(true);
    const vc::harness::Picture picture = recordScene().picture(0.4);
    EXPECT_GE(replaced(picture), 0.99);
    expectColour(picture, Face, Skin, 30);
    expectColour(picture, Chest, Shirt, 30);
    operate({"cbbAdvanceFunc"});
    uitest::screenshot(page, "background-removal");

    // As after a restart.
    start();
    scene = &loadScene(SceneId);
    scenes->setCurrentGraph(SceneId);
    uitest::require([&] { return record().nSourceId >= 0 && !record().bOpening; }, "the camera to return");
    bindCamera(PluginId::BackgroundRemoval);
    EXPECT_TRUE(shows(preview, Face, Skin)); // the camera, and then without its background
    EXPECT_TRUE(shows(preview, Corner, Red));
    EXPECT_GE(replaced(recordScene().picture(0.4)), 0.99);
}

TEST_F(BackgroundRemoval, EachCaptureChoosesTheModeUnlessTheUserHas)
{
    constexpr int nobodysChoice = 7;
    const SettingsGroup values = valuesOf(SceneId, deviceId);
    values.set("CurAdvanceModeIndex", nobodysChoice);
    captureBackground();
    const int found = values.get("CurAdvanceModeIndex", nobodysChoice);
    EXPECT_NE(found, nobodysChoice);
    operate({"CurAdvanceModeIndexList", 1 - found});
    captureBackground();
    EXPECT_EQ(values.get("CurAdvanceModeIndex", found), 1 - found);
}

TEST_F(BackgroundRemoval, SaysThatAWallIsNotGreen)
{
    filmScene(false, 0x2244bb);
    operate({captureButton});
    waitForCapture();
    EXPECT_TRUE(uitest::visibleText(page).contains(uiText("LAB_BG_NO_GREEN")));
}

TEST_F(BackgroundRemoval, KeepsTheCameraOnAirWhileItIsSwitchedOn)
{
    captureBackground();
    operate({"OnOffSwitch"});
    filmScene(true);
    EXPECT_TRUE(shows(preview, Corner, Wall));
    const QString path = folder.filePath("switched.mp4");
    startRecording(path);
    operate({"OnOffSwitch"});
    EXPECT_TRUE(shows(preview, Corner, Red));
    stopRecording();
    for (const QRgb colour : vc::harness::Media(path.toStdString()).colours(Face.x(), Face.y()))
        ASSERT_PRED3(vc::harness::near, colour, Skin, 40);
}

TEST_F(BackgroundRemoval, UsesTheColoursThatThePicturesOffer)
{
    captureBackground();
    // The order matters: neither end of the range can pass the other.
    const auto chooseHues = [&](int min, int max) {
        uitest::ModalAnswer answer([=](QWidget& dialog) {
            uitest::find<QSlider>(dialog, "minHueSlider").setValue(min);
            uitest::find<QSlider>(dialog, "maxHueSlider").setValue(max);
            uitest::click(dialog, "btnDone");
        });
        operate({"btnColorSelect"});
        EXPECT_TRUE(answer.wait());
    };
    EXPECT_TRUE(shows(preview, Corner, Red));
    operate({"cbbAdvanceFunc"});
    operate({"BrillianceIntensitySlider", 0}); // keeps the wall's colour
    chooseHues(0, 100);
    EXPECT_TRUE(shows(preview, Corner, Wall));
    chooseHues(0, 1000);
    EXPECT_TRUE(shows(preview, Corner, Red));

    // Both dialogs are clicked in the middle, where the camera shows the wall and the scene the red picture.
    const SettingsGroup values = valuesOf(SceneId, deviceId);
    for (const auto& [pick, key, colour] :
         {std::tuple("btnProtect", "ProtectColor", Wall), {"btnShadow", "Shadow", Red}}) {
        uitest::ModalAnswer answer([](QWidget& dialog) {
            QTest::mouseClick(uitest::find<QScrollArea>(dialog, "scrollArea").widget(), Qt::LeftButton);
        });
        operate({pick});
        ASSERT_TRUE(answer.wait());
        const auto channel = [&, key](const char* name) { return values.get(std::string(key) + name, -1); };
        EXPECT_PRED3(vc::harness::near, qRgb(channel("_R"), channel("_G"), channel("_B")) & RGB_MASK, colour,
                     24);
    }
}

TEST_F(BackgroundRemoval, KeepsTheOldBackgroundUntilTheNewOneIsComplete)
{
    const QStringList others = pictures(); // of the profiles of other tests
    captureBackground();
    const QStringList old = pictures();
    EXPECT_EQ(old.size(), others.size() + 3);

    constexpr int RemovedSource = 999;
    bind(PluginId::BackgroundRemoval, scene->sdkGraph(), deviceId, RemovedSource, SceneId);
    captureBackground();
    EXPECT_TRUE(uitest::visibleText(page).contains("could not be captured"));
    EXPECT_EQ(pictures(), old);
    EXPECT_TRUE(isRemoving(*scene, record().nSourceId));
    operate({"cbbAdvanceFunc"});
    operate({"btnProtect"});
    uitest::require([&] { return uitest::visibleText(page).contains("No picture could be taken"); },
                    "the reason why no colour can be picked");
    uitest::screenshot(page, "background-removal-failed");

    bindCamera(PluginId::BackgroundRemoval);
    EXPECT_FALSE(uitest::visibleText(page).contains("No picture could be taken"));
    EXPECT_TRUE(shows(preview, Corner, Red));
    const QString path = folder.filePath("again.mp4");
    startRecording(path);
    captureBackground();
    waitForFrames(30);
    stopRecording();
    EXPECT_FALSE(uitest::visibleText(page).contains("could not be captured"));
    EXPECT_EQ(pictures().size(), old.size());
    EXPECT_NE(pictures(), old);
    for (const QRgb colour : vc::harness::Media(path.toStdString()).colours(Corner.x(), Corner.y()))
        ASSERT_PRED3(vc::harness::near, colour, Red, 24) << "the wall is on air";
}

TEST_F(BackgroundRemoval, LeavesNothingOfARemovedSceneBehind)
{
    const QStringList others = pictures();
    EXPECT_EQ(scenesAfterRemovalDuring([&] { operate({captureButton}); }), QStringList());
    EXPECT_EQ(pictures(), others);
}

// The host may point the plug-in at another camera at any time, as for a request by remote control.
class BackgroundRemovalOfTwoCameras : public BackgroundRemoval {
protected:
    void SetUp() override
    {
        ASSERT_NO_FATAL_FAILURE(BackgroundRemoval::SetUp());
        plugin = host.find(PluginId::BackgroundRemoval);
        cameras.plug("port=8,name=Other,serial=OTHER,formats=YUY2:640x360@30");
        uitest::require([] { return !cameraId("Other").isEmpty(); }, "the other camera");
        const QString otherId = cameraId("Other");
        otherScene = &loadScene(OtherScene);
        ASSERT_TRUE(otherScene->addDeviceToGraph(otherId));
        const auto otherRecord = [&] { return otherScene->videoSources().value(otherId); };
        uitest::require([&] { return otherRecord().nSourceId >= 0 && !otherRecord().bOpening; },
                        "it to open");
        cameras.film(OtherPort, Canvas.width(), Canvas.height(),
                     {"-f", "lavfi", "-i", "color=0x66cc33:s=640x360"});
        waitForFrames(15, OtherPort);
        mine = sourceIn(*scene, SceneId, deviceId);
        other = sourceIn(*otherScene, OtherScene, otherId);
        handOver(mine);
    }
    void TearDown() override
    {
        cameras.unplug(OtherPort);
        BackgroundRemoval::TearDown();
    }

    PluginSource sourceIn(const CGraphManager& graph, const char* sceneId, const QString& id) const
    {
        const auto [root, sub] = DeviceSettingController::pluginPath(settings->getCurrentProfile(), sceneId);
        return {graph.sdkGraph(), graph.videoSources()[id].nSourceId, id, {}, root, sub};
    }

    void handOver(const PluginSource& source)
    {
        plugin->slotDeviceChanged(source.graph, {}, source.deviceId, source.sourceId);
        plugin->initSettingControllerPath(source.root, source.sub);
        plugin->slotUpdateUi();
    }

    // The colour of the picture that was captured as a source's background.
    QRgb wallOf(const char* sceneId, const QString& id) const
    {
        return QImage(valuesOf(sceneId, id).get("CapImagePath", "")).pixel(Corner) & RGB_MASK;
    }

    static constexpr QRgb OtherWall = 0x66cc33;
    static constexpr char OtherPort[] = "8", OtherScene[] = "{other}";

    IPluginInterface* plugin = nullptr;
    CGraphManager* otherScene = nullptr;
    PluginSource mine, other;
};

TEST_F(BackgroundRemovalOfTwoCameras, TheCountdownOverThePreviewCanBeCancelled)
{
    const auto isCountingDown = [&] { return !preview.findChildren<QWidget*>("countDown").isEmpty(); };
    plugin->slotUpdateEditPreviewWidget(&page, &preview);
    operate({captureButton});
    EXPECT_TRUE(isCountingDown());
    uitest::screenshot(preview, "background-removal-countdown");
    page.hide();
    EXPECT_FALSE(isCountingDown());
    EXPECT_FALSE(valuesOf(SceneId, deviceId).contains("CapImagePath"));
}

TEST_F(BackgroundRemovalOfTwoCameras, ARequestBelongsToItsSource)
{
    std::optional<bool> done;
    const auto setDone = [&](bool success) { done = success; };
    QStringList changed;
    QObject::connect(plugin, &IPluginInterface::onOtherSourceChanged, &page,
                     [&](const PluginSource& source) { changed << source.deviceId; });
    operate({captureButton});
    handOver(other);
    EXPECT_FALSE(plugin->updateEffectSetting("another plug-in", other, {{"captureImage", true}}, setDone));
    EXPECT_TRUE(
        plugin->updateEffectSetting(PluginId::BackgroundRemoval, other, {{"captureImage", true}}, setDone));
    handOver(mine);
    uitest::require([&] { return done.has_value(); }, "the remote capture");
    EXPECT_TRUE(*done);
    EXPECT_EQ(changed, QStringList(other.deviceId)) << "its noise reduction follows";
    EXPECT_TRUE(isRemoving(*otherScene, other.sourceId));
    EXPECT_PRED3(vc::harness::near, wallOf(OtherScene, other.deviceId), OtherWall, 12);

    handOver(other);
    uitest::require([&] { return valuesOf(SceneId, deviceId).contains("CapImagePath"); }, "the capture");
    EXPECT_TRUE(isRemoving(*scene, mine.sourceId));
    EXPECT_PRED3(vc::harness::near, wallOf(SceneId, deviceId), Wall, 24);

    done.reset();
    handOver(mine);
    EXPECT_TRUE(plugin->setEffectOnOff(PluginId::BackgroundRemoval, other, false, setDone));
    uitest::require([&] { return done.has_value(); }, "the switch");
    EXPECT_TRUE(*done);
    EXPECT_FALSE(isRemoving(*otherScene, other.sourceId));
    EXPECT_TRUE(isRemoving(*scene, mine.sourceId));
    EXPECT_EQ(plugin->getCurrentDeviceId(), deviceId);
}

TEST_F(BackgroundRemoval, SharesItsDenoiseSwitchAndRestoresDefaults)
{
    IPluginInterface& plugin = bindCamera(PluginId::BackgroundRemoval);
    const QSignalSpy reports(&plugin, &IPluginInterface::onValueChanged);
    captureBackground();
    const SettingsGroup values = valuesOf(SceneId, deviceId);
    const QString noiseReduction = PluginId::VideoDetails;
    plugin.slotValueChanged("another plug-in", "Denoise", false);
    EXPECT_TRUE(uitest::find<QAbstractButton>(page, "DenoiseOnOffSwitch").isChecked());
    plugin.slotValueChanged(noiseReduction, "Denoise", false);
    EXPECT_FALSE(uitest::find<QAbstractButton>(page, "DenoiseOnOffSwitch").isChecked());
    EXPECT_EQ(values.get("DenoiseOnOff", 1), 0);
    operate({"DenoiseOnOffSwitch"});
    EXPECT_EQ(reports, (QList<QVariantList>{{PluginId::BackgroundRemoval, "Denoise", true},
                                            {PluginId::BackgroundRemoval, "Denoise", true}}));

    uitest::type(page, "BackgroundRemovalLevelField", "120");
    uitest::click(page, "DenoiseOnOffSwitch");
    EXPECT_EQ(slider("BackgroundRemovalLevel").value(), 120);
    EXPECT_EQ(values.get("BackgroundRemovalLevel", 0), 120);
    operate({"cbbAdvanceFunc"});
    operate({"ShadowStregthSlider", 500});
    operate({"restoreButton_Shadow"});
    EXPECT_EQ(values.get("ShadowStregth", 0), 800);
    EXPECT_EQ(slider("BackgroundRemovalLevel").value(), 120);
    operate({"CurAdvanceModeIndexList", 1});
    EXPECT_FALSE(uitest::find(page, "ShadowStregthSlider").isVisible());
    operate({"restoreButton"});
    EXPECT_EQ(slider("BackgroundRemovalLevel").value(), 40);
    EXPECT_EQ(values.get("CurAdvanceModeIndex", 0), 1);

    // The wheel scrolls the page and leaves the sliders that it passes alone, also the one with the focus.
    QSlider& level = slider("BackgroundRemovalLevel");
    level.setFocus();
    turnWheel(level);
    EXPECT_EQ(level.value(), 40);
    EXPECT_GT(uitest::find<QScrollArea>(page, "scrollArea").verticalScrollBar()->value(), 0);

    // The picture does not fit any more, so it has to be taken again.
    plugin.setSourceResolution(1280, 720);
    plugin.slotUpdateUi();
    EXPECT_EQ(button(captureButton).text(), "Background capture");
    EXPECT_TRUE(uitest::visibleText(page).contains("new resolution"));
    uitest::screenshot(page, "background-removal-resolution");
}

} // namespace
