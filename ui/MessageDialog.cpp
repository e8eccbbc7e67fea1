#include "ui/MessageDialog.h"
#include "ui/AutoLogger.h"
#include "ui/Desktop.h"
#include "ui/MessageDialogForm.h"
#include "ui/StatusTable.h"
#include "ui/Texts.h"
#include "ui/widgets/WaitingCircle.h"
#include <QCheckBox>
#include <QCloseEvent>
#include <QKeyEvent>
#include <QLabel>
#include <QLayout>
#include <QLineEdit>
#include <QPointer>
#include <QProgressBar>
#include <QPushButton>
#include <QTextDocumentFragment>

namespace {

constexpr int maximumBoxWidth = 720;

QSize baseSizeOf(int mode)
{
    switch (mode) {
    case MessageDialog::SdCardQuestion:
        return {410, 300};
    case MessageDialog::Table:
        return {560, 400};
    case MessageDialog::CompactTable:
        return {410, 400};
    default:
        return {410, 225};
    }
}

// Replaces a default text. A text that is no id translates to itself, so it survives a change of language.
void setFixedText(QObject* target, const QString& text)
{
    Texts::bind(target, text);
}

void setLine(QLabel* label, const QString& text)
{
    label->setText(text);
    label->setVisible(!text.isEmpty());
}

MessageDialog* createQuestion(QWidget* parent, const QString& title, const QString& text,
                              const QString& detail, const QString& primaryText, const QString& cancelText)
{
    MessageDialog* const box = MessageDialog::create(parent, title, text, detail);
    box->setButtonInfo(true, primaryText.isEmpty() ? uiText("LAB_OK") : primaryText, true,
                       cancelText.isEmpty() ? uiText("LAB_BTN_CANCEL") : cancelText);
    return box;
}

} // namespace

MessageDialog::MessageDialog(QWidget* parent) : MessageDialog(false, parent) {}

MessageDialog::MessageDialog(bool stayOnTop, QWidget* parent)
    : FramelessDialog(parent), m_form(std::make_unique<Form>(*this)),
      m_progressAnimation(m_form->progressBar, "value")
{
    setObjectName("MessageDialog");
    setWindowFlag(Qt::WindowStaysOnTopHint, stayOnTop);
    body()->setFocusPolicy(Qt::ClickFocus);
    m_progressAnimation.setDuration(3000);

    closeButton()->disconnect(this);
    connect(closeButton(), &QPushButton::clicked, this, &MessageDialog::onCloseDialog);
    connect(&m_closeTimer, &QTimer::timeout, this, &MessageDialog::onCloseDialog);
    connect(&m_progressTimer, &QTimer::timeout, this, &MessageDialog::advanceProgress);
    connect(m_form->primaryButton, &QPushButton::clicked, this, &MessageDialog::onPrimaryClicked);
    connect(m_form->cancelButton, &QPushButton::clicked, this, &MessageDialog::onCancelClicked);
    connect(m_form->tryButton, &QPushButton::clicked, this, [this] { done(TryAgain); });
    connect(m_form->linkButton, &QPushButton::clicked, this, [this] { Desktop::openAddress(m_linkTarget); });
    connect(m_form->input, &QLineEdit::textChanged, this, &MessageDialog::applyInputRules);
}

MessageDialog::~MessageDialog() = default;

void MessageDialog::inform(QWidget* parent, const QString& title, const QString& text, const QString& detail)
{
    MessageDialog* const box = create(parent, title, text, detail);
    box->setButtonInfo(true, uiText("LAB_OK"));
    box->exec();
}

bool MessageDialog::confirm(QWidget* parent, const QString& title, const QString& text, const QString& detail,
                            const QString& primaryText, const QString& cancelText)
{
    return createQuestion(parent, title, text, detail, primaryText, cancelText)->exec() == Accepted;
}

MessageDialog* MessageDialog::notify(QWidget* parent, const QString& title, const QString& text,
                                     const QString& detail)
{
    MessageDialog* const box = create(parent, title, text, detail);
    box->open();
    return box;
}

