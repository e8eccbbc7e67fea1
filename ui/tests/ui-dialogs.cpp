#include "tests/ui/UiTest.h"
#include "ui/Desktop.h"
#include "ui/DialogInstructions.h"
#include "ui/DialogRemainSpace.h"
#include "ui/MessageDialog.h"
#include "ui/Toasts.h"
#include <QFile>
#include <QLabel>
#include <QProgressBar>
#include <QPushButton>
#include <QTableWidget>
#include <QTemporaryDir>

using namespace uitest;

namespace {

void pressEscape(QWidget& dialog)
{
    QTest::keyClick(&dialog, Qt::Key_Escape);
}

// Returns once every timer of this interval or less that was started before has fired.
void passTimers(int milliseconds)
{
    bool fired = false;
    QTimer::singleShot(milliseconds + 50, [&] { fired = true; });
    ASSERT_TRUE(waitFor([&] { return fired; }));
}

// A script that stands in for the desktop's opener.
class Opener {
public:
    explicit Opener(const QByteArray& command)
    {
        QFile script(folder.filePath("xdg-open"));
        if (!script.open(QIODevice::WriteOnly)) throw std::runtime_error("Cannot write the script");
        script.write("#!/bin/sh\n" + command + "\n");
        script.setPermissions(QFile::ReadOwner | QFile::ExeOwner);
        qputenv("PATH", folder.path().toUtf8() + ":" + m_path);
    }
    ~Opener() { qputenv("PATH", m_path); }

    const QTemporaryDir folder;

private:
    const QByteArray m_path = qgetenv("PATH");
};

} // namespace

TEST(MessageDialog, ResultsAndSignalsOfEachWayOut)
{
    const struct {
        int mode;
        const char* button; // Null presses Escape.
        int result;
        int rightSignals;
    } cases[] = {
        {MessageDialog::Text, "btnRed", 1, 0},
        {MessageDialog::Text, "btnCancel", 0, 0},
        {MessageDialog::Text, "btnTry", 2, 0},
        {MessageDialog::Text, nullptr, 0, 0},
        {MessageDialog::TextWithSignals, "btnCancel", 0, 1},
        {MessageDialog::WaitingWithCancel, "btnCancel", 0, 1},
        {MessageDialog::WaitingWithCancel, nullptr, 0, 1},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(&test - cases);
        MessageDialog box;
        box.setMode(test.mode);
        box.setButtonInfo(true, "OK", true, "Cancel", true, "Again");
        QSignalSpy right(&box, &MessageDialog::rightButtonClicked);
        ModalAnswer answer(
            [&](QWidget& dialog) { test.button ? click(dialog, test.button) : pressEscape(dialog); });
        EXPECT_EQ(box.exec(), test.result);
        EXPECT_EQ(right.count(), test.rightSignals);
    }
}

TEST(MessageDialog, ASignallingPrimaryButtonLeavesItOpen)
{
    MessageDialog box;
    box.setMode(MessageDialog::Table);
    box.setEmitLeftButtonSignal(true);
    QSignalSpy left(&box, &MessageDialog::leftButtonClicked);
    show(box);
    click(box, "btnRed");
    EXPECT_EQ(left.count(), 1);
    EXPECT_TRUE(box.isVisible());
}

TEST(MessageDialog, TheCloseTimerEndsOnlyItsOwnQuestion)
{
    MessageDialog box;
    box.setButtonInfo(true, "OK", true, "Cancel", true, "Again");
    box.startCloseTimer(10);
    EXPECT_EQ(box.exec(), 0);

    show(box);
    box.startCloseTimer(10);
    find<QPushButton>(box, "btnTry").click();
    show(box);
    passTimers(10);
    EXPECT_TRUE(box.isVisible());
}

