#include "service/Halvorin/Ui/DevLogWindow.h"
#include "service/Halvorin/Core/LogLines.h"
#include <QApplication>
#include <QClipboard>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QStringBuilder>

namespace {

// The service runs for weeks, and clients decide what the lines hold.
constexpr int maxLines = 5000;
constexpr int maxLineLength = 2000;

} // namespace

DevLogWindow::DevLogWindow()
{
    setTitle("Action Log (Developer)");
    makeResizable({600, 400});
    makeStandalone();
    setAttribute(Qt::WA_QuitOnClose, false);

    QVBoxLayout* column = bodyColumn();
    QHBoxLayout* row = addRow(column);
    addCaption(row, "labelLogs", "Live Service Logs:");
    row->addStretch();
    connect(addPushButton(row, "btnClear", "Clear"), &QPushButton::clicked, this, &DevLogWindow::clearLog);
    connect(addPushButton(row, "btnCopyAll", "Copy All"), &QPushButton::clicked, this, [this] {
        flush();
        QApplication::clipboard()->setText(m_view->toPlainText());
    });
    m_view = addCodeView(column, "logView");
    m_view->setMaximumBlockCount(maxLines);
    setFocus();

    m_flushTimer.setSingleShot(true);
    m_flushTimer.setInterval(100);
    connect(&m_flushTimer, &QTimer::timeout, this, &DevLogWindow::flush);
}

void DevLogWindow::appendLog(const QString& message)
{
    m_pending << u'[' % QLatin1String(logTime()) % u"] " % message.left(maxLineLength);
    if (m_pending.size() > maxLines) m_pending.removeFirst();
    if (isVisible() && !m_flushTimer.isActive()) m_flushTimer.start();
}

void DevLogWindow::clearLog()
{
    m_pending.clear();
    m_view->clear();
}

void DevLogWindow::showEvent(QShowEvent* event)
{
    CompanionDialog::showEvent(event);
    flush();
}

void DevLogWindow::flush()
{
    if (m_pending.isEmpty()) return;
    m_view->appendPlainText(std::exchange(m_pending, {}).join('\n'));
    m_view->moveCursor(QTextCursor::End);
}