MessageDialog* MessageDialog::ask(QWidget* parent, const QString& title, const QString& text,
                                  const QString& detail, const QString& primaryText,
                                  const QString& cancelText)
{
    MessageDialog* const box = createQuestion(parent, title, text, detail, primaryText, cancelText);
    box->open();
    return box;
}

MessageDialog* MessageDialog::create(QWidget* parent, const QString& title, const QString& text,
                                     const QString& detail)
{
    auto* const box = new MessageDialog(parent);
    box->setAttribute(Qt::WA_DeleteOnClose);
    box->setMode(Text);
    box->setTitle(title);
    box->setText(text, detail);
    box->setButtonInfo(false, {}, true, uiText("LAB_CLOSE"));
    return box;
}

void MessageDialog::showWithoutInterrupting()
{
    m_quietWindow.show();
}

void MessageDialog::notifyDesktop()
{
    QStringList text;
    const StatusTable& table = *m_form->table;
    for (int row = 0; table.isVisible() && row < table.rowCount(); ++row) {
        QStringList cells;
        for (int column = 0; column < table.columnCount(); ++column)
            if (const QTableWidgetItem* const cell = table.item(row, column)) cells += cell->text();
        text += cells.join(" · ");
    }
    for (const QLabel* label : body()->findChildren<QLabel*>()) {
        if (!label->isVisible() || label->text().isEmpty()) continue;
        const bool isHtml = label->textFormat() == Qt::RichText;
        text += isHtml ? QTextDocumentFragment::fromHtml(label->text()).toPlainText() : label->text();
    }
    m_announcement = std::make_unique<Desktop::Announcement>(windowTitle(), text.join('\n'));
}

void MessageDialog::setMode(int mode)
{
    AutoLogger trace("MessageDialog::setMode");
    Form& form = *m_form;
    const std::array pageOfMode{form.textPage,     form.inputPage,   form.checkBoxPage, form.textPage,
                                form.progressPage, form.linkPage,    form.sdCardPage,   form.waitingPage,
                                form.tablePage,    form.waitingPage, form.tablePage};
    m_mode = mode;
    setCloseButtonVisible(false);
    if (mode < 0 || mode >= std::ssize(pageOfMode)) return;
    form.showPage(pageOfMode[mode]);
    if (mode != TextInput) form.primaryButton->setEnabled(true);
    if (isVisible()) fitToContents();
}

void MessageDialog::setText(const QString& text1, const QString& text2, const QString& text3)
{
    AutoLogger trace("MessageDialog::setText");
    Form& form = *m_form;
    switch (m_mode) {
    case SdCardQuestion:
        setFixedText(form.sdCardText, text1);
        setFixedText(form.sdCardCheckBox, text3);
        form.sdCardCheckBox->setVisible(!text3.isEmpty());
        break;
    case Waiting:
    case WaitingWithCancel:
        form.waitingText->setText(text1);
        break;
    case Table:
    case CompactTable:
        setLine(form.aboveTable, text1);
        setLine(form.belowTable, text2);
        break;
    default:
        for (const auto& lines : {form.lines, form.checkBoxLines}) {
            setLine(lines[0], text1);
            setLine(lines[1], text2);
            setLine(lines[2], text3);
        }
        for (QLabel* label : {form.progressText, form.linkText, form.inputTitle}) label->setText(text1);
    }
    if (isVisible()) fitToContents();
}

void MessageDialog::setButtonInfo(bool showPrimary, const QString& primaryText, bool showCancel,
                                  const QString& cancelText, bool showTry, const QString& tryText)
{
    const auto configure = [](QPushButton* button, bool visible, const QString& text) {
        setFixedText(button, text);
        button->setVisible(visible);
        // An explicit minimum overrides the size hint, so it has to include the text.
        button->setMinimumWidth(std::max(110, button->sizeHint().width()));
    };
    configure(m_form->primaryButton, showPrimary, primaryText);
    configure(m_form->cancelButton, showCancel, cancelText);
    configure(m_form->tryButton, showTry, tryText);
    (showPrimary ? m_form->primaryButton : m_form->cancelButton)->setDefault(true);
    if (isVisible()) fitToContents();
}

