// The output modes and the tools around the preview, judged by the screen and by the recorded files.
#include "Doldraven/Manager/DeviceManager.h"
#include "Doldraven/Manager/Editors/SceneEditor.h"
#include "Doldraven/Manager/Graph/SourceEvents.h"
#include "Doldraven/mainwindow/OnAir/OnAir.h"
#include "Doldraven/mainwindow/OnAir/StreamControl.h"
#include "Doldraven/mainwindow/OnAir/tests/Journey.h"
#include "tests/harness/camera.h"
#include "ui/Texts.h"
#include <QAction>
#include <QApplication>
#include <QCheckBox>
#include <QComboBox>
#include <QContextMenuEvent>
#include <QDir>
#include <QListWidget>
#include <QPainter>
#include <QScreen>
#include <QSlider>

using namespace journey;
using namespace uitest;
using vc::harness::Cameras;
using vc::harness::Media;

namespace {

// Each test plugs in what it needs.
struct NoCameraAtFirst : testing::Environment {
    void SetUp() override { Cameras().unplug("2"); }
};
const auto* const noCamera = testing::AddGlobalTestEnvironment(new NoCameraAtFirst);

class PluggedCamera {
public:
    explicit PluggedCamera(const QString& port = "2",
                           const QString& kind = "vendor=1234,formats=YUY2:1280x720@30")
        : m_port(port)
    {
        Cameras().plug(
            QString("port=%1,serial=S%1,name=Camera %1,microphone=0,%2").arg(port, kind).toStdString());
        require([&] { return !id().isEmpty(); }, "the camera");
    }
    ~PluggedCamera()
    {
        Cameras().unplug(m_port.toStdString());
        EXPECT_TRUE(waitFor([&] { return id().isEmpty(); }));
    }

    QString id() const
    {
        for (const VideoDeviceInfo& camera : DeviceManager::singleton()->getAllVideoDeviceList())
            if (camera.strName.contains("Camera " + m_port)) return camera.strId;
        return {};
    }

