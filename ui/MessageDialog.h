// The message box: a title, one of eight pages and up to three buttons. GUI thread only.
//
//   MessageDialog::inform(this, title, uiText("LAB_ENC_OVERLOADED"));
//   if (MessageDialog::confirm(this, title, question)) …
//
//   MessageDialog box(this);
//   box.setMode(MessageDialog::TextInput);        set the mode first: setText() depends on it
//   box.setTitle(uiText("LAB_RENAME"));
//   box.setButtonInfo(true, uiText("LAB_OK"), true, uiText("LAB_BTN_CANCEL"));
//   box.setInitInputString(name);
//   if (box.exec() == QDialog::Accepted) rename(box.getTextBoxString());
//
// All setters take translated texts. exec() returns 1 for the primary button ("btnRed"), 0 for "btnCancel",
// Escape, the close button and the close timer, and 2 for "btnTry". The box centres itself on its parent's
// window and grows when its text needs the room.
#pragma once
#include "ui/FramelessDialog.h"
#include "ui/QuietWindow.h"
#include <QMap>
#include <QPropertyAnimation>
#include <QTimer>
#include <memory>

namespace Desktop {
class Announcement;
}

class VC_API MessageDialog : public FramelessDialog {
    Q_OBJECT
public:
    enum Mode {
        Text = 0,
        TextInput = 1,
        TextWithCheckBox = 2,
        TextWithSignals = 3, // The primary button only signals; every way of cancelling signals too.
        Progress = 4,
        TextWithLink = 5,
        SdCardQuestion = 6,
        Waiting = 7,
        Table = 8,
        WaitingWithCancel = 9, // Cancelling emits rightButtonClicked().
        CompactTable = 10,
    };
    static constexpr int TryAgain = 2;

    explicit MessageDialog(QWidget* parent = nullptr);
    MessageDialog(bool stayOnTop, QWidget* parent);
    ~MessageDialog() override;

    // Shows a message with an OK button and waits for it.
    static void inform(QWidget* parent, const QString& title, const QString& text,
                       const QString& detail = {});
    // Asks a question and returns true for the primary button. Empty button texts mean OK and Cancel.
    static bool confirm(QWidget* parent, const QString& title, const QString& text,
                        const QString& detail = {}, const QString& primaryText = {},
                        const QString& cancelText = {});
    // These do not wait, and the box deletes itself. The first one shows a message with the button "Close",
    // the next one asks as confirm() does, and the last one leaves it to the caller to show the message.
    static MessageDialog* notify(QWidget* parent, const QString& title, const QString& text,
                                 const QString& detail = {});
    [[nodiscard]] static MessageDialog* ask(QWidget* parent, const QString& title, const QString& text,
                                            const QString& detail = {}, const QString& primaryText = {},
                                            const QString& cancelText = {});
    [[nodiscard]] static MessageDialog* create(QWidget* parent, const QString& title,
                                               const QString& text = {}, const QString& detail = {});

    // For a message that nobody asked for; see QuietWindow.h. While the user is in another program, the
    // desktop shows it, too.
    void showWithoutInterrupting();

    // Selects the page and hides the title bar's close button.
    void setMode(int mode);
    // Empty lines are hidden. In the table modes text1 stands above the table and text2 below it; in
    // SdCardQuestion text3 labels the check box.
    void setText(const QString& text1, const QString& text2 = {}, const QString& text3 = {});
    void setButtonInfo(bool showPrimary, const QString& primaryText, bool showCancel = false,
                       const QString& cancelText = {}, bool showTry = false, const QString& tryText = {});
    // Closes the box as its close button would, unless it has ended before.
    void startCloseTimer(int milliseconds);
    // The primary button emits leftButtonClicked() and leaves the box open.
    void setEmitLeftButtonSignal(bool enabled);
    // Cancelling also emits rightButtonClicked().
    void setEmitRightButtonSignal(bool enabled);

    // TextInput: the primary button is disabled while the input is empty, taken or (by default) unchanged.
    void setInitInputString(const QString& text);
    void setExistText(const QStringList& texts);
    void setRequireInputChange(bool required);
    // Allows this initial text to be confirmed unchanged.
    void initCompareString(const QString& text);
    void setTextInputBoxTitle(const QString& title);
    QString getTextBoxString() const;

    // Texts are plain unless one of the next two calls makes the first line rich text.
    // Links open in the browser.
    void setRichTextWithLinks();
    // Links emit onSignalLinkClicked().
    void setTextLinkClickable();
    // The link button of TextWithLink.
    void setLinkInfo(bool visible, const QString& text, const QString& url);

    bool isCheckBoxChecked() const;
    bool isCheckBoxChecked(bool& checked) const { return checked = isCheckBoxChecked(); }

    void setProgressValue(int value);
    // Lets the bar creep towards `ceiling`. Values of 0 or less mean 500 ms and the previous steps (10) and
    // ceiling (90).
    void startProgressAnimation(int intervalMs, int steps, int ceiling);
    void stopProgressAnimation(bool setValue, int value);
    void setLoadingAnimationRunning(bool running);

    // Columns 0 and 1 are cut to ten characters. In a compact row, column 2 is a status light: "0" green,
    // "1" yellow, anything else red.
    void setTableInfo(int rows, int columns, bool compact);
    void setTableRowInfo(int row, const QStringList& cells, bool compact);
    void setTableItemText(int row, int column, const QString& text);
    // Column 2 shows a light for "0", "1" and "2", and any other text as it is.
    void setTableItemStatus(int row, const QMap<int, QString>& cells);

signals:
    void onSignalLinkClicked(const QString& link);
    void leftButtonClicked();
    void rightButtonClicked();
    // For callers to emit; the box itself never does.
    void updateCheckStreamStatusTable();

public slots:
    void onCloseDialog();
    // SdCardQuestion: without a card, shows the warning and disables the primary button.
    void updateErrorMsgAndBtn(bool bSdCard);
    void done(int result) override;
    void setVisible(bool visible) override;

protected:
    void keyPressEvent(QKeyEvent* event) override;
    void closeEvent(QCloseEvent* event) override;

private:
    void onPrimaryClicked();
    void dismiss();
    void onCancelClicked();
    void applyInputRules();
    void advanceProgress();
    void fitToContents();
    void notifyDesktop();

    struct Form;
    std::unique_ptr<Form> m_form;
    int m_mode = Text;
    QString m_initialInput;
    QString m_acceptedUnchanged;
    QStringList m_existingTexts;
    QString m_linkTarget;
    bool m_requireInputChange = true;
    bool m_emitLeft = false;
    bool m_emitRight = false;
    QTimer m_closeTimer;
    QTimer m_progressTimer;
    QPropertyAnimation m_progressAnimation;
    int m_progressSteps = 10;
    int m_progressCeiling = 90;
    QuietWindow m_quietWindow{*this};
    std::unique_ptr<Desktop::Announcement> m_announcement;
};
