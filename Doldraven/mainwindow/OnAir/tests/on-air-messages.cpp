#include "Doldraven/Util/Settings/StreamTargetStore.h"
#include "Doldraven/mainwindow/OnAir/OnAirBar.h"
#include "Doldraven/mainwindow/OnAir/OnAirMessages.h"
#include "tests/ui/UiTest.h"
#include "ui/Build.h"
#include "ui/MessageDialog.h"
#include "ui/Texts.h"
#include <QCheckBox>
#include <QPushButton>
#include <QWindow>

using namespace uitest;

TEST(OnAirMessages, AWarningIsWithinReachWhileADialogIsOpen)
{
    QWidget window;
    show(window);
    OnAirMessages messages(&window);
    FramelessDialog dialog(&window);
    dialog.open();

    messages.warn("LAB_ENC_OVERLOADED");
    const QPointer warning = window.findChild<MessageDialog*>();
    const auto& button = find<QPushButton>(*warning, "btnCancel");
    // Unlike a click on the widget, this one is refused while a dialog blocks the window.
    QTest::mouseClick(warning->windowHandle(), Qt::LeftButton, {},
                      button.mapTo(warning, button.rect().center()));
    EXPECT_TRUE(waitFor([&] { return !warning; }));
    EXPECT_TRUE(dialog.isVisible());
}

TEST(OnAirMessages, HdrIsConfirmedForPlatformsThatMayNotTakeIt)
{
    QWidget window;
    show(window);
    OnAirMessages messages(&window);
    int confirmed = 0;
    const auto ask = [&](const QList<int>& platforms) {
        QList<StreamTargetInfo> targets;
        for (const int platform : platforms) targets.append(StreamTargetInfo{.nType = platform});
        messages.confirmHdrStream(targets, [&] { ++confirmed; });
        return QPointer(window.findChild<MessageDialog*>());
    };
    EXPECT_FALSE(ask({CDN_YOUTUBE, CDN_RTMP}));
    EXPECT_EQ(confirmed, 1);
    for (const char* button : {"btnCancel", "btnRed"}) {
        const QPointer question = ask({CDN_KICK, CDN_YOUTUBE, CDN_TWITCH});
        ASSERT_TRUE(question);
        EXPECT_TRUE(visibleText(*question).contains(uiText("LAB_HDR_STREAM_ERROR3") + "\nTwitch\nKICK"));
        screenshot(*question, "hdr-stream");
        click(*question, button);
        EXPECT_TRUE(waitFor([&] { return !question; }));
    }
    EXPECT_EQ(confirmed, 2);
}

// A click for a snapshot must not stop the recording because that has just begun.
TEST(OnAirBar, NoButtonMovesWhenAnOutputStarts)
{
    QWidget window;
    window.resize(1000, 60);
    QBoxLayout* const row = Build::row(&window);
    row->addStretch();
    auto* const bar = new OnAirBar;
    row->addWidget(bar);
    bar->setReady(true);
    show(window);
    const auto x = [&](const char* name) {
        const QWidget& button = find(window, name);
        return button.isVisible() ? button.mapTo(&window, QPoint()).x() : -1;
    };
    const int snapshot = x("snapShotButton"), record = x("recordFuncBtn"), stream = x("streamFuncBtn");
    ASSERT_GT(snapshot, 0);
    const auto states = {std::pair(OutputState::Idle, false), std::pair(OutputState::Running, false),
                         std::pair(OutputState::Running, true)};
    for (const auto& [recording, onCard] : states)
        for (const OutputState streaming : {OutputState::Running, OutputState::Idle}) {
            bar->setRecordState(recording);
            bar->showCardSync(onCard, {});
            bar->setStreamState(streaming);
            for (int turn = 0; turn < 10; ++turn) QApplication::processEvents(); // layouts inside layouts
            EXPECT_EQ(x("snapShotButton"), snapshot);
            EXPECT_EQ(x(recording == OutputState::Idle ? "recordFuncBtn" : "recordPlayPauseCb"), record);
            EXPECT_EQ(x(streaming == OutputState::Idle ? "streamFuncBtn" : "streamStopFuncBtn"), stream);
        }
}

TEST(OnAirBar, ASecondClickNeitherPausesNorGoesOn)
{
    OnAirBar bar;
    bar.setReady(true);
    show(bar);
    bar.setRecordState(OutputState::Running);
    auto& pause = find<QCheckBox>(bar, "recordPlayPauseCb");
    EXPECT_FALSE(pause.isEnabled()) << "the second click on the record button";
    EXPECT_TRUE(waitFor([&] { return pause.isEnabled(); }));
    click(pause);
    QTest::mouseDClick(&pause, Qt::LeftButton);
    QTest::mouseRelease(&pause, Qt::LeftButton);
    EXPECT_TRUE(pause.isChecked());
}
