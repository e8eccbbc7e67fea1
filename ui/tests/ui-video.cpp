// Video, overlays and dragging on a real X display without a compositor, judged by the screen's pixels.
#include "tests/harness/desktopservices.h"
#include "tests/ui/UiTest.h"
#include "ui/Build.h"
#include "ui/Clicks.h"
#include "ui/DialogFocus.h"
#include "ui/LoadingOverlayWidget.h"
#include "ui/MessageDialog.h"
#include "ui/PreviewOverlay.h"
#include "ui/Scaling.h"
#include "ui/VideoSurface.h"
#include <QMenu>
#include <QProcess>
#include <QScreen>
#include <gst/video/videooverlay.h>

using namespace uitest;

namespace {

void xdotool(const QString& arguments)
{
    ASSERT_EQ(QProcess::execute("xdotool", arguments.split(' ')), 0);
}

void movePointer(const QPoint& point)
{
    xdotool(QString("mousemove %1 %2").arg(point.x()).arg(point.y()));
}

// Returns when Qt has handled all earlier input, and the window manager all that Qt asked of it: both work in
// order, and a new window needs both.
void settle()
{
    for (int turn = 0; turn < 2; ++turn) {
        QWidget last;
        show(last);
    }
}

bool closesByClick(MessageDialog& box)
{
    settle(); // or the box may not be where Qt says, and the click would reach what lies there
    auto& button = find<QPushButton>(box, "btnRed");
    movePointer(button.mapToGlobal(button.rect().center()));
    return waitFor([&] {
        xdotool("click 1"); // again, because the first click may only raise the box
        return !box.isVisible();
    });
}

class CountingSurface : public VideoSurface {
public:
    using VideoSurface::VideoSurface;
    int presses = 0;

protected:
    void mousePressEvent(QMouseEvent*) override { ++presses; }
};

class Video : public testing::Test {
protected:
    void SetUp() override
    {
        auto* panel = Build::add<QWidget>(Build::column(&window, {20, 20, 20, 20}), "panel");
        surface = Build::add<CountingSurface>(Build::column(panel), "surface");
        window.setGeometry(100, 100, 360, 220);
        show(window);
        gst_init(nullptr, nullptr);
        pipeline =
            gst_parse_launch("videotestsrc is-live=true pattern=blue ! video/x-raw,format=BGRA,width=320,"
                             "height=180 ! d3d11upload ! d3d11videosink name=sink",
                             nullptr);
        GstElement* sink = gst_bin_get_by_name(GST_BIN(pipeline), "sink");
        gst_video_overlay_set_window_handle(GST_VIDEO_OVERLAY(sink), surface->handle());
        gst_object_unref(sink);
        gst_element_set_state(pipeline, GST_STATE_PLAYING);
        ASSERT_TRUE(shows({160, 90}, Qt::blue));
    }

    void TearDown() override
    {
        gst_element_set_state(pipeline, GST_STATE_NULL);
        gst_object_unref(pipeline);
    }

    bool shows(const QPoint& point, const QColor& color)
    {
        return waitFor([&] { return grab(*surface).pixelColor(point) == color; }, 10s);
    }

    QWidget window{nullptr, Qt::FramelessWindowHint};
    CountingSurface* surface = nullptr;
    GstElement* pipeline = nullptr;
};

} // namespace

TEST_F(Video, FollowsTheSizeAndTurnsBlackWhenCleared)
{
    window.resize(680, 400);
    ASSERT_TRUE(waitFor([&] { return surface->width() == 640; }));
    EXPECT_TRUE(shows({635, 355}, Qt::blue));
    gst_element_set_state(pipeline, GST_STATE_NULL);
    surface->clear();
    EXPECT_TRUE(shows({160, 90}, Qt::black));
}

TEST_F(Video, AnOverlayShowsOnlyItsShapeAndLetsClicksThrough)
{
    for (QWidget* parent : {static_cast<QWidget*>(surface), surface->parentWidget()}) {
        PreviewOverlay overlay(parent);
        overlay.setColor(Qt::red);
        overlay.setShape(PreviewOverlay::frame({40, 40, 100, 100}, 4));
        overlay.show();
        window.move(window.pos() + QPoint(50, 50));
        EXPECT_TRUE(shows({41, 80}, Qt::red));
        EXPECT_TRUE(shows({80, 80}, Qt::blue));

        surface->presses = 0;
        movePointer(surface->mapToGlobal(QPoint(41, 80)));
        xdotool("click 1");
        EXPECT_TRUE(waitFor([&] { return surface->presses > 0; }));

        overlay.setShape(PreviewOverlay::frame({200, 40, 100, 100}, 4));
        EXPECT_TRUE(shows({201, 80}, Qt::red));
        EXPECT_TRUE(shows({41, 80}, Qt::blue));
        overlay.setShape({});
        EXPECT_TRUE(shows({201, 80}, Qt::blue));
    }
}