void MessageDialog::startCloseTimer(int milliseconds)
{
    m_closeTimer.start(milliseconds);
}

void MessageDialog::setEmitLeftButtonSignal(bool enabled)
{
    m_emitLeft = enabled;
}

void MessageDialog::setEmitRightButtonSignal(bool enabled)
{
    m_emitRight = enabled;
}

void MessageDialog::setInitInputString(const QString& text)
{
    m_initialInput = text;
    m_form->input->setText(text);
    applyInputRules();
}

void MessageDialog::setExistText(const QStringList& texts)
{
    m_existingTexts = texts;
    applyInputRules();
}

void MessageDialog::setRequireInputChange(bool required)
{
    m_requireInputChange = required;
    applyInputRules();
}

void MessageDialog::initCompareString(const QString& text)
{
    m_acceptedUnchanged = text;
    applyInputRules();
}

void MessageDialog::setTextInputBoxTitle(const QString& title)
{
    m_form->inputTitle->setText(title);
}

QString MessageDialog::getTextBoxString() const
{
    return m_form->input->text();
}

void MessageDialog::applyInputRules()
{
    if (m_mode != TextInput) return;
    const QString text = getTextBoxString();
    const bool unchanged = text == m_initialInput;
    const bool taken = m_existingTexts.contains(text) && (m_requireInputChange || !unchanged);
    const bool changeMissing = m_requireInputChange && unchanged && text != m_acceptedUnchanged;
    m_form->primaryButton->setEnabled(!text.isEmpty() && !taken && !changeMissing);
}

void MessageDialog::setRichTextWithLinks()
{
    QLabel* label = m_form->lines[0];
    label->setTextFormat(Qt::RichText);
    label->disconnect(this);
    connect(label, &QLabel::linkActivated, this, [](const QString& link) { Desktop::openAddress(link); });
}

void MessageDialog::setTextLinkClickable()
{
    QLabel* label = m_form->lines[0];
    label->setTextFormat(Qt::RichText);
    label->setTextInteractionFlags(Qt::TextBrowserInteraction);
    label->disconnect(this);
    connect(label, &QLabel::linkActivated, this, &MessageDialog::onSignalLinkClicked);
}

void MessageDialog::setLinkInfo(bool visible, const QString& text, const QString& url)
{
    m_linkTarget = url;
    m_form->linkButton->setText(text);
    m_form->linkButton->setVisible(visible);
}

bool MessageDialog::isCheckBoxChecked() const
{
    return (m_mode == TextWithCheckBox ? m_form->checkBox : m_form->sdCardCheckBox)->isChecked();
}

void MessageDialog::updateErrorMsgAndBtn(bool bSdCard)
{
    if (m_mode != SdCardQuestion) return;
    m_form->sdCardWarning->setVisible(!bSdCard);
    m_form->primaryButton->setEnabled(bSdCard);
}

void MessageDialog::setProgressValue(int value)
{
    m_form->progressBar->setValue(value);
}

void MessageDialog::startProgressAnimation(int intervalMs, int steps, int ceiling)
{
    if (steps > 0) m_progressSteps = steps;
    if (ceiling > 0) m_progressCeiling = ceiling;
    m_progressTimer.start(intervalMs > 0 ? intervalMs : 500);
}

void MessageDialog::advanceProgress()
{
    const int value = m_form->progressBar->value();
    m_progressAnimation.stop();
    m_progressAnimation.setStartValue(value);
    m_progressAnimation.setEndValue(std::min(m_progressCeiling, value + m_progressCeiling / m_progressSteps));
    m_progressAnimation.start();
}

void MessageDialog::stopProgressAnimation(bool setValue, int value)
{
    m_progressTimer.stop();
    m_progressAnimation.stop();
    if (setValue) setProgressValue(value);
}

