// The video source page in the effect dialog of running cameras.
#include "Doldraven/Manager/Editors/AudioEditor.h"
#include "Doldraven/Util/Settings/DeviceSettingController.h"
#include "Doldraven/mainwindow/tests/CameraWindow.h"
#include <QComboBox>

using namespace journey;
using namespace uitest;

namespace {

// What the recording shows of two cameras. One fills the canvas; the other covers its upper left quarter.
struct RecordedFrame {
    unsigned guestNumber = 0;
    int hostLineWidth = 0; // of the white line, which is always 8 of the camera's own pixels wide
};

std::vector<RecordedFrame> framesOf(const QString& file, QSize canvas)
{
    const unsigned width = canvas.width(), square = width / 2 / 40;
    const std::string size = std::to_string(width) + ":" + std::to_string(square);
    const std::string pixels = vc::harness::outputOf(
        {"ffmpeg", "-v", "error", "-i", file.toStdString(), "-an", "-fps_mode", "passthrough",
         "-filter_complex",
         "split[a][b];[a]crop=" + size + ":0:0[numbers];[b]crop=" + size +
             ":0:" + std::to_string(canvas.height() * 3 / 4) + "[line];[numbers][line]vstack,format=gray",
         "-f", "rawvideo", "-"});
    std::vector<RecordedFrame> frames;
    const std::size_t half = width * square;
    for (std::size_t at = 0; at + 2 * half <= pixels.size(); at += 2 * half) {
        const auto* const numbers = reinterpret_cast<const std::uint8_t*>(&pixels[at]);
        const auto* const line = numbers + half + half / 2;
        frames.push_back({vc::harness::pictureNumber(numbers, width, width / 2),
                          int(std::count_if(line, line + width, [](auto luma) { return luma > 215; }))});
    }
    return frames;
}

class VideoSource : public CameraWindow {
protected:
    void SetUp() override {}

    // With the test pattern, which is the same for all sizes.
    QString plugPattern(const std::string& port, const std::string& description)
    {
        const QString id = plug(port, "vendor=1234,product=000" + port + "," + description);
        bus.command("film " + port);
        return id;
    }

    void openPage() { dialog = &open("Video Source"); }
    QComboBox& list(const char* name) const { return find<QComboBox>(*dialog, name); }
    QStringList entries(const char* name) const
    {
        QStringList texts;
        for (int i = 0; i < list(name).count(); ++i) texts << list(name).itemText(i);
        return texts;
    }
    void choose(const char* name, const QString& text) const
    {
        ASSERT_TRUE(list(name).isEnabled()) << name;
        ASSERT_TRUE(entries(name).contains(text)) << qPrintable(text + " in " + entries(name).join(", "));
        list(name).setCurrentText(text);
    }

    QPointer<QWidget> dialog;
};

} // namespace

