#include "tests/ui/UiTest.h"
#include "ui/Background.h"
#include "ui/Build.h"
#include "ui/Look.h"
#include "ui/PopupFixers.h"
#include "ui/Scaling.h"
#include "ui/widgets/BYCombobox.h"
#include "ui/widgets/BYMouseEventLabel.h"
#include "ui/widgets/ByHotkeyTextbox.h"
#include "ui/widgets/ColorButton.h"
#include "ui/widgets/ColorPickers.h"
#include "ui/widgets/WidgetColorVolUnitItem.h"
#include "ui/widgets/WidgetHistoryItem.h"
#include <QAbstractItemView>
#include <QColorDialog>
#include <QHelpEvent>
#include <QLabel>
#include <QScreen>
#include <QSemaphore>
#include <QSpinBox>

using namespace uitest;

TEST(ByHotkeyTextbox, TextsAndSignals)
{
    const struct {
        unsigned key;
        Qt::KeyboardModifiers modifiers;
        const char* text;
        const char* emitted; // N: NeedCheckKey, U: UpdateKey, F: ForceSaveUnknownKey.
    } cases[] = {
        {Qt::Key_F5, Qt::ControlModifier | Qt::ShiftModifier, " Ctrl + Shift + F5", "N"},
        {Qt::Key_3, Qt::AltModifier | Qt::KeypadModifier, " Alt + Num3", "N"},
        {Qt::Key_Return, Qt::MetaModifier, " Enter", "N"},
        {Qt::Key_Control, Qt::ControlModifier, "Add characters.", "U"},
        {Qt::Key_A, Qt::ControlModifier | Qt::ShiftModifier | Qt::AltModifier, "Enter a shortcut key.",
         "UUF"},
        {Qt::Key_Escape, {}, "Enter a shortcut key.", "UUF"},
        {Qt::Key_unknown, {}, "Enter a shortcut key.", "UUF"},
        {0, {}, "Enter a shortcut key.", "U"},
    };
    for (const auto& test : cases) {
        QString emitted;
        ByHotkeyTextbox box;
        QObject::connect(&box, &ByHotkeyTextbox::NeedCheckKey, [&] { emitted += 'N'; });
        QObject::connect(&box, &ByHotkeyTextbox::UpdateKey, [&] { emitted += 'U'; });
        QObject::connect(&box, &ByHotkeyTextbox::ForceSaveUnknownKey, [&] { emitted += 'F'; });
        box.SetCurrentKey(test.key, test.modifiers.toInt());
        EXPECT_EQ(box.text(), test.text);
        EXPECT_EQ(emitted, test.emitted) << test.text;
    }
}

TEST(ToolTipPosFixerEventFilter, ShowsTheTipsOfAllWidgets)
{
    ToolTipPosFixerEventFilter tip;
    qApp->installEventFilter(&tip);
    QWidget window;
    QLabel label("text", &window);
    label.setToolTip("Tip");
    show(window);
    QHelpEvent ask(QEvent::ToolTip, {5, 5}, label.mapToGlobal(QPoint(5, 5)));
    QApplication::sendEvent(&label, &ask);
    EXPECT_TRUE(tip.isVisible());
    EXPECT_EQ(tip.text(), "Tip");
    EXPECT_EQ(tip.pos(), label.mapToGlobal(QPoint(0, label.height() + 5)));
    QEvent leave(QEvent::Leave);
    QApplication::sendEvent(&window, &leave);
    EXPECT_TRUE(tip.isVisible());
    QApplication::sendEvent(&label, &leave);
    EXPECT_FALSE(tip.isVisible());
}

TEST(ColorButton, TakesTheColourOnlyFromAnAcceptedDialog)
{
    ColorButton button;
    show(button);
    QSignalSpy changed(&button, &ColorButton::colorChanged);
    for (const int result : {QDialog::Rejected, QDialog::Accepted}) {
        ModalAnswer answer([&](QWidget& dialog) {
            dynamic_cast<QColorDialog&>(dialog).setCurrentColor(Qt::blue);
            screenshot(dialog, "colour-dialog");
            if (result == QDialog::Rejected) return click(dialog, "btnQuit");
            dynamic_cast<QDialog&>(dialog).done(result);
        });
        click(button);
        ASSERT_TRUE(answer.wait());
        EXPECT_EQ(changed.count(), result);
    }
    button.setColor(QColor(0, 0, 255, 10));
    EXPECT_EQ(button.color(), QColor(Qt::blue));
}

TEST(WidgetColorWheel, PicksTheHueThatItShows)
{
    WidgetColorWheel wheel;
    show(wheel);
    QColor picked;
    QObject::connect(&wheel, &WidgetColorWheel::colorChanged, [&](const QColor& color) { picked = color; });
    auto& square = find<WidgetColorLightSquare>(wheel, "innerColorWidget");
    square.setColor(Qt::red);
    for (const auto& [point, hue] : {std::pair{QPoint(110, 12), 90}, {{12, 110}, 180}, {{110, 208}, 270}}) {
        EXPECT_NEAR(grab(wheel).pixelColor(point).hslHue(), hue, 2);
        QTest::mouseClick(&wheel, Qt::LeftButton, {}, point);
        EXPECT_NEAR(picked.hslHue(), hue, 1);
    }
    screenshot(wheel, "colour-wheel");
    drag(square, {60, 60}, {500, 500});
    EXPECT_EQ(picked.rgb(), qRgb(0, 0, 0));
}