TEST(MessageDialog, InputRules)
{
    const struct {
        const char* initial;
        bool requireChange;
        const char* acceptedUnchanged;
        const char* typed; // Null leaves the initial text.
        bool enabled;
    } cases[] = {
        {"Mine", true, "", nullptr, false},       {"Mine", true, "", "", false},
        {"Mine", true, "", "Other", false},       {"Mine", true, "", "other", true},
        {"Mine", true, "", "Mine", false},        {"Mine", false, "", nullptr, true},
        {"Mine", false, "", "Other", false},      {"New", true, "New", nullptr, true},
        {"Other", true, "Other", nullptr, false},
    };
    for (const auto& test : cases) {
        MessageDialog box;
        box.setInitInputString(test.initial);
        box.setRequireInputChange(test.requireChange);
        box.initCompareString(test.acceptedUnchanged);
        box.setExistText({"Mine", "Other"});
        box.setMode(MessageDialog::TextInput);
        show(box);
        if (test.typed) type(box, "msgLineEdit", test.typed);
        EXPECT_EQ(find(box, "btnRed").isEnabled(), test.enabled) << "case " << &test - cases;
    }
}

TEST(MessageDialog, CentresOnItsParentAndGrowsForLongTexts)
{
    QWidget window;
    window.setGeometry(20, 30, 700, 500);
    show(window);
    MessageDialog box(&window);
    box.setMode(MessageDialog::Text);
    for (const int sentences : {1, 9, 1}) {
        box.setText("Something happened.",
                    QString("This sentence explains what it was. ").repeated(sentences));
        show(box);
        const QLabel& detail = find<QLabel>(box, "text01");
        EXPECT_GE(detail.height(), detail.heightForWidth(detail.width()));
        EXPECT_EQ(box.size() == QSize(410, 225), sentences == 1);
        EXPECT_LE((box.geometry().center() - window.geometry().center()).manhattanLength(), 6);
        box.hide();
    }
}

TEST(MessageDialog, TableCells)
{
    MessageDialog box;
    box.setMode(MessageDialog::CompactTable);
    box.setTableInfo(1, 4, true);
    box.setTableRowInfo(1, {"1234567890", "12345678901", "7", "6000 kbps"}, true);
    box.setTableItemText(2, 0, "outside");
    const auto& table = find<QTableWidget>(box, "tableWidget");
    ASSERT_EQ(table.rowCount(), 2);
    EXPECT_EQ(table.item(1, 0)->text(), "1234567890");
    EXPECT_EQ(table.item(1, 1)->text(), "1234567890...");
    EXPECT_FALSE(table.item(1, 2)->icon().isNull());
    box.setTableItemStatus(1, {{2, "7"}, {9, "outside"}});
    EXPECT_EQ(table.item(1, 2)->text(), "7");
    EXPECT_TRUE(table.item(1, 2)->icon().isNull());
}

TEST(MessageDialog, ProgressStopsAtItsCeiling)
{
    MessageDialog box;
    box.setMode(MessageDialog::Progress);
    const auto& bar = find<QProgressBar>(box, "progressBar_2");
    box.startProgressAnimation(200, 1, 40);
    ASSERT_TRUE(waitFor([&] { return bar.value() >= 5; }));
    EXPECT_LE(bar.value(), 40);
    // A running animation would overwrite the value.
    box.stopProgressAnimation(true, 39);
    box.startProgressAnimation(200, 1, 40);
    passTimers(1000);
    EXPECT_LE(bar.value(), 40);
    box.stopProgressAnimation(true, 100);
    passTimers(200);
    EXPECT_EQ(find<QLabel>(box, "labelProgressPageValue").text(), "100");
}

TEST(MessageDialog, OnlyWebLinksAreOpened)
{
    const Opener opener("echo \"$1\" >> \"$0.log\"");
    MessageDialog box;
    box.setMode(MessageDialog::TextWithLink);
    show(box);
    for (const char* address :
         {"file:///bin/sh", "ssh://example.org", "/bin/sh", "https://example.org/help"}) {
        box.setLinkInfo(true, "Help", address);
        click(box, "btnLink_3");
    }
    QFile log(opener.folder.filePath("xdg-open.log"));
    ASSERT_TRUE(waitFor([&] { return log.size() > 0; }) && log.open(QIODevice::ReadOnly));
    EXPECT_EQ(log.readAll().toStdString(), "https://example.org/help\n");
}