    void showIn(const RunningApp& app) const
    {
        app.scene().addDeviceToGraph(id()); // does nothing when the scene has it
        require(
            [&] {
                const auto sources = app.scene().videoSources();
                return sources.contains(id()) && !sources[id()].bOpening && !sources[id()].bBuildFail;
            },
            "the camera's source");
        SceneEditor::current().select(id());
    }

private:
    const QString m_port;
};

void chooseMode(const RunningApp& app, const char* button, ProfileUiMode mode)
{
    waitUntilUsable(app, button);
    click(app.window(), button);
    require(
        [&] {
            return GlobalSettingController::getInstance()->getCurrentProfile() == BUILT_IN_PROFILES[mode] &&
                   app.window().areScenesLoaded() && !app.find("loadingOverlay").isVisible();
        },
        "the mode");
}

QWidget& openPopup(const RunningApp& app, const char* tool, const char* popup)
{
    waitUntilUsable(app, tool);
    click(app.window(), tool);
    return waitForDialog(popup);
}

QWidget& previewWindow()
{
    for (QWidget* window : QApplication::topLevelWidgets())
        if (window->objectName() == "PreviewWindow") return *window;
    throw std::runtime_error("There is no preview window");
}

QStringList savedFiles(const RunningApp& app, const QString& pattern)
{
    const QDir folder(app.folder() + "/Vireocast");
    QStringList paths;
    for (const QString& name : folder.entryList({pattern})) paths << folder.filePath(name);
    return paths;
}

bool recordsByItself(const PluggedCamera& camera)
{
    return CSceneManager::singleton()->getDeviceRecordState(camera.id()).recording;
}

// Selecting a source brings up its bar.
QWidget& barButton(const RunningApp& app, const PluggedCamera& camera, const char* bar)
{
    for (const QString& id : {QString(), camera.id()}) SceneEditor::current().select(id);
    return find(find(app.find("screenWidget"), bar), "btnDeviceRecord");
}

void answer(const QString& text, const char* button, const char* screenshotName)
{
    QWidget& box = waitForDialog(text);
    screenshot(box, screenshotName);
    click(box, button);
}

TEST(Modes, DualRecordsBothProgramsWithSoundAndEditsTheClickedOne)
{
    const RunningApp app(chooseFormat);
    EXPECT_FALSE(app.find("rbDual").isVisible()) << "no device supports it";
    const PluggedCamera camera;
    chooseMode(app, "rbDual", PROFILE_DUAL);
    EXPECT_FALSE(app.find("cbModeSwitch").isVisible());

    QWidget& portrait = app.find("screenWidget_V");
    const auto& edited = app.find<QLabel>("labelTwinName");
    EXPECT_EQ(edited.text(), uiText("LAB_COMPUTER_LIVE"));
    click(portrait);
    EXPECT_TRUE(waitFor([&] { return edited.text() == uiText("LAB_MOBILE_LIVE"); }));
    const SceneEditor twin = SceneEditor::current();
    for (const OrderedSourceInfo& source : twin.sources()) twin.remove(source.strDeviceId);
    ASSERT_TRUE(twin.graph()->addImageToGraph("ImageCapture_0", "Blue", app.picture(Qt::blue, {720, 1280})));
    EXPECT_TRUE(shows(portrait, Qt::blue));
    click(app.find("screenWidget"));
    EXPECT_EQ(SceneEditor::current().graph(), &app.scene());
    EXPECT_FALSE(SceneEditor::current().find("ImageCapture_0"));

    const MicrophoneTone tone;
    startRecording(app);
    const PluggedCamera second("3");
    letRun(1500ms);
    EXPECT_FALSE(app.find("rbVoice").isEnabled()) << "a new device unlocked the modes";
    click(portrait);
    screenshot(app.window(), "mode-dual");
    stopRecording(app);

    const QStringList files = savedFiles(app, "*.mp4");
    ASSERT_EQ(files.size(), 2);
    for (const QString& file : files) {
        const Media media(file.toStdString());
        const QSize wide = app.scene().canvasSize();
        EXPECT_EQ(QSize(media.video().width, media.video().height),
                  file.contains("_vertical") ? wide.transposed() : wide);
        EXPECT_GT(media.level(toneHz), toneDb - 10) << file.toStdString();
    }
}

TEST(Modes, DualKeepsTheAudioOfACameraAsLongAsOneHalfShowsIt)
{
    const RunningApp app;
    const PluggedCamera card("5", "model=18,microphone=1,formats=YUY2:1280x720@30");
    chooseMode(app, "rbDual", PROFILE_DUAL);
    card.showIn(app);
    CSceneManager* const scenes = CSceneManager::singleton();
    const SceneEditor wide(app.scene().graphId()), upright(GraphId::toVertical(wide.graphId()));
    upright.graph()->addDeviceToGraph(card.id()); // these two do nothing where a new profile has done it
    std::ignore = scenes->addPairedAudio(wide.graphId(), card.id());
    ASSERT_EQ(app.scene().audioSources().size(), 1);
    ASSERT_TRUE(wide.remove(card.id()));
    EXPECT_EQ(app.scene().audioSources().size(), 1);
    ASSERT_TRUE(upright.remove(card.id()));
    EXPECT_EQ(app.scene().audioSources().size(), 0) << "it is still on air";
}

TEST(Modes, VoiceRecordsASceneSourceThatIsAddedDuringTheRecording)
{
    const RunningApp app;
    chooseMode(app, "rbVoice", PROFILE_VOICE);
    const vc::harness::Process tone({"sound", "play", "speaker", "440", "-12", "600"});
    startRecording(app);

    const QSignalSpy levels(SourceEvents::singleton(), &SourceEvents::audioLevels);
    ASSERT_TRUE(app.scene().addAudioSinkDeviceToGraph(DefaultSpeakerId));
    const auto isSpeaker = [](const QVariantList& call) { return call[1] == DefaultSpeakerId; };
    require([&] { return std::ranges::count_if(levels, isSpeaker) >= 15; }, "the speaker's audio");
    stopRecording(app);
    EXPECT_GT(Media(savedFiles(app, "*.mp3").value(0).toStdString()).level(440), -35);
}

TEST(Modes, VoiceRecordsSoundAloneAndItsRingsFollowIt)
{
    const RunningApp app;
    chooseMode(app, "rbVoice", PROFILE_VOICE);
    for (const char* name :
         {"screenWidget", "streamFuncBtn", "snapShotButton", "btnAddSource", "cbGridLineSwitch"})
        EXPECT_FALSE(app.find(name).isVisible()) << name;
    GlobalSettingController::getInstance()->setRecordVideoFormat("AV1"); // needs a card, but not in this mode

    const MicrophoneTone tone;
    startRecording(app);
    const auto showsPink = [&] {
        const QImage image = grab(app.find("voiceWaveform"));
        for (int x = 0; x < image.width(); ++x)
            if (const QRgb pixel = image.pixel(x, image.height() / 2); qRed(pixel) > qGreen(pixel) + 20)
                return true;
        return false;
    };
    EXPECT_TRUE(waitFor(showsPink));
    screenshot(app.window(), "mode-voice");
    stopRecording(app);

    const QStringList files = savedFiles(app, "*.mp3");
    ASSERT_EQ(files.size(), 1);
    const Media media(files.first().toStdString());
    EXPECT_EQ(media.streams().size(), 1);
    EXPECT_GT(media.level(toneHz), toneDb - 10);
}

TEST(Modes, ASceneGoesOnAirWhenTheMouseButtonIsReleased)
{
    const RunningApp app;
    app.addScenes({Qt::red, Qt::green});
    const QStringList ids = app.sceneIds();
    const auto& strip = app.find<QListWidget>("listWidget");
    const QPoint first = strip.visualItemRect(strip.item(0)).center();
    QTest::mousePress(strip.viewport(), Qt::LeftButton, {}, first);
    EXPECT_EQ(app.scene().graphId(), ids[1]) << "it may only be dragged to another place";
    QTest::mouseRelease(strip.viewport(), Qt::LeftButton, {}, first);
    EXPECT_EQ(app.scene().graphId(), ids[0]);
}

TEST(Modes, DirectorEditsOffAirUntilTheTransition)
{
    const RunningApp app;
    app.addScenes({Qt::red, Qt::green, Qt::blue});
    const QStringList ids = app.sceneIds();
    QWidget &edit = app.find("previewWidget"), &program = app.find("screenWidget");
    click(app.window(), "cbModeSwitch");
    waitForDialog("DialogInstructions").close();
    const QString editTitle = uiText("LAB_EDIT_SCREEN");
    EXPECT_FALSE(visibleText(app.find("hWidgetForDirect")).contains(editTitle))
        << "the audience sees changes";

    clickRow(app.window(), "listWidget", 0);
    EXPECT_TRUE(shows(edit, Qt::red) && shows(program, Qt::blue));
    EXPECT_TRUE(visibleText(app.find("hWidgetForDirect")).contains(editTitle));
    const auto& strip = app.find<QListWidget>("listWidget");
    const auto isMarked = [&](int row) {
        return find(*strip.itemWidget(strip.item(row)), "sceneOnAir").isVisible();
    };
    EXPECT_TRUE(!isMarked(0) && isMarked(2));
    screenshot(app.window(), "mode-director");
    click(app.window(), "cbDirectorSwitching");
    QTest::mouseDClick(&app.find("cbDirectorSwitching"), Qt::LeftButton);
    EXPECT_TRUE(shows(edit, Qt::blue) && shows(program, Qt::red)) << "a second click took it off the air";
    EXPECT_TRUE(isMarked(0) && !isMarked(2));
    app.reload();
    EXPECT_TRUE(shows(edit, Qt::blue) && shows(program, Qt::red));

    ASSERT_TRUE(app.window().removeSceneBySceneId(ids[0]));
    EXPECT_TRUE(shows(program, Qt::green)) << "the edited scene may not be ready";
    EXPECT_TRUE(shows(edit, Qt::blue));
    EXPECT_EQ(SceneEditor::current().graphId(), ids[2]);
    click(app.window(), "cbModeSwitch");
    EXPECT_EQ(app.scene().graphId(), ids[1]) << "leaving director mode changed the program";
    EXPECT_FALSE(isMarked(0)) << "the frame marks it";
    EXPECT_EQ(SceneEditor::current().graph(), &app.scene());
    click(app.window(), "cbModeSwitch");
    EXPECT_EQ(QApplication::activeModalWidget(), nullptr) << "the instructions appear once";
}

TEST(Modes, DirectorPutsNothingOnAirUnasked)
{
    const RunningApp app;
    app.addScenes({Qt::red, Qt::green, Qt::blue});
    const QStringList ids = app.sceneIds();
    GlobalSettingController::getInstance()->setShowInstructionsDialog(false);
    click(app.window(), "cbModeSwitch");
    clickRow(app.window(), "listWidget", 1);
    ASSERT_TRUE(app.window().removeSceneBySceneId(ids[1]));
    EXPECT_EQ(app.scene().graphId(), ids[2]);
    EXPECT_EQ(SceneEditor::current().graphId(), ids[0]) << "the scene on air was opened for editing";

    // The mode was opened without a camera, and takes the first of the maker's while it is still empty.
    const PluggedCamera late("3", "product=7a17,formats=YUY2:1280x720@30");
    letRun(1s);
    EXPECT_FALSE(app.scene().videoSources().contains(late.id()));
}

TEST(Modes, DetachedPreviewFollowsTheProgramAndGivesTheWindowBack)
{
    const RunningApp app;
    app.addScenes({Qt::red, Qt::green});
    click(app.window(), "btnPreviewWindow");
    QWidget& preview = previewWindow();
    EXPECT_TRUE(shows(preview, Qt::green));
    app.window().setCurrentSceneBySceneId(app.sceneIds().first());
    EXPECT_TRUE(shows(preview, Qt::red));
    app.reload();
    EXPECT_TRUE(shows(preview, Qt::red));

    const QSize size = preview.size();
    click(app.window(), "btnFullScreen");
    require([&] { return preview.size() == preview.screen()->size(); }, "full screen");
    QTest::keyClick(&preview, Qt::Key_Escape);
    EXPECT_TRUE(waitFor([&] { return preview.size() == size; })) << "it was a window before";
    EXPECT_TRUE(preview.isVisible() && app.window().isVisible());
    EXPECT_TRUE(shows(preview, Qt::red));
    QTest::keyClick(&preview, Qt::Key_Escape);
    EXPECT_FALSE(preview.isVisible());
    letRun(500ms); // the window manager clears the state of a window that it has just closed

    const std::function<void()> waysToClose[] = {
        [&] { preview.close(); }, [&] { QTest::keyClick(&preview, Qt::Key_Escape); },
        [&] { QTest::mouseDClick(&find(preview, "previewArea"), Qt::LeftButton); }};
    for (const auto& close : waysToClose) {
        click(app.window(), "btnFullScreen");
        require([&] { return preview.size() == preview.screen()->size(); }, "full screen");
        EXPECT_TRUE(shows(preview, Qt::red));
        EXPECT_FALSE(app.window().isVisible());
        close();
        EXPECT_FALSE(preview.isVisible());
        ASSERT_TRUE(QTest::qWaitForWindowExposed(&app.window(), 60'000));
        EXPECT_TRUE(shows(app.find("screenWidget"), Qt::red));
    }

    click(app.window(), "btnPreviewWindow");
    chooseMode(app, "rbVoice", PROFILE_VOICE);
    EXPECT_FALSE(preview.isVisible());
}

TEST(Modes, HdrSwitchRebuildsTheScenesAndKeepsThePicture)
{
    const RunningApp app;
    app.addScenes({Qt::black, Qt::blue});
    auto& hdr = app.find<QCheckBox>("cbOpenHdr");
    for (const bool on : {true, false}) {
        hdr.setEnabled(true); // stands in for a graphics card with an HDR encoder
        click(hdr);
        require([&] { return !QApplication::activeModalWidget(); }, "the end of the switch");
        EXPECT_EQ(hdr.isChecked(), on);
        EXPECT_EQ(CSceneManager::singleton()->isMainGraphHdr(), on);
        EXPECT_TRUE(waitFor([&] {
            const QImage image = grab(app.find("screenWidget"));
            const QRgb pixel = image.pixel(image.rect().center());
            return qBlue(pixel) > qGreen(pixel) + 30;
        }));
        if (!on) continue;
        ASSERT_TRUE(app.window().onAir().stream().startStream("rtmp://localhost/live", "key"));
        answer(uiText("LAB_STREAM_NO_HDR"), "btnCancel", "stream-hdr");
    }
}

TEST(DeviceRecording, IsEndedOnlyAfterAQuestionAndKeepsItsFile)
{
    const RunningApp app;
    const PluggedCamera card("3", "model=16,formats=YUY2:1280x720@30");
    const auto askForHdr = [&] {
        app.find("cbOpenHdr").setEnabled(true); // stands in for a graphics card with an HDR encoder
        click(app.window(), "cbOpenHdr");
    };
    const auto deleteSource = [&] { QTest::keyClick(&app.find("listSources"), Qt::Key_Delete); };
    const auto deleteScene = [&] {
        const auto& strip = app.find<QListWidget>("listWidget");
        QWidget* const row = strip.itemWidget(strip.currentItem());
        QContextMenuEvent event(QContextMenuEvent::Mouse, {}, row->mapToGlobal(QPoint()));
        QApplication::sendEvent(row, &event);
        find<QAction>(*row, "actionDeleteScene").trigger();
        QApplication::activePopupWidget()->close();
    };
    const struct {
        const char* name;
        std::function<void()> request;
        QString question;
    } ends[] = {{"end-by-source", deleteSource, uiText("LAB_DELETE_ENDS_RECORDING")},
                {"end-by-scene", deleteScene, uiText("LAB_DELET_SCENE_WILL_STOP_SD_RECORD")},
                {"end-by-hdr", askForHdr, uiText("LAB_VRR_RECORD")}};

    card.showIn(app);
    SceneEditor::current().remove(card.id());
    ASSERT_TRUE(app.window().createSceneBySceneName("second"));
    for (const auto& [name, request, question] : ends) {
        SCOPED_TRACE(name);
        card.showIn(app);
        QWidget& record = barButton(app, card, "widgetSourceToolBar");
        require([&] { return record.isEnabled(); }, "the bar");
        click(barButton(app, card, "widgetSourceToolBar"));
        require([&] { return recordsByItself(card); }, "the source recording");
        request();
        answer(question, "btnCancel", name);
        {
            const ModalAnswer stay("btnCancel");
            ASSERT_FALSE(app.window().close()) << "the program quits without asking";
        }
        letRun(1s);
        EXPECT_TRUE(recordsByItself(card));
        EXPECT_FALSE(app.find<QCheckBox>("cbOpenHdr").isChecked());

        request();
        answer(question, "btnRed", name);
        waitUntilUsable(app, "rbVertical");
        EXPECT_FALSE(recordsByItself(card));
    }
    require([&] { return !QApplication::activeModalWidget(); }, "the end of the switch");
    askForHdr();
    require([&] { return !QApplication::activeModalWidget(); }, "the switch back");

    const QStringList files = savedFiles(app, "SourceRecord_*.mp4");
    EXPECT_EQ(files.size(), 3);
    for (const QString& file : files) EXPECT_GT(Media(file.toStdString()).video().frames, 0);
}

TEST(DeviceRecording, TheBarsSayWhyTheyDoNotRecord)
{
    const RunningApp app;
    auto* const settings = GlobalSettingController::getInstance();
    {
        const PluggedCamera card("3", "model=16,formats=YUY2:1280x720@30");
        card.showIn(app);
        settings->setSnapshotPath(app.picture(Qt::red)); // a file, not a folder
        click(barButton(app, card, "widgetSourceToolBar"));
        answer(uiText("LAB_CANT_RECORD_AND_SNAPSHOT"), "btnCancel", "bar-no-folder");

        settings->setSnapshotPath(app.folder() + "/first/Videos"); // the recording creates it
        letRun(1500ms);                                            // for the look at the free space
        for (const bool on : {true, false}) {
            require([&] { return barButton(app, card, "widgetSourceToolBar").isEnabled(); }, "the bar");
            click(barButton(app, card, "widgetSourceToolBar"));
            require([&] { return recordsByItself(card) == on; }, on ? "the recording" : "its end");
            if (on) letRun(1s); // without a frame there is no file
        }
        settings->setSnapshotPath(app.folder());
        SceneEditor::current().remove(card.id());
    }

    const PluggedCamera recorder("4", "product=1806,formats=H264:640x360@30");
    recorder.showIn(app);
    const auto button = [&]() -> QWidget& { return barButton(app, recorder, "WidgetTk208ToolBar"); };
    const std::pair<const char*, const char*> problems[] = {{"none", "LAB_BAR_NO_CARD"},
                                                            {"unformatted", "LAB_BAR_CARD_FORMAT"}};
    for (const auto& [state, textId] : problems) {
        Cameras().command(std::string("card 4 ") + state);
        require([&] { return visibleText(*button().parentWidget()).contains(uiText(textId)); }, textId);
        EXPECT_FALSE(button().isEnabled());
        screenshot(app.window(), QString("bar-card-") + state);
    }

    Cameras().command("card 4 ready 60000");
    require([&] { return button().isEnabled(); }, "the card");
    settings->setShowSyncDeviceRecordMsg(false);
    settings->setIsSyncDeviceRecord(true);
    startRecording(app);
    require([&] { return button().property("synchronised").toBool(); }, "the synchronised icon");
    EXPECT_FALSE(button().isEnabled());
    letRun(100ms);
    screenshot(app.window(), "bar-synchronised");
    stopRecording(app);
    require([&] { return !recordsByItself(recorder) && button().isEnabled(); }, "the card to stop");
}

TEST(PreviewTools, TransformTurnsAndMirrorsAndSurvivesAReload)
{
    const RunningApp app;
    QImage quarters(1280, 720, QImage::Format_RGB32);
    quarters.fill(Qt::white);
    QPainter(&quarters).fillRect(0, 0, 640, 360, Qt::blue);
    const QString path = app.folder() + "/quarters.png";
    ASSERT_TRUE(quarters.save(path) && app.scene().addImageToGraph("ImageCapture_0", "Quarters", path));
    SceneEditor::current().select("ImageCapture_0");
    QWidget& screen = app.find("screenWidget");

    QWidget& popup = openPopup(app, "videoSettingCheckBox", "DialogVideoControl");
    const std::pair<const char*, QPointF> steps[] = {
        {"pushButtonFlipHorizontal", {0.6, 0.4}}, {"pushButtonRotateRight", {0.6, 0.6}},
        {"pushButtonFlipHorizontal", {0.4, 0.6}}, {"pushButtonRotateLeft", {0.6, 0.6}},
        {"pushButtonFlipVertical", {0.6, 0.4}},   {"pushButtonRestore", {0.05, 0.45}},
        {"pushButtonRotateLeft", {0.4, 0.6}}};
    for (const auto& [button, bluePoint] : steps) {
        click(popup, button);
        EXPECT_TRUE(shows(screen, Qt::blue, bluePoint)) << button;
    }
    popup.close();
    EXPECT_FALSE(app.find<QCheckBox>("videoSettingCheckBox").isChecked());
    app.reload();
    EXPECT_TRUE(shows(screen, Qt::blue, {0.4, 0.6}));
}

TEST(PreviewTools, ZoomsAndPansACameraInsideItsFrame)
{
    const RunningApp app;
    const PluggedCamera camera;
    camera.showIn(app);
    const auto overlay = [] { return SceneEditor::current().selectedSource()->overlayInfo; };
    const auto whole = overlay();

    QWidget& zoom = openPopup(app, "dialogForZoom", "DialogZoomSlider");
    find<QSlider>(zoom, "zoomSlider").setValue(200);
    EXPECT_EQ(overlay().mCropLeft, 320);
    zoom.close();

    click(openPopup(app, "dragModeCheckBox", "DialogMoveTypeSelectWidget"), "btnInner");
    QWidget& screen = app.find("screenWidget");
    drag(screen, screen.rect().center(), screen.rect().center() + QPoint(40, 0));
    EXPECT_LT(overlay().mCropLeft, 320);
    EXPECT_EQ(overlay().mX, whole.mX);

    QWidget& moveType = openPopup(app, "dragModeCheckBox", "DialogMoveTypeSelectWidget");
    click(moveType, "restoreButton");
    EXPECT_EQ(overlay(), whole);
    click(moveType, "btnOutter");
    EXPECT_FALSE(app.find<QCheckBox>("dragModeCheckBox").isChecked());
}

TEST(PreviewTools, FillModesNeedATurnedCameraAndLeaveNothingBehind)
{
    const RunningApp app;
    const PluggedCamera camera;
    camera.showIn(app);
    require([&] { return app.find("cbbFillModeCtrl").isVisible(); }, "the vertical-fit tool");
    EXPECT_FALSE(app.find("cbbFillModeCtrl").isEnabled());
    QWidget& transform = openPopup(app, "videoSettingCheckBox", "DialogVideoControl");
    click(transform, "pushButtonRotateRight");
    transform.close();
    const SceneEditor scene = SceneEditor::current();
    const QRect turned = SceneEditor::rectOf(*scene.selectedSource());

    QWidget& popup = openPopup(app, "cbbFillModeCtrl", "DialogFillModeControl");
    auto& mode = find<QComboBox>(popup, "cbbFillMode");
    for (const int index : {1, 2, 3}) {
        mode.setCurrentIndex(index);
        EXPECT_EQ(scene.sources().size(), index);
        EXPECT_EQ(scene.sources().last().strDeviceId, camera.id()) << "the camera is in front of its copies";
        EXPECT_FALSE(app.find("dialogForZoom").isEnabled());
    }
    scene.setHidden(camera.id(), true);
    EXPECT_TRUE(std::ranges::all_of(scene.sources(), SceneEditor::isHidden));
    scene.setHidden(camera.id(), false);

    mode.setCurrentIndex(0);
    popup.close();
    ASSERT_EQ(scene.sources().size(), 1);
    EXPECT_EQ(SceneEditor::rectOf(scene.sources().first()), turned);
    EXPECT_EQ(scene.sources().first().overlayInfo.mCropLeft, 0);
    EXPECT_TRUE(app.find("dialogForZoom").isEnabled());
}

TEST(PreviewTools, AddsAWebcamByClicksAndRecordsACardFromItsBar)
{
    const RunningApp app;
    const PluggedCamera card("3", "model=16,formats=YUY2:1280x720@30");
    card.showIn(app);
    click(app.window(), "btnAddSource");
    QWidget& dialog = waitForDialog("DialogAddVideoSourceWindow");
    clickRow(dialog, "listSourceKinds", 0);
    EXPECT_FALSE(find(dialog, "btnOk").isEnabled()) << "the only camera is in the scene";
    // What the program itself offers to others, under a name that the user has chosen.
    GlobalSettingController::getInstance()->setVirtualCamName("Camera 5");
    const PluggedCamera own("5");
    const PluggedCamera webcam;
    require([&] { return find<QListWidget>(dialog, "listCameras").count() == 2; }, "the webcam's row");
    clickRow(dialog, "listCameras", 1);
    screenshot(dialog, "add-camera");
    click(dialog, "btnOk");
    EXPECT_TRUE(SceneEditor::current().find(webcam.id()));

    QWidget& screen = app.find("screenWidget");
    const auto clickRecord = [&] {
        for (const QString& id : {QString(), card.id()}) SceneEditor::current().select(id);
        click(find(screen, "widgetSourceToolBar"), "btnDeviceRecord");
    };
    clickRecord();
    require([&] { return !app.find("rbVertical").isEnabled(); }, "the modes to be locked");
    QWidget& button = find(find(screen, "widgetSourceToolBar"), "btnDeviceRecord");
    require([&] { return button.isEnabled(); }, "the start");
    QTest::mouseDClick(&button, Qt::LeftButton);
    QTest::mouseRelease(&button, Qt::LeftButton);
    EXPECT_TRUE(recordsByItself(card)) << "the second click of a double click has ended it";
    letRun(1500ms);
    clickRecord();
    waitUntilUsable(app, "rbVertical");
    require([&] { return find(find(screen, "widgetSourceToolBar"), "btnDeviceRecord").isEnabled(); },
            "the end of the file");
    const QStringList files = savedFiles(app, "SourceRecord_*.mp4");
    ASSERT_EQ(files.size(), 1);
    EXPECT_GT(Media(files.first().toStdString()).video().frames, 0);
}

} // namespace
