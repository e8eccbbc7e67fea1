// The effect dialogs of a camera in the real window, with the real noise reduction on a camera that films
// noise.
#include "Doldraven/Manager/Camera/Camera.h"
#include "Doldraven/Manager/Editors/AudioEditor.h"
#include "Doldraven/Manager/Graph/SdkGraph.h"
#include "Doldraven/Manager/Plugin/PluginHost.h"
#include "Doldraven/UiController/Effects/WidgetEffectFunctionItem.h"
#include "Doldraven/UiController/VideoEffects/VideoPluginCoordinator.h"
#include "Doldraven/Util/Settings/DeviceSettingController.h"
#include "Doldraven/mainwindow/tests/CameraWindow.h"
#include "Doldraven/mainwindow/tests/FakePlugin.h"
#include "ui/PreviewOverlay.h"
#include <QComboBox>
#include <QJsonObject>
#include <qvxsdk/qvxsdk.h>

using namespace journey;
using namespace uitest;
using vc::harness::Media;

namespace {

VideoPluginCoordinator& coordinator()
{
    return *VideoPluginCoordinator::singleton();
}

class VideoEffects : public CameraWindow {
protected:
    // On the source that has the camera open.
    static bool hasNoiseReduction(const QString& id)
    {
        SdkGraph::waitForAll();
        for (const CGraphManager* scene : scenes().getAllGraphList()) {
            const GraphVideoSourceInfo source = scene->videoSources().value(id);
            if (source.nSourceId < 0 || source.bIsCopySource) continue;
            QVXSDK::Source::Processor::QvxVideoProcessorParam param;
            const auto* camera = Camera::controller(scene->sdkGraph()->api(), source.nSourceId);
            return camera && camera->getVideoProcessorParam(param) == QVXSDK::SUCCESS &&
                   param.isProcessorEnabled(QVXSDK::Source::Processor::Video::QvxVideoATANRProcessor().type);
        }
        return false;
    }