TEST_F(VideoSource, ANewModeShowsInTheRecordingWhileTheOtherSourcesGoOn)
{
    const QString guest = plugPattern("7", "name=Guest");
    const QString host =
        plugPattern("8", "name=Host,formats=YUY2:320x180@30+YUY2:1280x720@30/15+MJPG:1920x1080@30");
    CGraphManager& scene = app.scene();
    const QSize canvas = scene.canvasSize();
    const auto sourceId = [&](const QString& id) { return scene.videoSources().value(id).nSourceId; };
    ASSERT_TRUE(scene.addImageToGraph("red", "Red", app.picture(Qt::red)));
    add(host);
    SceneEditor::current().place(host, {{0, 0}, canvas});
    add(guest);
    SceneEditor::current().place(guest, {{0, 0}, canvas / 2});
    SceneEditor::current().select(host);

    openPage();
    EXPECT_EQ(list("cbbSource").currentText(), "Host");
    EXPECT_EQ(entries("cbbFormat"), (QStringList{"YUY2", "MJPG"}));
    choose("cbbFormat", "YUY2");
    EXPECT_EQ(list("cbbResolution").currentText(), "1280*720");
    choose("cbbResolution", "320*180");
    ASSERT_EQ(opened(host).nWidth, 320);

    // The dialog is modal.
    app.find<QAbstractButton>("recordFuncBtn").click();
    waitUntilUsable(app, "recordStopFuncBtn");
    letRun(1500ms);
    const int guestId = sourceId(guest), redId = sourceId("red");
    QElapsedTimer away;
    away.start();
    choose("cbbResolution", "1280*720");
    EXPECT_EQ(entries("cbbFps"), (QStringList{"30 FPS", "15 FPS"}));
    EXPECT_EQ(list("cbbFps").currentText(), "30 FPS");
    EXPECT_EQ(opened(host).nWidth, 1280);
    std::printf("the new mode was open after %lld ms\n", away.elapsed());
    EXPECT_TRUE(waitFor([&] { return bus.state("8").format == "YUYV/1280x720@30:1"; }));
    letRun(1500ms);
    app.find<QAbstractButton>("recordStopFuncBtn").click();
    waitUntilUsable(app, "recordFuncBtn");
    screenshot(*dialog, "video-source");
    EXPECT_EQ(sourceId(guest), guestId);
    EXPECT_EQ(sourceId("red"), redId);
    EXPECT_EQ(scenes().getCurrentVideoDeviceId(), host);

    const auto frames = framesOf(app.recordings().value(0), canvas);
    ASSERT_FALSE(frames.empty());
    unsigned lost = 0, total = 0;
    for (std::size_t i = 1; i < frames.size(); ++i) {
        const unsigned step = (frames[i].guestNumber - frames[i - 1].guestNumber) % 256;
        total += step;
        lost += step > 1 ? step - 1 : 0;
    }
    std::printf("%zu frames; %u of %u frames of the other camera are missing\n", frames.size(), lost, total);
    if (longForm) {
        EXPECT_LE(lost, total / 100);
    }
    EXPECT_NEAR(frames.front().hostLineWidth, 8 * canvas.width() / 320, 6);
    EXPECT_NEAR(frames.back().hostLineWidth, 8 * canvas.width() / 1280, 3);
    click(*dialog, "btnOk");
}

TEST_F(VideoSource, ANewModeKeepsTheLayoutOfEveryScene)
{
    const QString camera = plugPattern("7", "formats=YUY2:640x360@30+YUY2:320x180@30");
    CGraphManager& first = app.scene();
    add(camera);
    ASSERT_TRUE(first.addImageToGraph("front", "Front", app.picture(Qt::red)));
    CGraphManager::OverlayInfo turned;
    turned.mX = 100;
    turned.mSize = {405, 720};
    turned.mFlip = QVXSDK::Graph::FLIP_METHOD_CLOCKWISE;
    ASSERT_TRUE(first.setVideoOverlayInfo(first.videoSources()[camera].nSourceId, turned, camera, true));
    ASSERT_TRUE(first.setDeviceBlurFill(camera));

    app.window().createSceneBySceneName("{B}");
    add(camera);
    ASSERT_TRUE(app.scene().addImageToGraph("front", "Front", app.picture(Qt::red)));
    const SceneEditor edited = SceneEditor::current();
    ASSERT_TRUE(edited.place(camera, {300, 100, 640, 360}) && edited.zoom(camera, 200) &&
                edited.rename(camera, "Speaker") && edited.setHidden(camera, true));

    const auto layout = [&](int cropFactor) {
        QStringList lines;
        for (const CGraphManager* graph : {&first, &app.scene()}) {
            QList<OrderedSourceInfo> sources;
            graph->getOrderedOverlayInfo(sources);
            for (const auto& [overlay, name, id, deviceId, type] : sources)
                lines << QString("%1 at %2,%3 %4x%5, turned %6, alpha %7, crop %8 %9")
                             .arg(deviceId.section(camera, -1), QString::number(overlay.mX))
                             .arg(overlay.mY)
                             .arg(overlay.mSize.mWidth)
                             .arg(overlay.mSize.mHeight)
                             .arg(overlay.mFlip)
                             .arg(overlay.mAlpha)
                             .arg(overlay.mCropLeft * cropFactor / 4) // rounded
                             .arg(overlay.mCropTop * cropFactor / 4);
        }
        return lines.join('\n');
    };
    const QString before = layout(1);
    openPage();
    choose("cbbResolution", "320*180");
    const auto shows320 = [](const CGraphManager& graph, const QString& id) {
        const GraphVideoSourceInfo source = graph.videoSources().value(id);
        return !source.bOpening && !source.bBuildFail && source.nWidth == 320;
    };
    EXPECT_TRUE(waitFor([&] {
        return shows320(first, camera) && shows320(first, FillId::first(camera)) &&
               shows320(app.scene(), camera);
    }));
    EXPECT_EQ(layout(2), before);
    EXPECT_EQ(scenes().getCurrentVideoDeviceId(), camera);
    EXPECT_EQ(edited.nameOf(*edited.selectedSource()), "Speaker");
    click(*dialog, "btnOk");
}

