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
    QString current = text();
    if (current.size() > m_limit) {
        current.truncate(m_limit);
        // Half of an emoji is not valid text.
        if (!current.isEmpty() && current.back().isHighSurrogate()) current.chop(1);
        const QSignalBlocker blocker(m_edit);
        const int position = m_edit->textCursor().position();
        m_edit->setPlainText(current);
        QTextCursor cursor = m_edit->textCursor();
        cursor.setPosition(qMin(position, int(current.size())));
        m_edit->setTextCursor(cursor);
    }
    m_counter->setText(QStringLiteral("(%1/%2)").arg(current.size()).arg(m_limit));
    emit textChanged();
}