// The server would erase all of the video between the lines.
TEST_F(Video, ACurvedOverlayLeavesTheVideoInsideItAlone)
{
    gst_element_set_state(pipeline, GST_STATE_PAUSED);
    PreviewOverlay overlay(surface);
    overlay.setColor(Qt::red);
    overlay.setShape(QRegion(40, 20, 140, 140, QRegion::Ellipse) -
                     QRegion(50, 30, 120, 120, QRegion::Ellipse));
    overlay.show();
    ASSERT_TRUE(shows({45, 90}, Qt::red));
    overlay.setShape({});
    EXPECT_EQ(grab(*surface).pixelColor(110, 90), Qt::blue);
}

TEST_F(Video, TheLoadingOverlayDimsItAndRunsItsWorkOnce)
{
    LoadingOverlayWidget overlay(&window);
    int runs = 0;
    overlay.setTargetWidget(surface);
    overlay.setOnShown([&] { ++runs; });
    overlay.showOverlay();
    overlay.showOverlay();
    EXPECT_EQ(runs, 0);
    EXPECT_TRUE(shows({10, 10}, QColor(0, 0, 155)));
    screenshot(window, "loading-overlay");
    overlay.hideOverlay();
    EXPECT_TRUE(shows({10, 10}, Qt::blue));
    EXPECT_EQ(runs, 1);

    window.hide();
    overlay.setOnShown([&] { ++runs; });
    overlay.showOverlay();
    EXPECT_TRUE(waitFor([&] { return runs == 2; }));
}

// The first click of each series makes way for a button in the same place, or opens a window with one.
TEST(Clicks, LaterOnesOfASeriesReachOnlyWhatGotTheFirst)
{
    struct Button : QPushButton {
        using QPushButton::QPushButton;
        int events = 0;
        bool event(QEvent* event) override
        {
            events += event->type() == QEvent::MouseButtonPress ||
                      event->type() == QEvent::MouseButtonRelease ||
                      event->type() == QEvent::MouseButtonDblClick;
            return QPushButton::event(event);
        }
    };
    const auto click = [](int times) {
        QProcess hand;
        hand.start("xdotool", {"click", "--repeat", QString::number(times), "--delay", "120", "1"});
        ASSERT_TRUE(waitFor([&] { return hand.state() == QProcess::NotRunning; }));
        settle();
    };
    const auto startSeries = [] { xdotool("mousemove_relative 20 0"); };
    const int usualInterval = QApplication::doubleClickInterval();
    QApplication::setDoubleClickInterval(5000); // so that a busy computer tears no series apart
    const QRect place(200, 200, 300, 200);
    QWidget window(nullptr, Qt::FramelessWindowHint);
    window.setGeometry(place);
    Button record("Record", &window);
    record.resize(place.size());
    show(window);
    movePointer(place.center());
    click(2);
    EXPECT_EQ(std::exchange(record.events, 0), 4) << "a double click on it";

    QPushButton remove("Remove", &window);
    remove.resize(place.size());
    QObject::connect(&remove, &QPushButton::clicked, &remove, &QWidget::hide);
    QWidget dialog(&window, Qt::Dialog | Qt::FramelessWindowHint);
    dialog.setGeometry(place);
    QPushButton close("Close", &dialog);
    close.resize(place.size());
    QObject::connect(&close, &QPushButton::clicked, &dialog, &QWidget::close);
    QMenu menu;
    QAction* const entry = menu.addAction("Delete");
    const auto popUp = [&] {
        menu.popup(QCursor::pos() - menu.actionGeometry(entry).center());
        ASSERT_TRUE(QTest::qWaitForWindowExposed(&menu));
    };
    QSignalSpy chosen(entry, &QAction::triggered);
    const std::pair<QWidget*, int> covers[] = {{&remove, 2}, {&dialog, 2}, {&dialog, 3}, {&menu, 2}};
    for (const auto& [cover, times] : covers) {
        startSeries();
        cover == &menu ? popUp() : show(*cover);
        click(times);
        EXPECT_FALSE(cover->isVisible()) << cover->metaObject()->className();
        EXPECT_EQ(record.events, 0) << cover->metaObject()->className() << " " << times;
        cover->hide();
    }
    EXPECT_EQ(chosen.size(), 1);

    startSeries();
    click(1);
    EXPECT_EQ(std::exchange(record.events, 0), 2) << "a click on it";
    startSeries();
    QObject::connect(&record, &QPushButton::clicked, &dialog, &QWidget::show);
    click(2);
    EXPECT_TRUE(dialog.isVisible()) << "the second click has closed the window that the first one opened";
    EXPECT_EQ(record.events, 2);
    dialog.hide();
    settle();

    // Another button begins another series.
    record.setContextMenuPolicy(Qt::CustomContextMenu);
    QObject::connect(&record, &QWidget::customContextMenuRequested, popUp);
    chosen.clear();
    startSeries();
    xdotool("click 3");
    ASSERT_TRUE(waitFor([&] { return menu.isVisible(); }));
    xdotool("mousemove_relative 11 0 click 1");
    EXPECT_TRUE(waitFor([&] { return chosen.size() == 1; })) << "a quick choice from a context menu";
    QApplication::setDoubleClickInterval(usualInterval);
}