TEST_F(VideoSource, AnotherCameraTakesThePlaceOfTheFirst)
{
    const QString makers = plug("8", "product=7a17,name=Maker,formats=YUY2:640x480@30");
    opened(makers); // the new profile takes it by itself
    CGraphManager& scene = app.scene();
    ASSERT_TRUE(scene.removeDeviceFromGraph(makers, true, true));
    const QString old = plugPattern("7", "name=Webcam");
    add(old);
    ASSERT_TRUE(scene.addImageToGraph("front", "Front", app.picture(Qt::red)));
    const SceneEditor edited = SceneEditor::current();
    ASSERT_TRUE(edited.place(old, {100, 50, 640, 360}));

    openPage();
    click(effectRow(*dialog, "Video Details"));
    const auto& noiseReduction = find<QAbstractButton>(*dialog, "NoiceReductionOnOffSwitch");
    ASSERT_FALSE(noiseReduction.isChecked());
    click(*dialog, "NoiceReductionOnOffSwitch");
    click(effectRow(*dialog, "Video Source"));
    EXPECT_EQ(entries("cbbSource"), (QStringList{"Maker", "Webcam"}));
    choose("cbbSource", "Maker");
    opened(makers);
    EXPECT_TRUE(visibleText(*dialog).contains("Maker"));
    EXPECT_EQ(scenes().getCurrentVideoDeviceId(), makers);
    EXPECT_EQ(SceneEditor::rectOf(*edited.find(makers)), QRect(180, 50, 480, 360));
    EXPECT_EQ(edited.sources().last().strDeviceId, "front");
    EXPECT_FALSE(scene.videoSources().contains(old));
    EXPECT_TRUE(waitFor([&] { return !bus.state("7").busy; }));
    EXPECT_EQ(list("cbbResolution").currentText(), "640*480");
    click(effectRow(*dialog, "Video Details"));
    EXPECT_TRUE(find<QAbstractButton>(*dialog, "NoiceReductionOnOffSwitch").isChecked());

    // Without its camera, the dialog offers the others.
    unplug("8");
    EXPECT_TRUE(waitFor([&] { return list("cbbSource").isVisible(); }));
    EXPECT_EQ(entries("cbbSource"), (QStringList{"Maker", "Webcam"}));
    EXPECT_EQ(list("cbbSource").currentText(), "Maker");
    EXPECT_FALSE(list("cbbFormat").isEnabled());
    EXPECT_TRUE(waitFor([&] { return visibleText(*dialog).contains("not connected"); }));
    screenshot(*dialog, "video-source-missing");
    choose("cbbSource", "Webcam");
    opened(old);
    EXPECT_EQ(SceneEditor::rectOf(*edited.find(old)), QRect(100, 50, 640, 360));
    click(effectRow(*dialog, "Video Details"));
    EXPECT_TRUE(waitFor([&] { return !noiseReduction.isChecked(); })) << "its settings were removed";
    click(*dialog, "btnOk");
}

TEST_F(VideoSource, TheAudioOfAnotherCameraIsMutedLikeThatOfTheFirstUnlessItIsSharedWithAnotherScene)
{
    const QString first = app.scene().graphId(), old = plug("7", "model=18,name=Old");
    opened(old);                                       // the new profile takes it by itself
    std::ignore = scenes().addPairedAudio(first, old); // it may have that, too
    ASSERT_TRUE((AudioEditor{first, idOf("Old")}.setMute(true)));
    const auto replace = [&](const QString& replaced, const QString& name, const QString& camera) {
        ASSERT_TRUE(scenes().setCurrentGraph(first));
        scenes().setCurrentVideoDeviceId(replaced);
        openPage();
        choose("cbbSource", name);
        opened(camera);
        click(*dialog, "btnOk");
        const AudioEditor successor{first, idOf(name)};
        require([&] { return successor.record() && successor.record()->nSourceId >= 0; }, "its audio");
    };
    const QString box = plug("8", "model=18,name=Box");
    replace(old, "Box", box);
    EXPECT_FALSE((AudioEditor{first, idOf("Old")}.record()));
    EXPECT_TRUE((AudioEditor{first, idOf("Box")}.settings().getAudioMute()));

    // The audio of such a card is opened once, and the scenes share its mute.
    const QString shared = plug("9", "model=18,name=Shared");
    app.window().createSceneBySceneName("{B}");
    const AudioEditor elsewhere{"{B}", idOf("Shared")};
    ASSERT_TRUE(elsewhere.add(GRAPH_SOURCE_AUDIO_DEVICE));
    require([&] { return elsewhere.record()->nSourceId >= 0; }, "the card's audio");
    replace(box, "Shared", shared);
    EXPECT_FALSE(elsewhere.settings().getAudioMute());
    EXPECT_FALSE((AudioEditor{first, idOf("Shared")}.settings().getAudioMute()));
}

