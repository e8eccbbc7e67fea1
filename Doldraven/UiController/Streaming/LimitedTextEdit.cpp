#include "Doldraven/UiController/Streaming/LimitedTextEdit.h"

#include "ui/Look.h"
#include <QLabel>
#include <QPlainTextEdit>
#include <QVBoxLayout>

LimitedTextEdit::LimitedTextEdit(const QString& editName, const QString& counterName, int editHeight)
    : m_edit(new QPlainTextEdit), m_counter(new QLabel)
{
    m_edit->setObjectName(editName);
    m_edit->setFixedHeight(editHeight);
    m_edit->setTabChangesFocus(true);
    m_edit->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    m_counter->setObjectName(counterName);
    Look::setClass(m_counter, "rowInfo");
    connect(m_edit, &QPlainTextEdit::textChanged, this, &LimitedTextEdit::enforceLimit);

    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(4);
    column->addWidget(m_edit);
    column->addWidget(m_counter, 0, Qt::AlignRight);
}

void LimitedTextEdit::reset(const QString& text, int limit)
{
    m_limit = limit;
    m_edit->setPlainText(text);
    enforceLimit();
}

QString LimitedTextEdit::text() const
{
    return m_edit->toPlainText();
}

void LimitedTextEdit::enforceLimit()
{
    const QString current = text();
    if (const int excess = int(current.size()) - m_limit; excess > 0) {
        // What was just typed or pasted ends at the cursor. Text that was set as a whole loses its tail.
        QTextCursor cursor = m_edit->textCursor();
        const int end = cursor.position() >= excess ? cursor.position() : int(current.size());
        int start = end - excess;
        // Half of an emoji is not valid text.
        if (start > 0 && current[start].isLowSurrogate()) --start;
        const QSignalBlocker blocker(m_edit);
        cursor.setPosition(start);
        cursor.setPosition(end, QTextCursor::KeepAnchor);
        cursor.removeSelectedText();
    }
    m_counter->setText(QStringLiteral("(%1/%2)").arg(text().size()).arg(m_limit));
    emit textChanged();
}
