#include "Doldraven/Util/Settings/StreamTargetStore.h"
#include "Doldraven/mainwindow/OnAir/OnAirMessages.h"
#include "tests/ui/UiTest.h"
#include "ui/MessageDialog.h"
#include "ui/Texts.h"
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

    messages.showEncoderFpsTooLow();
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