void MessageDialog::setLoadingAnimationRunning(bool running)
{
    m_form->waitingCircle->setRunning(running);
}

void MessageDialog::setTableInfo(int rows, int columns, bool compact)
{
    m_form->table->setShape(rows, columns, compact);
}

void MessageDialog::setTableRowInfo(int row, const QStringList& cells, bool compact)
{
    StatusTable& table = *m_form->table;
    table.setShape(std::max(table.rowCount(), row + 1), cells.size(), compact);
    for (int column = 0; column < cells.size(); ++column) {
        if (compact && column == StatusTable::statusColumn)
            table.setLight(row, cells[column]);
        else
            table.setCellText(row, column, cells[column]);
    }
}

void MessageDialog::setTableItemText(int row, int column, const QString& text)
{
    m_form->table->setCellText(row, column, text);
}

void MessageDialog::setTableItemStatus(int row, const QMap<int, QString>& cells)
{
    for (const auto [column, text] : cells.asKeyValueRange()) {
        if (column == StatusTable::statusColumn && (text == "0" || text == "1" || text == "2"))
            m_form->table->setLight(row, text);
        else
            m_form->table->setCellText(row, column, text);
    }
}

void MessageDialog::onPrimaryClicked()
{
    AutoLogger trace("MessageDialog::onPrimaryClicked");
    m_closeTimer.stop();
    if (m_mode == TextWithSignals || m_emitLeft)
        emit leftButtonClicked();
    else
        accept();
}

void MessageDialog::onCancelClicked()
{
    AutoLogger trace("MessageDialog::onCancelClicked");
    m_closeTimer.stop();
    const QPointer alive = this;
    if (m_mode == TextWithSignals || m_mode == WaitingWithCancel || m_emitRight) emit rightButtonClicked();
    if (alive) reject();
}

void MessageDialog::onCloseDialog()
{
    AutoLogger trace("MessageDialog::onCloseDialog");
    m_closeTimer.stop();
    const QPointer alive = this;
    if (m_mode == TextWithSignals) emit rightButtonClicked();
    if (alive) reject();
}

void MessageDialog::done(int result)
{
    // A timer left running would reject the next question of a reused box.
    m_closeTimer.stop();
    FramelessDialog::done(result);
}

// Callers that wait for rightButtonClicked() must learn of Escape and Alt+F4 too.
void MessageDialog::dismiss()
{
    m_form->cancelButton->isVisible() ? onCancelClicked() : onCloseDialog();
}

void MessageDialog::keyPressEvent(QKeyEvent* event)
{
    event->matches(QKeySequence::Cancel) ? dismiss() : FramelessDialog::keyPressEvent(event);
}

void MessageDialog::closeEvent(QCloseEvent* event)
{
    event->spontaneous() && isVisible() ? dismiss() : FramelessDialog::closeEvent(event);
}

void MessageDialog::setVisible(bool visible)
{
    if (visible && !isVisible()) {
        ensurePolished();
        applyInputRules();
        setLoadingAnimationRunning(true);
        fitToContents();
        m_form->input->selectAll();
        // No button starts with the focus, so a space typed for another window cannot answer the question.
        (m_mode == TextInput ? m_form->input : body())->setFocus();
    }
    m_announcement.reset();
    FramelessDialog::setVisible(visible);
    if (visible && testAttribute(Qt::WA_ShowWithoutActivating)) notifyDesktop();
}

void MessageDialog::fitToContents()
{
    // Changed size hints would only reach the outer layouts on later turns of the event loop.
    for (QLayout* inner : findChildren<QLayout*>()) {
        inner->invalidate();
        inner->parentWidget()->updateGeometry();
    }
    const QSize base = baseSizeOf(m_mode);
    const int width = std::clamp(layout()->totalMinimumSize().width(), base.width(), maximumBoxWidth);
    setFixedSize(width, std::max(base.height(), layout()->totalHeightForWidth(width)));
}