TEST_F(VideoSource, TheAudioOfACameraNeitherReturnsNorChangesNorStaysByItself)
{
    const QString first = app.scene().graphId(), old = plug("7", "model=18,name=Old");
    opened(old);                                       // the new profile takes it by itself
    std::ignore = scenes().addPairedAudio(first, old); // it may have that, too
    const AudioEditor audio{first, idOf("Old")};
    ASSERT_TRUE(audio.record());

    // Another scene goes on air while the dialog is open.
    ASSERT_TRUE(audio.setLevel(30));
    scenes().setCurrentVideoDeviceId(old);
    openPage();
    app.window().createSceneBySceneName("{B}");
    add(plug("8", "vendor=1234,product=0002,name=Webcam"));
    QTest::keyClick(dialog, Qt::Key_Escape);
    ASSERT_TRUE(audio.record());
    EXPECT_EQ(audio.settings().getAudioLevel(), 30);

    // Removed from a scene that is not edited, as remote control does.
    ASSERT_TRUE(SceneEditor(first).remove(old));
    EXPECT_FALSE(audio.record());

    // The user has removed the audio, and chooses another camera.
    ASSERT_TRUE(scenes().setCurrentGraph(first));
    add(old);
    ASSERT_TRUE(scenes().addPairedAudio(first, old) && audio.remove());
    const QString box = plug("9", "model=18,name=Box");
    openPage();
    choose("cbbSource", "Box");
    opened(box);
    click(*dialog, "btnOk");
    EXPECT_TRUE(app.scene().audioSources().isEmpty()) << "a microphone went live that nobody asked for";
}

TEST_F(VideoSource, DeletingTheSourceThatRecordsACardAsksFirst)
{
    const QString card = plug("7", "product=1364,name=Card"), first = app.scene().graphId();
    opened(card);
    app.window().createSceneBySceneName("{B}");
    EXPECT_TRUE(add(card).bIsCopySource);
    ASSERT_EQ(switchSourceRecording(card, true), 0);
    EXPECT_TRUE(scenes().endsDeviceRecording(card, {first}));
    EXPECT_FALSE(scenes().endsDeviceRecording(card, {"{B}"}));
    ASSERT_TRUE(scenes().setCurrentGraph(first));
    scenes().setCurrentVideoDeviceId(card);
    menuEntry("actionDelete")->trigger();
    QWidget& question = waitForDialog("The recording of this device will stop.");
    click(question, "btnCancel");
    EXPECT_TRUE(scenes().getDeviceRecordState(card).recording);
    ASSERT_EQ(switchSourceRecording(card, false), 0);
}

TEST_F(VideoSource, ACardIsLockedWhileItRecordsByItself)
{
    const QString card =
        plug("7", "product=1364,name=Card,formats=NV12:640x360@30+NV12:1280x720@30+YUY2:640x360@30");
    bus.command("signal 7 640x360p30");
    require([&] { return opened(card).nWidth == 640; }, "the signal's size");
    scenes().setCurrentVideoDeviceId(card);
    openPage();
    EXPECT_EQ(entries("cbbResolution"), QStringList("640*360"));
    EXPECT_EQ(entries("cbbFormat"), (QStringList{"NV12", "YUY2"}));

    ASSERT_EQ(switchSourceRecording(card, true), 0);
    EXPECT_TRUE(waitFor([&] { return !list("cbbFormat").isEnabled(); }));
    EXPECT_FALSE(list("cbbSource").isEnabled());
    screenshot(*dialog, "video-source-locked");
    ASSERT_EQ(switchSourceRecording(card, false), 0);
    EXPECT_TRUE(waitFor([&] { return list("cbbFormat").isEnabled(); }));

    bus.command("signal 7 1280x720p30");
    EXPECT_TRUE(waitFor([&] { return entries("cbbResolution") == QStringList("1280*720"); }));
    click(*dialog, "btnOk");
}
