// Streaming from the real window to a local RTMP server that goes away and comes back.
#include "Doldraven/UiController/Settings/DialogAboutSetting.h"
#include "Doldraven/mainwindow/OnAir/OnAir.h"
#include "Doldraven/mainwindow/OnAir/RecordControl.h"
#include "Doldraven/mainwindow/OnAir/StreamControl.h"
#include "Doldraven/mainwindow/OnAir/tests/Journey.h"
#include "tests/harness/rtmp.h"
#include "tests/harness/rtmptags.h"
#include "ui/MessageDialog.h"
#include "ui/Texts.h"
#include <QComboBox>
#include <QElapsedTimer>
#include <QTableWidget>

using namespace journey;
using namespace uitest;
using vc::harness::Media;
using vc::harness::near;
using vc::harness::RtmpServer;

namespace {

QString urlOf(const RtmpServer& server)
{
    return QString::fromStdString(server.url());
}

// The name is also the id and the stream key.
void storeTarget(const QString& name, const QString& url, const QString& resolution = "640x360",
                 const QString& format = "H.264")
{
    GlobalSettingController::getInstance()->setStreamProfileInfo2(name, CDN_RTMP, name, url, name, 800,
                                                                  resolution, 30, format);
}

// Without a target, the stream button leads to the page on which one is added.
void enterTarget(const RunningApp& app, const QString& url)
{
    click(app.window(), "streamFuncBtn");
    QWidget& page = *app.window().ensureAboutSettingWindow();
    ModalAnswer onPage([&](QWidget&) {
        ModalAnswer editor([&](QWidget& form) {
            type(form, "lineEditChannel", "Studio");
            type(form, "lineEditUrl", url);
            type(form, "lineEditKey", "show");
            type(form, "lineEditBitrate", "2500");
            find<QComboBox>(form, "cbResolution").setCurrentText("1280x720");
            find<QComboBox>(form, "cbFps").setCurrentText("30");
            click(form, "btnOk");
        });
        click(page, "btnAdd");
        require([&] { return editor.answered(); }, "the target editor");
    });
    ASSERT_TRUE(onPage.wait());
    click(page, "btnQuit");
}

void goLive(const RunningApp& app)
{
    click(app.window(), "streamFuncBtn");
    QWidget& confirmation = waitForDialog(uiText("LAB_STREAM_SET"));
    screenshot(confirmation, "stream-confirmation");
    click(confirmation, "btnRed");
}

void waitForLight(const RunningApp& app, const char* cssClass)
{
    const QWidget& light = app.find("btnStreamInfo");
    require([&] { return light.isVisible() && light.property("cssClass") == cssClass; }, cssClass);
}

QStringList rowOf(const QWidget& dialog, int row)
{
    const auto& table = find<QTableWidget>(dialog, "tableWidget");
    QStringList cells;
    for (int column = 0; column < table.columnCount(); ++column)
        cells << (table.item(row, column) ? table.item(row, column)->text() : QString());
    return cells;
}

TEST(Streaming, ReturnsAfterTheServerDoesAndLeavesTheRecordingWhole)
{
    RtmpServer server;
    const MicrophoneTone tone;
    const RunningApp app(chooseFormat);
    app.scene().addImageToGraph("ImageCapture_0", "Red", app.picture(Qt::red, app.scene().canvasSize()));
    OnAir& onAir = app.window().onAir();
    enterTarget(app, urlOf(server));

    startRecording(app);
    goLive(app);
    require([&] { return server.recorded("show") > 600'000; }, "the stream");
    waitForLight(app, "GreenLight");
    screenshot(app.window(), "on-air");
    const QPoint pausePlace = app.find("recordPlayPauseCb").mapToGlobal(QPoint());

    const QPointer question = MessageDialog::ask(&app.window(), "Delete Scene", "Delete it?");
    server.stop();
    QWidget& status = waitForDialog("streamStatusDialog");
    screenshot(app.window(), "stream-interrupted-question");
    EXPECT_FALSE(status.geometry().intersects(question->geometry())) << "an Enter key would answer it unseen";
    question->reject();
    EXPECT_EQ(rowOf(status, 0), (QStringList{"RTMP", "Studio", uiText("LAB_STREAM_FAIL2_Q")}));
    EXPECT_TRUE(visibleText(status).contains(uiText("LAB_STREAM_RECONNECTING")));
    waitForLight(app, "RedLight");
    screenshot(app.window(), "stream-interrupted");
    EXPECT_EQ(app.find("recordPlayPauseCb").mapToGlobal(QPoint()), pausePlace) << "a click would stop it";
    EXPECT_FALSE(status.isModal());
    EXPECT_TRUE(onAir.isRecording());

    const auto receivedBefore = server.recorded("show");
    server.start();
    waitForLight(app, "GreenLight");
    EXPECT_EQ(rowOf(status, 0).last(), uiText("LAB_OK"));
    EXPECT_FALSE(visibleText(status).contains(uiText("LAB_STREAM_RECONNECTING")));
    require([&] { return server.recorded("show") > receivedBefore + 600'000; }, "the stream to return");
    EXPECT_TRUE(status.isVisible()) << "whoever was away does not learn of the gap";
    screenshot(app.window(), "stream-returned");
    click(status, "btnCancel");
    EXPECT_TRUE(onAir.isStreaming());

    click(app.window(), "streamStopFuncBtn");
    waitUntilUsable(app, "streamFuncBtn");
    letRun(500ms);
    EXPECT_TRUE(onAir.isRecording());
    stopRecording(app);
    EXPECT_FALSE(CSceneManager::singleton()->getOutputGraph()->hasGraph());

    const Media received(server.recording("show"));
    EXPECT_EQ(received.video().width, 1280u);
    EXPECT_EQ(received.audio().codec, "aac");
    const Media file(app.recordings().value(0).toStdString());
    EXPECT_TRUE(near(frameColours(QString::fromStdString(server.recording("show"))).front(), 0xFF0000));
    const double recorded = onAir.record().elapsedMs() / 1000.0;
    EXPECT_NEAR(file.video().duration, recorded, longForm ? 0.5 : recorded / 2);
    if (longForm) {
        EXPECT_NEAR(file.video().frames, file.video().duration * fps, 2);
        // Restarting the server forks this process, which can stall it for some tens of milliseconds.
        EXPECT_LE(longestToneGapMs(file), 100);
    }
}

TEST(Streaming, NamesTheDeadTargetAndKeepsTheOtherLive)
{
    const RtmpServer server;
    RtmpServer closed;
    closed.stop();
    const RunningApp app;
    storeTarget("alive", urlOf(server));
    storeTarget("dead", urlOf(closed));

    goLive(app);
    QElapsedTimer clock;
    clock.start();
    QWidget& status = waitForDialog("streamStatusDialog");
    require(
        [&] {
            return rowOf(status, 0) == QStringList{"RTMP", "alive", uiText("LAB_OK")};
        },
        "the live row");
    EXPECT_EQ(rowOf(status, 1), (QStringList{"RTMP", "dead", uiText("LAB_STREAM_NOT_CONNECTED")}));
    EXPECT_TRUE(!longForm || clock.elapsed() < 10'000);
    screenshot(status, "stream-status");

    EXPECT_EQ(app.find("screenWidgetContainer").property("cssClass").toString(), "") << "nothing is recorded";
    QTest::keyClick(&status, Qt::Key_Return);
    EXPECT_TRUE(status.isHidden() && app.window().onAir().isStreaming()) << "Enter closes the message only";
    click(app.window(), "btnStreamInfo");
    QWidget& info = waitForDialog("streamInfoDialog");
    require([&] { return rowOf(info, 0).last() != "0 kb"; }, "the live target's rate");
    letRun(1s);
    screenshot(info, "stream-info");
    EXPECT_EQ(rowOf(info, 1).last(), "0 kb");
    EXPECT_GT(server.recorded("alive"), 0u);
    EXPECT_TRUE(status.isHidden() || clock.elapsed() > 30'000) << "the dismissed dialog came back";

    status.show();
    require([&] { return find<QPushButton>(status, "btnRed").isEnabled(); }, "the button to be safe");
    click(status, "btnRed");
    waitUntilUsable(app, "streamFuncBtn");
}

TEST(Streaming, SendsEachTargetInItsFormatAndSaysWhoRefusesIt)
{
    using vc::harness::RtmpTags;
    RtmpTags server, old;
    old.refuse([](unsigned char first) { return first & 0x80; });
    const RunningApp app;
    storeTarget("classic", QString::fromStdString(server.url()));
    storeTarget("modern", QString::fromStdString(server.url()), "640x360", "HEVC");
    storeTarget("refused", QString::fromStdString(old.url()), "640x360", "HEVC");

    goLive(app);
    const auto firstVideo = [&](const char* stream) -> std::string {
        for (const auto& connection : server.connections(stream))
            for (const auto& tag : connection)
                if (tag.type == RtmpTags::Video) return tag.body.substr(0, 5);
        return {};
    };
    require([&] { return !firstVideo("classic").empty() && !firstVideo("modern").empty(); }, "both streams");
    EXPECT_EQ(firstVideo("classic")[0], 0x17);
    EXPECT_EQ(firstVideo("modern"), "\x90hvc1");
    QWidget& status = waitForDialog("streamStatusDialog");
    require([&] { return rowOf(status, 2).last() == uiText("LAB_STREAM_REFUSED"); }, "the refusal");
    require([&] { return rowOf(status, 1).last() == uiText("LAB_OK"); }, "the other stream");
    screenshot(status, "stream-refused");
    EXPECT_EQ(server.connections("modern").size(), 1u);
    require([&] { return find<QPushButton>(status, "btnRed").isEnabled(); }, "the button to be safe");
    click(status, "btnRed");
    waitUntilUsable(app, "streamFuncBtn");
}

TEST(Streaming, StartsNoTargetWhenOneHasNoEncoder)
{
    const RtmpServer server;
    const RunningApp app;
    storeTarget("fine", urlOf(server));
    storeTarget("huge", urlOf(server), "40000x40000");

    goLive(app);
    QWidget& failure = waitForDialog(uiText("LAB_STREAM_FAIL1"));
    screenshot(failure, "stream-failed");
    click(failure, "btnCancel");
    OnAir& onAir = app.window().onAir();
    EXPECT_FALSE(onAir.isActive());
    EXPECT_TRUE(app.find("rbVertical").isEnabled()) << "the modes and the HDR switch stay locked";
    EXPECT_TRUE(server.recordings("fine").empty());

    // A stream to a bare address counts as streaming like any other, and outlives the monitor's ticks.
    // It takes the recording's format, which RTMP cannot carry.
    GlobalSettingController::getInstance()->setStreamResolutionFpsIndex(12);
    GlobalSettingController::getInstance()->setRecordVideoFormat("HEVC");
    ASSERT_TRUE(onAir.stream().startStream(urlOf(server), "single"));
    require([&] { return server.recorded("single") > 0; }, "the single stream");
    letRun(1100ms);
    EXPECT_TRUE(onAir.isStreaming());
}

} // namespace