    double recordedGrain() const
    {
        startRecording(app);
        letRun(1500ms);
        stopRecording(app);
        return Media(app.recordings().last().toStdString()).picture(1).grain();
    }
};

TEST_F(VideoEffects, AreRecordedInEveryScenesOfTheCameraAlsoAfterARestart)
{
    add(cameraId);
    const double noisy = recordedGrain();
    app.window().createSceneBySceneName("{B}");
    EXPECT_TRUE(add(cameraId).bIsCopySource);
    const QPointer<QWidget> dialog = &open();
    EXPECT_TRUE(shows(find(*dialog, "previewWidget"), QColor(filmed)));
    click(*dialog, "NoiceReductionOnOffSwitch");
    screenshot(*dialog, "video-effects");
    click(*dialog, "btnOk");

    const QStringList ids = app.sceneIds();
    for (const bool restarted : {false, true}) {
        if (restarted) app.reload();
        for (const QString& id : ids) {
            app.window().setCurrentSceneBySceneId(id);
            opened(cameraId);
            EXPECT_LT(recordedGrain(), 0.75 * noisy) << "of " << noisy << " in " << qPrintable(id);
        }
    }
}

TEST_F(VideoEffects, FollowACameraToTheSceneThatTakesItOver)
{
    add(cameraId);
    QWidget& dialog = open();
    click(dialog, "NoiceReductionOnOffSwitch");
    click(dialog, "btnOk");
    CGraphManager& first = app.scene();
    ASSERT_TRUE(first.setDeviceBlurFill(cameraId));
    app.window().createSceneBySceneName("{B}");
    add(cameraId);
    ASSERT_TRUE(app.scene().setDeviceBlurFill(cameraId));

    ASSERT_TRUE(first.removeDeviceFromGraph(cameraId, true, true));
    EXPECT_FALSE(opened(cameraId).bIsCopySource);
    EXPECT_TRUE(waitFor([&] { return hasNoiseReduction(cameraId); }));
}

TEST_F(VideoEffects, TheirDialogsLeaveNoPreviewHoweverTheyAreClosed)
{
    const int sourceId = add(cameraId).nSourceId;
    const std::function<void(QWidget&)> ways[] = {
        [](QWidget& dialog) { click(dialog, "btnOk"); },
        [](QWidget& dialog) { QTest::keyClick(&dialog, Qt::Key_Escape); },
        [](QWidget& dialog) { dialog.close(); },
    };
    for (int round = 0; round < (longForm ? 50 : 2); ++round) {
        for (const EffectDialog& kind : {videoEffects, backgroundRemoval}) {
            for (const auto& close : ways) {
                const QPointer<QWidget> dialog = &open(kind);
                ASSERT_TRUE(shows(find(*dialog, "previewWidget"), QColor(filmed)));
                close(*dialog);
                ASSERT_TRUE(waitFor([&] { return !dialog; }));
                const auto* camera = Camera::controller(app.scene().sdkGraph()->api(), sourceId);
                ASSERT_EQ(camera->stopPreview(), QVXSDK::WRONG_STATE);
            }
        }
    }
}

TEST_F(VideoEffects, TheDialogFollowsTheSelectionAndWaitsForItsCamera)
{
    const QString otherId = plug("8", "vendor=1234,product=0002,name=Other");
    add(otherId);
    add(cameraId);
    const QPointer<QWidget> dialog = &open();
    auto& denoise = find<QAbstractButton>(*dialog, "NoiceReductionOnOffSwitch");

    scenes().setCurrentVideoDeviceId(otherId);
    require([&] { return visibleText(*dialog).contains("Other"); }, "the other camera's name");
    // Questions about another camera do not change which one the page edits.
    const QString sceneId = app.scene().graphId();
    EXPECT_FALSE(coordinator().isAutoFramingOn(sceneId, cameraId));
    EXPECT_EQ(coordinator().isEffectOn(PluginId::VideoDetails, sceneId, cameraId), false);
    denoise.click();
    scenes().setCurrentVideoDeviceId(cameraId);
    require([&] { return !visibleText(*dialog).contains("Other"); }, "the first camera's name");
    EXPECT_FALSE(denoise.isChecked());

    scenes().setCurrentVideoDeviceId(otherId);
    unplug("8");
    require([&] { return visibleText(*dialog).contains("Not available"); }, "the loss of the camera");
    EXPECT_FALSE(denoise.isVisible());
    screenshot(*dialog, "video-effects-missing");
    plug("8", "vendor=1234,product=0002,name=Other");
    EXPECT_TRUE(shows(find(*dialog, "previewWidget"), QColor(filmed)));
    EXPECT_TRUE(denoise.isEnabled() && denoise.isChecked());
    EXPECT_TRUE(hasNoiseReduction(otherId));
    EXPECT_FALSE(hasNoiseReduction(cameraId));

    app.reload();
    EXPECT_TRUE(shows(find(*dialog, "previewWidget"), QColor(filmed)));
    app.scene().removeDeviceFromGraph(otherId, true, true);
    EXPECT_TRUE(waitFor([&] { return !dialog; })) << "the dialog outlives its source";
}

TEST_F(VideoEffects, TheDialogClosesWhenItsSceneIsDeletedWhileAnotherIsEdited)
{
    add(cameraId);
    const QPointer<QWidget> dialog = &open();
    const QString sceneId = app.sceneIds().first();
    app.window().createSceneBySceneName("{B}");
    EXPECT_TRUE(shows(find(*dialog, "previewWidget"), QColor(filmed)));
    ASSERT_TRUE(app.window().removeSceneBySceneId(sceneId));
    EXPECT_TRUE(waitFor([&] { return !dialog; }));
}

TEST_F(VideoEffects, EachHasAPageInTheDialog)
{
    opened(plug("8", "product=7a17"));
    QWidget& dialog = open();
    int pages = 0;
    for (auto* row : dialog.findChildren<WidgetEffectFunctionItem*>()) {
        if (!row->isVisible()) continue;
        click(*row);
        letRun(200ms);
        EXPECT_TRUE(row->plugin().getMainUiWidget()->isVisible());
        EXPECT_FALSE(visibleText(dialog).contains("LAB_"));
        screenshot(dialog, "video-effects-" + QString::number(++pages));
    }
    EXPECT_GE(pages, 5);
    click(dialog, "btnOk");
}

TEST_F(VideoEffects, AreOnACameraBeforeItIsShown)
{
    std::atomic<bool> applied = false;
    QObject listener;
    QObject::connect(&scenes(), &CSceneManager::videoSourceAdded, &listener,
                     [&](int, const QString& graphId) {
                         scenes().getGraph(graphId)->sdkGraph()->post([&](auto&) {
                             QThread::msleep(300);
                             applied = true;
                         });
                     });
    add(cameraId);
    EXPECT_TRUE(applied);
}

TEST_F(VideoEffects, AnotherCameraForASourceBringsItsOwnSound)
{
    // The new profile takes the first of the maker's devices by itself, with its sound.
    CGraphManager& scene = app.scene();
    const QString oldId = plug("8", "model=14,name=Old card"), newId = plug("9", "model=14,name=New card");
    opened(oldId);
    require([&] { return scene.audioSources().size() == 1; }, "the sound of the old card");
    QString container, newAudio;
    require([&] { return scenes().findPairAudioDevice(newId, container, newAudio); }, "that of the new one");
    ASSERT_TRUE(scene.setAudioMute(scene.audioSources().firstKey(), true));

    // The dialog can also be opened from the blurred sides of an upright camera.
    const SceneEditor editor(scene.graphId());
    CGraphManager::OverlayInfo overlay = editor.find(oldId)->overlayInfo;
    overlay.mFlip = QVXSDK::Graph::FLIP_METHOD_CLOCKWISE;
    ASSERT_TRUE(scene.setVideoOverlayInfo(scene.videoSources().value(oldId).nSourceId, overlay, oldId, true));
    ASSERT_TRUE(scene.setDeviceBlurFill(oldId));
    scenes().setCurrentVideoDeviceId(FillId::first(oldId));
    QWidget& dialog = open("Video Source");
    find<QComboBox>(dialog, "cbbSource").setCurrentText("New card");
    opened(newId);
    QTest::keyClick(&dialog, Qt::Key_Escape);
    EXPECT_EQ(scene.audioSources().keys(), QStringList{newAudio});
    EXPECT_TRUE((AudioEditor{scene.graphId(), newAudio}.settings().getAudioMute()));
}

TEST_F(VideoEffects, ACameraThatNeedsNoiseReductionStartsWithIt)
{
    // The new profile takes the first of the maker's cameras by itself.
    const QString id = plug("8", "product=7a17");
    opened(id);
    EXPECT_TRUE(hasNoiseReduction(id));

    ASSERT_TRUE(app.scene().removeDeviceFromGraph(id, true, true));
    const auto chooseCamera = [&] {
        click(app.window(), "btnAddSource");
        QWidget& dialog = waitForDialog("DialogAddVideoSourceWindow");
        auto& cameras = find<QListWidget>(dialog, "listCameras");
        for (int row = 0; row < cameras.count(); ++row)
            if (cameras.item(row)->data(Qt::UserRole) == id) clickRow(dialog, "listCameras", row);
        click(dialog, "btnOk");
        QWidget& effects = waitForDialog("DialogVideoEffectEdit");
        click(effectRow(effects, "Video Details"));
        return &effects;
    };
    QWidget* dialog = chooseCamera();
    opened(id);
    EXPECT_TRUE(hasNoiseReduction(id));
    click(*dialog, "NoiceReductionOnOffSwitch");
    click(*dialog, "btnOk");

    app.window().createSceneBySceneName("{B}");
    dialog = chooseCamera();
    EXPECT_FALSE(find<QAbstractButton>(*dialog, "NoiceReductionOnOffSwitch").isChecked())
        << "another scene has changed the camera";
    click(*dialog, "btnOk");
}

TEST_F(VideoEffects, BackgroundRemovalSharesTheNoiseSwitchAndIsControlledFromOutside)
{
    FakePlugin removal(PluginId::BackgroundRemoval, IPluginInterface::BackgroundRemoval);
    const GraphVideoSourceInfo original = add(cameraId);
    EXPECT_EQ(removal.applied, QStringList{cameraId});
    const QString firstScene = app.scene().graphId();
    app.window().createSceneBySceneName("{B}");
    add(cameraId);

    QPointer<QWidget> dialog = &open();
    click(*dialog, "NoiceReductionOnOffSwitch");
    EXPECT_EQ(removal.relayed, QStringList{"Denoise=true"});
    click(*dialog, "btnOk");
    dialog = &open(backgroundRemoval);
    EXPECT_TRUE(removal.page && removal.page->isVisible());
    EXPECT_TRUE(shows(find(*dialog, "previewWidget"), QColor(filmed)));
    EXPECT_EQ(removal.editedScene.lock(), app.scene().sdkGraph()) << "and not the one that opened the camera";
    screenshot(*dialog, "background-removal");
    emit removal.onValueChanged(PluginId::BackgroundRemoval, "denoiseOnOff", false);
    EXPECT_FALSE(hasNoiseReduction(cameraId));

    QList<bool> answers;
    const auto answer = [&](bool success) { answers << success; };
    coordinator().onEffectOnOff(PluginId::BackgroundRemoval, "{B}", cameraId, true, answer);
    EXPECT_TRUE(removal.on);
    EXPECT_EQ(removal.requested.sourceId, original.nSourceId);
    EXPECT_TRUE(removal.requested.sub.contains(firstScene)) << "the copy was not resolved";
    EXPECT_TRUE(answers.isEmpty()) << "the plug-in has not acted yet";
    removal.answer(true);
    coordinator().onEffectOnOff("unknown", "{B}", cameraId, true, answer);
    coordinator().onEffectOnOff(PluginId::BackgroundRemoval, "{B}", "unknown", true, answer);
    coordinator().onEffectUpdateSetting("unknown", "{B}", cameraId, QJsonObject(), answer);
    EXPECT_EQ(answers, (QList{true, false, false, false}));
    click(*dialog, "btnOk");
    EXPECT_TRUE(waitFor([&] { return !dialog; }));
}

TEST_F(VideoEffects, AutoFramingExcludesTheZoomAndTellsTheOtherCameraControls)
{
    FakePlugin framing(PluginId::AutoFraming, IPluginInterface::Video);
    FakePlugin advanced(PluginId::AdvancedControls, IPluginInterface::Video);
    add(cameraId);
    framing.on = true;
    emit framing.onStateChanged(PluginId::AutoFraming, true);
    EXPECT_EQ(advanced.relayed, QStringList{"AutoFraming=true"});
    auto& zoom = app.find<QAbstractButton>("dialogForZoom");
    click(zoom);
    EXPECT_FALSE(zoom.isChecked());
    framing.on = false;
    click(zoom);
    EXPECT_TRUE(zoom.isChecked());
    QTest::keyClick(&waitForDialog("DialogZoomSlider"), Qt::Key_Escape);
}

TEST_F(VideoEffects, MarksInThePreviewFollowATurnedSource)
{
    add(cameraId);
    OrderedSourceInfo source = SceneEditor::current().selectedSource().value();
    source.overlayInfo.mFlip = QVXSDK::Graph::FLIP_METHOD_CLOCKWISE;
    ASSERT_TRUE(app.scene().setVideoOverlayInfo(source.nSourceId, source.overlayInfo, cameraId, true));

    QWidget& dialog = open("Keystone Correction");
    click(dialog, "OnOffSwitch");
    const QSize marked = find<PreviewOverlay>(dialog, "DialogKeystonePainter").shape().boundingRect().size();
    EXPECT_GT(marked.height(), marked.width());
    screenshot(dialog, "video-effects-keystone");
    click(dialog, "btnOk");
}

TEST_F(VideoEffects, SuperResolutionKeepsTheShapeOfACamera)
{
    opened(plug("8", "product=1364,formats=YUY2:640x480@30"));
    bus.film("8", 640, 480, {"-f", "lavfi", "-i", "color=gray:s=640x480"});
    QWidget& dialog = open("Super Resolution");
    click(dialog, "SuperResOnOffSwitch");
    require([&] { return visibleText(dialog).contains("In use"); }, "super resolution");
    SdkGraph::waitForAll();
    letRun(300ms);
    QWidget& preview = find(dialog, "previewWidget");
    EXPECT_TRUE(shows(preview, QColor(filmed), {0.15, 0.5}));
    EXPECT_TRUE(shows(preview, Qt::black, {0.05, 0.5})) << "4:3 video does not fill it";
    screenshot(dialog, "super-resolution-4-3");
    click(dialog, "btnOk");
}

} // namespace
