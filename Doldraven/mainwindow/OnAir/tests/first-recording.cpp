// A new user's way from the wizard to the first file. It is a program of its own because the wizard appears
// only at the first start.
#include "Doldraven/mainwindow/OnAir/OnAir.h"
#include "Doldraven/mainwindow/OnAir/RecordControl.h"
#include "Doldraven/mainwindow/OnAir/tests/Journey.h"
#include "ui/Texts.h"
#include <QLabel>

using namespace journey;
using namespace uitest;
using vc::harness::Media;
using vc::harness::near;

namespace {

// The rows of the add-source dialog.
enum Kind { Screen = 1, Picture = 3, Text = 4 };

void addSource(const RunningApp& app, Kind kind, const char* field = nullptr, const QString& text = {})
{
    const qsizetype before = app.scene().videoSources().size();
    click(app.window(), "btnAddSource");
    QWidget& dialog = waitForDialog("DialogAddVideoSourceWindow");
    clickRow(dialog, "listSourceKinds", kind);
    if (field) type(dialog, field, text);
    require([&] { return find(dialog, "btnOk").isEnabled(); }, "the OK button");
    click(dialog, "btnOk");
    require([&] { return app.scene().videoSources().size() > before; }, "the new source");
    letRun(100ms);
    if (QWidget* editor = QApplication::activeModalWidget()) click(*editor, "btnOk");
}

QRect placeOf(const RunningApp& app, GRAPH_SOURCE_TYPE type)
{
    QList<OrderedSourceInfo> sources;
    app.scene().getOrderedOverlayInfo(sources);
    for (const auto& [overlay, name, id, deviceId, sourceType] : sources)
        if (sourceType == type) return {overlay.mX, overlay.mY, overlay.mSize.mWidth, overlay.mSize.mHeight};
    return {};
}

int countPixels(const vc::harness::Picture& frame, const QRect& area, std::uint32_t colour)
{
    int count = 0;
    const QRect inside = area & QRect(0, 0, int(frame.width), int(frame.height));
    for (int y = inside.top(); y <= inside.bottom(); ++y)
        for (int x = inside.left(); x <= inside.right(); ++x) count += near(frame.colour(x, y), colour, 40);
    return count;
}

TEST(FirstRecording, HoldsEverySourceWhereItWasPutAndLeavesOutThePause)
{
    // The screen source sees this behind the window.
    QWidget desktop(nullptr, Qt::FramelessWindowHint | Qt::WindowStaysOnBottomHint);
    desktop.setStyleSheet("background: #0000FF");
    desktop.setGeometry(desktop.screen()->geometry());
    show(desktop);
    const MicrophoneTone tone;

    ModalAnswer wizard([](QWidget& dialog) {
        EXPECT_TRUE(visibleText(dialog).contains("Horizontal"));
        clickRow(dialog, "situationListWidget", PROFILE_LANDSCAPE);
        click(dialog, "btnOk");
    });
    const RunningApp app([] {
        const QString saveFolder = GlobalSettingController::getInstance()->getSnapshotPath();
        SettingsGroup().clear();
        GlobalSettingController::getInstance()->setSnapshotPath(saveFolder);
        if (!longForm) chooseFormat();
    });
    ASSERT_TRUE(wizard.answered());
    const QSize canvas = app.scene().canvasSize();

    addSource(app, Screen);
    addSource(app, Picture, "editPicturePath", app.picture(Qt::green, canvas / 2));
    QWidget& preview = app.find("screenWidget");
    const double scale = double(preview.width()) / canvas.width();
    const QPoint destination(canvas.width() * 3 / 4, canvas.height() * 3 / 4);
    const QPoint origin = placeOf(app, GRAPH_SOURCE_IMAGE).center();
    drag(preview, origin * scale, destination * scale);
    addSource(app, Text, "editText", "HELLO");

    const auto first = longForm ? 10s : 2s, pause = longForm ? 3s : 2s, second = longForm ? 5s : 1s;
    startRecording(app);
    letRun(first);
    screenshot(app.window(), "recording");
    click(app.window(), "recordPlayPauseCb");
    const QString shownAtPause = visibleText(app.find("recordTimerContainer"));
    letRun(pause);
    EXPECT_EQ(visibleText(app.find("recordTimerContainer")), shownAtPause);
    click(app.window(), "recordPlayPauseCb");
    EXPECT_EQ(app.window().onAir().record().state(), OutputState::Running);
    letRun(second);
    stopRecording(app);
    EXPECT_TRUE(visibleText(waitForDialog(uiText("LAB_TXT_SAVE_PATH"))).contains(app.folder()));

    ASSERT_EQ(app.recordings().size(), 1);
    const Media media(app.recordings().first().toStdString());
    const Media::Stream& video = media.video();
    const double recorded = app.window().onAir().record().elapsedMs() / 1000.0;
    std::printf("%.3f s, %u frames, tone at %.2f dB, longest gap %.0f ms\n", video.duration, video.frames,
                media.level(toneHz, 0.5, 1), longestToneGapMs(media));
    EXPECT_EQ(video.codec, "h264");
    EXPECT_EQ(media.audio().codec, "aac");
    EXPECT_EQ(QSize(int(video.width), int(video.height)), canvas);
    EXPECT_LT(video.duration, recorded + 0.9 * double(pause.count())) << "the pause is in the file";
    EXPECT_GT(media.level(), toneDb - 20);
    if (longForm) {
        EXPECT_NEAR(video.duration, 15, 0.5);
        EXPECT_NEAR(video.frames, video.duration * fps, 2);
        for (double at = 0; at < 14; ++at) EXPECT_NEAR(media.level(toneHz, at + 0.5, 0.2), toneDb, 0.5) << at;
        EXPECT_LE(longestToneGapMs(media), 20);
    }

    const vc::harness::Picture frame = media.picture(video.duration - 0.3);
    const QRect picture = placeOf(app, GRAPH_SOURCE_IMAGE);
    EXPECT_LE((picture.center() - destination).manhattanLength(), 10);
    EXPECT_GT(countPixels(frame, picture, 0x00FF00), 0.95 * picture.width() * picture.height());
    EXPECT_FALSE(near(frame.colour(origin.x(), origin.y()), 0x00FF00));
    const QPoint screenCorner = placeOf(app, GRAPH_SOURCE_MONITOR).bottomLeft() + QPoint(10, -10);
    EXPECT_TRUE(near(frame.colour(screenCorner.x(), screenCorner.y()), 0x0000FF));
    const QRect text = placeOf(app, GRAPH_SOURCE_TEXT);
    EXPECT_GT(countPixels(frame, text, 0xFFFFFF), text.width() * text.height() / 100);
}

} // namespace
