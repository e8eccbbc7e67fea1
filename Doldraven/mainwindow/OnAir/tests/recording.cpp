// Recording in the real window while scenes change, disks fill up and folders go away.
#include "Doldraven/Manager/CGraphManager.h"
#include "Doldraven/Manager/Output/GraphOutputs.h"
#include "Doldraven/mainwindow/OnAir/OnAir.h"
#include "Doldraven/mainwindow/OnAir/RecordControl.h"
#include "Doldraven/mainwindow/OnAir/tests/Journey.h"
#include "tests/harness/slowdisk.h"
#include "ui/Texts.h"
#include <QApplication>

using namespace journey;
using namespace uitest;
using vc::harness::Media;
using vc::harness::near;

namespace {

GlobalSettingController& settings()
{
    return *GlobalSettingController::getInstance();
}

void fillScene(const RunningApp& app, const QColor& colour)
{
    ASSERT_TRUE(app.scene().addImageToGraph("ImageCapture_0", colour.name(),
                                            app.picture(colour, app.scene().canvasSize())));
}

void waitUntilOnDisk(const QString& file)
{
    require([&] { return QFileInfo(file).size() > 30'000; }, "the file to grow");
}

void expectPlaysToItsEnd(const QString& file, const QColor& colour)
{
    const Media media(file.toStdString());
    EXPECT_GT(media.video().duration, 0.4);
    EXPECT_TRUE(near(frameColours(file).back(), colour.rgb() & 0xFFFFFF));
}

TEST(Recording, FollowsSceneSwitchesWithoutABlackFrame)
{
    const MicrophoneTone tone;
    const RunningApp app(chooseFormat);
    fillScene(app, Qt::red);
    click(app.window(), "btnAddScene");
    fillScene(app, Qt::green);
    letRun(1s);

    const int switches = longForm ? 50 : 6;
    const auto length = longForm ? 30'000ms : 4000ms;
    startRecording(app);
    const RecordControl& control = app.window().onAir().record();
    for (int i = 0; i < switches; ++i) {
        letRun(length * (2 * i + 1) / (2 * switches) - control.elapsedMs() * 1ms);
        clickRow(app.window(), "listWidget", i % 2);
    }
    letRun(length - control.elapsedMs() * 1ms);
    stopRecording(app);

    const QString file = app.recordings().value(0);
    const std::vector<std::uint32_t> colours = frameColours(file);
    int changes = 0;
    for (std::size_t i = 0; i < colours.size(); ++i) {
        ASSERT_TRUE(near(colours[i], 0xFF0000) || near(colours[i], 0x00FF00))
            << "frame " << i << " is " << std::hex << colours[i];
        changes += i > 0 && !near(colours[i], colours[i - 1]);
    }
    const double gapMs = longestToneGapMs(Media(file.toStdString()));
    std::printf("%zu frames, %d switches, longest gap in the tone %.0f ms\n", colours.size(), changes, gapMs);
    EXPECT_GT(changes, 0);
    if (longForm) {
        EXPECT_EQ(changes, switches);
        EXPECT_NEAR(double(colours.size()), 1800, 2);
        EXPECT_LE(gapMs, 20);
    }
}

// With 100 MB left the window's own check ends the file; with nothing left the write may fail first.
class FullDisk : public testing::TestWithParam<int> {};
INSTANTIATE_TEST_SUITE_P(MegabytesLeft, FullDisk, testing::Values(100, 0));

TEST_P(FullDisk, FinishesTheFileAndGoesOnInTheNewFolder)
{
    const SmallDisk disk;
    if (!disk.isMounted()) GTEST_SKIP() << "may not mount";
    const MicrophoneTone tone;
    const RunningApp app(chooseFormat);
    settings().setSnapshotPath(disk.path());
    fillScene(app, Qt::red);
    OnAir& onAir = app.window().onAir();

    startRecording(app);
    const QString firstFile = onAir.record().path();
    QWidget& warning = waitForDialog(uiText("LAB_PC_STORAGE_SPACE_LESS_MIN"));
    EXPECT_FALSE(warning.isModal()) << "the scenes must stay within reach";
    click(warning, "btnCancel");
    waitUntilOnDisk(firstFile);
    disk.leaveFree(GetParam());

    QWidget& question = waitForDialog(uiText("LAB_STORAGE_OF_PC_IS_FULL"));
    EXPECT_FALSE(question.isModal()) << "a stream may go on";
    screenshot(app.window(), "disk-full");
    EXPECT_FALSE(onAir.isActive());
    expectPlaysToItsEnd(firstFile, Qt::red);

    // A folder on the same disk does not help.
    chooseFolder(question, disk.path());
    chooseFolder(waitForDialog(uiText("LAB_STORAGE_OF_PC_IS_FULL")), app.folder());
    waitUntilUsable(app, "recordStopFuncBtn");
    waitUntilOnDisk(onAir.record().path());
    stopRecording(app);
    ASSERT_EQ(app.recordings().size(), 1);
    expectPlaysToItsEnd(app.recordings().first(), Qt::red);
}

TEST(Recording, IsNotReportedAsSavedWhenItsEndCannotBeWritten)
{
    const SmallDisk disk;
    if (!disk.isMounted()) GTEST_SKIP() << "may not mount";
    const MicrophoneTone tone;
    const RunningApp app(chooseFormat);
    settings().setSnapshotPath(disk.path());
    fillScene(app, Qt::red);
    RecordControl& record = app.window().onAir().record();
    startRecording(app);
    waitUntilOnDisk(record.path());

    // No event is processed in between, so the window is already stopping when it learns of the failure.
    disk.leaveFree(0);
    record.finish();

    waitForDialog("could not be saved completely");
    expectPlaysToItsEnd(record.path(), Qt::red);
}

TEST(Recording, IsCompleteAfterASlowDisk)
{
    const RunningApp app(chooseFormat);
    const vc::harness::SlowDisk disk(app.folder().toStdString());
    fillScene(app, Qt::red);
    RecordControl& record = app.window().onAir().record();
    startRecording(app);
    waitUntilOnDisk(record.path());
    emit CSceneManager::singleton()->getOutputGraph()->outputs().recordLostData();
    QWidget& warning = waitForDialog(uiText("LAB_RECORD_DISK_SLOW"));
    EXPECT_FALSE(warning.isModal());
    screenshot(warning, "disk-slow");
    disk.setDelay(1h);
    letRun(1500ms);
    const double recorded = double(record.elapsedMs()) / 1000;

    click(app.window(), "recordStopFuncBtn");
    QWidget& notice = waitForDialog(uiText("LAB_RECORD_STILL_SAVING"));
    EXPECT_FALSE(notice.isModal());
    screenshot(notice, "still-saving");
    disk.setDelay(0ms);
    screenshot(waitForDialog(uiText("LAB_RECORD_GAP").section('\n', 0, 0)), "recording-gap");
    EXPECT_NEAR(Media(record.path().toStdString()).video().duration, recorded, 1);
}

TEST(Recording, SaysWhyItCannotStartOrGoOn)
{
    const RunningApp app;
    const auto expectRefusal = [&](const QString& text) {
        QWidget& dialog = waitForDialog(text);
        EXPECT_FALSE(dialog.isModal());
        screenshot(dialog, "record-refused");
        click(dialog, "btnCancel");
        EXPECT_FALSE(app.window().onAir().isActive());
        EXPECT_FALSE(CSceneManager::singleton()->getOutputGraph()->hasGraph());
    };

    settings().setRecordAudioChannel(0);
    click(app.window(), "recordFuncBtn");
    expectRefusal("could not be started");
    settings().setRecordAudioChannel(2);

    startRecording(app);
    require([&] { return !app.recordings().isEmpty(); }, "the file");
    ASSERT_TRUE(QDir(app.folder()).rename("Vireocast", "moved"));
    expectRefusal(uiText("LAB_CANT_RECORD_AND_SNAPSHOT"));

    startRecording(app);
    const RecordControl& record = app.window().onAir().record();
    require([&] { return !app.recordings().isEmpty(); }, "the next file");
    const QSignalSpy checked(&record, &RecordControl::remainingTimeChanged);
    require([&] { return checked.count() > 1; }, "a look at the file");
    ASSERT_TRUE(QFile::remove(record.path()));
    expectRefusal("could not be saved completely");

    settings().setSnapshotPath("/proc/none");
    for (const char* button : {"snapShotButton", "recordFuncBtn"}) {
        click(app.window(), button);
        expectRefusal("Files cannot be saved");
    }
}

TEST(Recording, FinishAllOvertakesAStartAtAnyPoint)
{
    const RunningApp app;
    OnAir& onAir = app.window().onAir();
    for (const auto delay : {0ms, 2ms, 10ms, 30ms, 100ms}) {
        click(app.window(), "recordFuncBtn");
        if (delay > 0ms) letRun(delay);
        bool finished = false;
        onAir.finishAll([&] { finished = true; });
        require([&] { return finished; }, "finishAll");
        letRun(50ms);
        EXPECT_FALSE(onAir.isActive());
        EXPECT_FALSE(CSceneManager::singleton()->getOutputGraph()->hasGraph());
        EXPECT_EQ(QApplication::activeModalWidget(), nullptr);
    }
    for (const QString& file : app.recordings()) EXPECT_NO_THROW(Media(file.toStdString()).video());
}

TEST(Snapshot, SavesTheSceneOnAir)
{
    const RunningApp app;
    fillScene(app, Qt::blue);
    require([&] { return near(grab(app.find("screenWidget")).pixel(50, 50) & 0xFFFFFF, 0x0000FF); },
            "the scene");
    click(app.window(), "snapShotButton");
    waitForDialog(uiText("LAB_TXT_SAVE_PATH"));
    screenshot(app.window(), "snapshot-notice");

    const QFileInfoList files = QDir(app.folder() + "/Vireocast").entryInfoList({"*.png"});
    ASSERT_EQ(files.size(), 1);
    const QImage image(files.first().filePath());
    EXPECT_EQ(image.size(), app.scene().canvasSize());
    EXPECT_EQ(image.pixelColor(image.rect().center()), QColor(Qt::blue));
}

} // namespace