TEST(WidgetColorVolUnitItem, ShowsZonesUpToTheLevel)
{
    WidgetColorVolUnitItem meter;
    meter.resize(100, 4);
    meter.setLevel(90);
    const QImage image = grab(meter);
    for (const auto& [x, color] : {std::pair{64, "ok"}, {65, "warn"}, {89, "on-air"}, {90, "control"}})
        EXPECT_EQ(image.pixelColor(x, 2), Look::color(color)) << x;
}

TEST(BYCombobox, OpensBelowItselfOrAboveAtTheEndOfTheScreen)
{
    QWidget window(nullptr, Qt::FramelessWindowHint);
    auto* box = Build::add<BYCombobox>(Build::column(&window), "box");
    box->addItems({"one", "two", "three"});
    box->setCurrentIndex(2);
    const QWidget* list = box->view()->parentWidget();
    window.setGeometry(100, 100, 200, 32);
    show(window);
    box->showPopup();
    EXPECT_EQ(list->pos(), box->mapToGlobal(QPoint(0, box->height())));
    screenshot(*box->view()->parentWidget(), "combo-list");
    box->hidePopup();
    window.move(100, window.screen()->availableGeometry().bottom() - 40);
    box->showPopup();
    EXPECT_EQ(list->geometry().bottom() + 1, box->mapToGlobal(QPoint()).y());
}

TEST(IconButton, IsNotPressedByEnterInAField)
{
    QDialog dialog;
    QVBoxLayout* column = Build::column(&dialog);
    QPushButton* restore = Build::iconButton("restoreButton", "groupBtn", "LAB_RESTORE_DEFAULT");
    column->addWidget(restore);
    auto* field = Build::add<QSpinBox>(column, "field");
    show(dialog);
    const QSignalSpy presses(restore, &QPushButton::clicked);
    QTest::keyClick(field, Qt::Key_Return);
    EXPECT_TRUE(presses.isEmpty());
}

// It may stand for a switch with which the user agrees to something.
TEST(BYMouseEventLabel, CountsOnlyALeftClickThatEndsOnIt)
{
    BYMouseEventLabel label;
    label.setText("I agree");
    show(label);
    const QSignalSpy clicks(&label, &BYMouseEventLabel::MouseReleaseSignal);
    QTest::mouseClick(&label, Qt::RightButton);
    QTest::mousePress(&label, Qt::LeftButton);
    QTest::mouseRelease(&label, Qt::LeftButton, {}, {-20, -20});
    EXPECT_TRUE(clicks.isEmpty());
    QTest::mouseClick(&label, Qt::LeftButton);
    EXPECT_EQ(clicks.size(), 1);
}

TEST(WidgetHistoryItem, TheFolderButtonNeedsTheFile)
{
    WidgetHistoryItem row;
    row.setHistoryInfo({.name = "TK208",
                        .productName = "Capture box",
                        .type = "CaptureCard",
                        .fileInfo = QFileInfo("/no/file")});
    EXPECT_TRUE(waitFor([&] { return !find(row, "btnOpenFileFolder").isEnabled(); }));
    EXPECT_TRUE(find(row, "btnDownloadAgain").isEnabled());
    screenshot(row, "history-row");
    row.setHistoryInfo({.fileInfo = QFileInfo("/bin/sh")});
    EXPECT_TRUE(find(row, "btnOpenFileFolder").isEnabled());
}

TEST(Background, TellsNobodyWhoIsGone)
{
    QSemaphore end;
    const auto call = [&end] {
        end.acquire();
        return true;
    };
    auto window = std::make_unique<QObject>();
    bool isTold = false;
    Background::later(call, window.get(), [&](bool) { isTold = true; });
    window.reset();
    end.release();
    Background::threads().waitForDone();
    QCoreApplication::processEvents();
    EXPECT_FALSE(isTold);

    QObject patient;
    Background::later(call, &patient, [&](bool result) { isTold = result; });
    end.release();
    EXPECT_TRUE(waitFor([&] { return isTold; }));
}

// The smallest window must fit the screen, on which Qt allows whole factors only then.
TEST(Scaling, NeverMakesTheWindowLargerThanTheScreen)
{
    using enum Qt::HighDpiScaleFactorRoundingPolicy;
    const struct {
        double scale;
        QSize screen;
        Qt::HighDpiScaleFactorRoundingPolicy expected;
    } cases[] = {
        {1, {1366, 768}, Floor},
        {1.5, {1920, 1080}, Floor},
        {1, {2560, 1440}, Round},
        {1.5, {2560, 1440}, Round},
        {2.5, {2560, 1440}, RoundPreferFloor},
        {2.8, {2560, 1440}, Floor},
        {1.5, {3840, 2160}, Round},
    };
    for (const auto& [scale, screen, expected] : cases)
        EXPECT_EQ(Scaling::policyFor(scale, screen, {1280, 650}), expected) << scale << " " << screen.width();
}
