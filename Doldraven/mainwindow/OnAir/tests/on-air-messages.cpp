#include "Doldraven/mainwindow/OnAir/OnAirMessages.h"
#include "tests/ui/UiTest.h"
#include "ui/MessageDialog.h"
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
