#include "Doldraven/UiController/Sources/WidgetAdvanceFunction.h"
#include "ui/Build.h"
#include "ui/Look.h"
#include <QLabel>
#include <QMenu>

// The menu handles all input: the row ignores it, so it passes on to the menu below.
WidgetAdvanceFunction::WidgetAdvanceFunction(QWidget* parent)
    : QWidget(parent), m_text(Build::add<QLabel>(Build::row(this), "labelAction"))
{
    Build::style(this, "WidgetAdvanceFunction");
    setMouseTracking(true);
    m_text->setAttribute(Qt::WA_TransparentForMouseEvents);
    m_text->setIndent(0);
}

void WidgetAdvanceFunction::setText(const QString& text)
{
    m_text->setText(text);
}

void WidgetAdvanceFunction::setHoverState(bool hover)
{
    Look::setStyleProperty(this, "hover", hover);
}

void WidgetAdvanceFunction::leaveEvent(QEvent*)
{
    setHoverState(false);
}

QCustomAction::QCustomAction(const QString& text, QMenu* menu) : QWidgetAction(menu)
{
    auto* row = new WidgetAdvanceFunction;
    row->setText(text);
    setText(text);
    setDefaultWidget(row);
    connect(menu, &QMenu::hovered, row,
            [this, row](const QAction* chosen) { row->setHoverState(chosen == this); });
}