TEST(Desktop, ShowsThePathOfAFolderWhenThereIsNoFileManager)
{
    const Opener opener("exit 3");
    ModalAnswer message("btnCancel");
    Desktop::openFolder(opener.folder.path());
    EXPECT_TRUE(message.wait());
    EXPECT_TRUE(message.text().contains(opener.folder.path()));
}

// The screenshots are for judging the look by eye.
TEST(MessageDialog, EveryPageShowsItsText)
{
    for (int mode = MessageDialog::Text; mode <= MessageDialog::CompactTable; ++mode) {
        MessageDialog box;
        box.setMode(mode);
        box.setTitle("Streaming");
        box.setText("Stop streaming?", "Two services are on air. The recording goes on.",
                    mode == MessageDialog::SdCardQuestion ? "Don't ask again" : "");
        box.setButtonInfo(true, "Stop", true, "Keep on air", mode == MessageDialog::Table, "Try again");
        box.setInitInputString("Rehearsal");
        box.setLinkInfo(true, "Support", {});
        box.setProgressValue(40);
        box.updateErrorMsgAndBtn(false);
        const bool compact = mode == MessageDialog::CompactTable;
        box.setTableRowInfo(0, {"Facebook", "Rehearsal room", compact ? "0" : "On air", "6000 kbps"},
                            compact);
        box.setTableRowInfo(
            1, {"RTMP", "Backup", compact ? "2" : "The server does not answer. Check its address.", "0 kbps"},
            compact);
        show(box);
        EXPECT_EQ(visibleText(box).count("Stop streaming?"), 1) << mode;
        EXPECT_EQ(find(box, "btnRed").isEnabled(),
                  mode != MessageDialog::TextInput && mode != MessageDialog::SdCardQuestion);
        screenshot(box, QString("message-%1").arg(mode, 2, 10, QChar('0')));
    }
}

TEST(Toast, WidensAndIsWithdrawnOnlyByItsOwnId)
{
    DialogToast toast;
    toast.setDesText("Short");
    EXPECT_EQ(toast.size(), QSize(439, 60));
    toast.setDesText("The camera is being used by another program, so it cannot be shown here.");
    toast.showToast(1);
    screenshot(toast, "toast");
    EXPECT_GE(find(toast, "label").width(), find(toast, "label").sizeHint().width());
    toast.hideToast(2);
    EXPECT_TRUE(toast.isVisible());
    toast.hideToast(1);
    EXPECT_FALSE(toast.isVisible());
}

TEST(Toast, ReplacesTheOtherOneOfItsWindow)
{
    QWidget window;
    DialogMsgForSnapshot saved(&window);
    DialogToast toast(&window);
    saved.showToast();
    toast.showToast();
    EXPECT_TRUE(toast.isVisible());
    EXPECT_FALSE(saved.isVisible());
}

TEST(Toast, HidesByItself)
{
    DialogMsgForSnapshot toast;
    toast.setPath("/home/user/Videos/Vireocast");
    toast.showToast();
    EXPECT_TRUE(toast.isVisible());
    screenshot(toast, "toast-snapshot");
    EXPECT_TRUE(waitFor([&] { return !toast.isVisible(); }));
}

TEST(DialogRemainSpace, ShowsOnlyPositiveTimes)
{
    DialogRemainSpace popup;
    popup.setRemainPcTime(360'000 + 125);
    popup.setRemainSdTime({{"a", 7200}, {"b", 59}});
    EXPECT_EQ(visibleText(popup),
              "Time left on this computer: 100:02:05\nTime left on the SD card: 00:00:59");
    screenshot(popup, "remaining-time");
    const int twoLines = popup.height();
    popup.setRemainPcTime(0);
    EXPECT_EQ(visibleText(popup), "Time left on the SD card: 00:00:59");
    EXPECT_LT(popup.height(), twoLines);
}

TEST(DialogInstructions, AnimatesUntilItIsClosed)
{
    DialogInstructions dialog;
    show(dialog);
    const QImage first = grab(dialog);
    EXPECT_TRUE(waitFor([&] { return grab(dialog) != first; }));
    screenshot(dialog, "instructions");
    click(dialog, "btnDone");
    EXPECT_EQ(dialog.result(), QDialog::Accepted);
}