TEST(Clicks, AfterManyQuickOnesTheLastStillReachesNothingElse)
{
    const QRect place(200, 200, 300, 200);
    QWidget window(nullptr, Qt::FramelessWindowHint), dialog(&window, Qt::Dialog | Qt::FramelessWindowHint);
    QPushButton record(&window), next(&dialog);
    for (QPushButton* const button : {&record, &next}) {
        button->resize(place.size());
        button->window()->setGeometry(place);
        show(*button->window());
    }
    QSignalSpy recorded(&record, &QPushButton::clicked), turned(&next, &QPushButton::clicked);
    QObject::connect(&next, &QPushButton::clicked, &dialog, [&] { dialog.setVisible(turned.size() < 3); });
    const quint64 pause = QApplication::doubleClickInterval() * 3 / 4;
    for (int times = 1; times <= 4; ++times) {
        const QWidget& target = dialog.isVisible() ? dialog : window;
        for (const auto type : {QEvent::MouseButtonPress, QEvent::MouseButtonRelease}) {
            const bool isPress = type == QEvent::MouseButtonPress;
            QMouseEvent event(type, QPointF(50, 50), place.topLeft() + QPointF(50, 50), Qt::LeftButton,
                              isPress ? Qt::LeftButton : Qt::NoButton, Qt::NoModifier);
            event.setTimestamp(1'000'000'000'000 + times * pause);
            QApplication::sendEvent(target.windowHandle(), &event);
        }
    }
    EXPECT_EQ(turned.size(), 3);
    EXPECT_EQ(recorded.size(), 0);
}

TEST(Scaling, KeepsWindowsMaximizedAndFullScreen)
{
    Scaling::followDesktop();
    QWidget maximized, full;
    maximized.showMaximized();
    full.showFullScreen();
    QScreen* const screen = full.screen();
    const auto fill = [&] {
        return maximized.width() == screen->size().width() && full.size() == screen->size();
    };
    ASSERT_TRUE(waitFor(fill));
    for (int screens = 0; screens < 2; ++screens) emit screen->logicalDotsPerInchChanged(96);
    ASSERT_TRUE(waitFor([&] { return !maximized.isMaximized(); })) << "they follow";
    EXPECT_TRUE(waitFor([&] { return maximized.isMaximized() && full.isFullScreen() && fill(); }));
    settle();
    EXPECT_TRUE(maximized.isMaximized() && full.isFullScreen() && fill());
}

TEST(FramelessDialog, DoesNotStickToThePointerAfterAQuickDrag)
{
    MessageDialog box;
    show(box);
    movePointer(box.titleBar()->mapToGlobal(QPoint(100, 15)));
    xdotool("mousedown 1 mousemove_relative 3 0 mouseup 1");
    settle();
    EXPECT_TRUE(closesByClick(box)) << "the button moves along with the pointer";
}

TEST(FramelessDialog, IsDraggedByItsTitleBar)
{
    MessageDialog box;
    show(box);
    const QPoint start = box.pos();
    QPoint pointer = box.titleBar()->mapToGlobal(QPoint(100, 15));
    movePointer(pointer);
    xdotool("mousedown 1");
    // The window manager takes over at some point, and Qt learns the new position only after the release.
    const auto geometryOnServer = [&] {
        QProcess query;
        query.start("xdotool", {"getwindowgeometry", QString::number(box.winId())});
        query.waitForFinished();
        return query.readAll();
    };
    const QByteArray before = geometryOnServer();
    EXPECT_TRUE(waitFor([&] {
        movePointer(pointer += QPoint(2, 0));
        return geometryOnServer() != before;
    }));
    xdotool("mouseup 1");
    EXPECT_TRUE(waitFor([&] { return box.x() > start.x(); }));
}

