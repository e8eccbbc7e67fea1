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

void ElidedLabel::setFullText(const QString& text)
{
    m_fullText = text.simplified();
    setText(fontMetrics().elidedText(m_fullText, Qt::ElideRight, width()));
    setToolTip(QLabel::text() == m_fullText ? QString() : "<p>" + m_fullText.toHtmlEscaped() + "</p>");
}

void ElidedLabel::resizeEvent(QResizeEvent* event)
{
    QLabel::resizeEvent(event);
    setFullText(m_fullText);
}
