#include "ui/widgets/ElidedLabel.h"
#include "ui/Look.h"

ElidedLabel::ElidedLabel(const QString& objectName, const QString& cssClass, QWidget* parent) : QLabel(parent)
{
    setObjectName(objectName);
    Look::setClass(this, cssClass);
    // Window titles and file names come from outside and must not be read as markup.
    setTextFormat(Qt::PlainText);
    setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);
}

void ElidedLabel::setFullText(const QString& text, const QString& details)
{
    m_fullText = text.simplified();
    m_details = details;
    fit();
}

void ElidedLabel::fit()
{
    setText(fontMetrics().elidedText(m_fullText, Qt::ElideRight, width()));
    const QString tip = m_details.isEmpty() && text() != m_fullText ? m_fullText : m_details;
    setToolTip(tip.isEmpty() ? QString() : "<p>" + tip.toHtmlEscaped() + "</p>");
}

void ElidedLabel::resizeEvent(QResizeEvent* event)
{
    QLabel::resizeEvent(event);
    fit();
}