TEST(DialogFocus, StaysInTheDialogAfterAClickBesideIt)
{
    keepKeyboardInDialogs();
    QWidget window(nullptr, Qt::FramelessWindowHint);
    window.resize(900, 600);
    show(window);
    const QPointer<MessageDialog> dialog = MessageDialog::ask(&window, "Title", "Text");
    ASSERT_TRUE(QTest::qWaitForWindowActive(dialog));
    const QSignalSpy focusMoves(qApp, &QGuiApplication::focusWindowChanged);
    movePointer(window.mapToGlobal(QPoint(10, 10)));
    xdotool("click 1");
    ASSERT_TRUE(waitFor([&] { return !focusMoves.isEmpty() && dialog->isActiveWindow(); }));
    xdotool("key Escape");
    EXPECT_TRUE(waitFor([&] { return dialog.isNull(); }));
}

TEST(MessageDialog, StaysAboveTheWindowWhenTheDialogBesideItHasClosed)
{
    QWidget window(nullptr, Qt::FramelessWindowHint);
    window.resize(1000, 700);
    show(window);
    const QPointer<MessageDialog> question = MessageDialog::ask(&window, "Title", "Text");
    ASSERT_TRUE(QTest::qWaitForWindowActive(question));
    MessageDialog warning(&window);
    warning.setButtonInfo(true, "OK");
    warning.showWithoutInterrupting();
    ASSERT_TRUE(QTest::qWaitForWindowExposed(&warning));
    question->reject();
    settle();
    movePointer(window.mapToGlobal(QPoint(10, 10)));
    xdotool("click 1");
    settle();
    EXPECT_TRUE(closesByClick(warning));
}

TEST(MessageDialog, StaysWithinReachWhenADialogOpens)
{
    QWidget window(nullptr, Qt::FramelessWindowHint);
    window.resize(1000, 700);
    show(window);
    MessageDialog warning(&window);
    warning.setButtonInfo(true, "OK");
    warning.showWithoutInterrupting();
    ASSERT_TRUE(QTest::qWaitForWindowExposed(&warning));
    const QPointer<MessageDialog> question = MessageDialog::ask(&window, "Title", "Text");
    ASSERT_TRUE(QTest::qWaitForWindowActive(question));
    EXPECT_TRUE(waitFor([&] { return !warning.geometry().intersects(question->geometry()); }));
    EXPECT_TRUE(closesByClick(warning));
    EXPECT_TRUE(question);
}

TEST(MessageDialog, WaitsUntilTheUserHasClosedAMenu)
{
    QWidget window;
    show(window);
    QMenu menu;
    menu.addAction("Rename");
    menu.popup(window.mapToGlobal(QPoint(10, 10)));
    MessageDialog warning(&window), outdated(&window);
    warning.setButtonInfo(true, "Stop");
    QWidget& stop = find(warning, "btnRed");
    Clicks::lockAtFirst(&stop, 100ms);
    warning.showWithoutInterrupting();
    outdated.showWithoutInterrupting();
    outdated.reject();
    QTest::qWait(500);
    EXPECT_TRUE(menu.isVisible());
    EXPECT_FALSE(warning.isVisible());
    EXPECT_FALSE(stop.isEnabled()) << "a click for the menu could hit it";
    menu.close();
    EXPECT_TRUE(waitFor([&] { return warning.isVisible() && stop.isEnabled(); }));
    EXPECT_FALSE(outdated.isVisible());
}

TEST(MessageDialog, IsOnTheDesktopWhileTheUserIsInAnotherProgram)
{
    vc::harness::DesktopServices desktop;
    QWidget window;
    show(window);
    MessageDialog warning(&window);
    warning.setTitle("Vireocast");
    warning.setText("Mic & Line was disconnected", "Choose another");
    warning.showWithoutInterrupting();
    QTest::qWait(300);
    EXPECT_TRUE(desktop.notifications().empty());
    warning.hide();
    warning.showWithoutInterrupting();
    window.showMinimized();
    ASSERT_TRUE(waitFor([&] { return qApp->applicationState() != Qt::ApplicationActive; }));
    const std::vector<std::string> expected{"Vireocast\nMic &amp; Line was disconnected\nChoose another"};
    EXPECT_TRUE(waitFor([&] { return desktop.notifications() == expected; })) << "as the user left";
    warning.hide();
    EXPECT_TRUE(waitFor([&] { return desktop.notifications().empty(); }));
    warning.showWithoutInterrupting();
    EXPECT_TRUE(waitFor([&] { return desktop.notifications() == expected; }));
    warning.hide();
    EXPECT_TRUE(waitFor([&] { return desktop.notifications().empty(); }));

    warning.showWithoutInterrupting();
    EXPECT_TRUE(waitFor([&] { return desktop.notifications() == expected; }));
    window.showNormal();
    window.activateWindow();
    EXPECT_TRUE(waitFor([&] { return desktop.notifications().empty(); }));
}
