#include "Doldraven/FunctionWidget/WidgetDescription.h"
#include "Doldraven/FunctionWidget/WidgetFunctionBtn.h"
#include "ui/Look.h"
#include "ui/Texts.h"
#include <QEvent>
#include <QPushButton>

WidgetDescription::WidgetDescription(QWidget* parent) : QWidget(parent)
{
    setObjectName("WidgetDescription");
}

void WidgetDescription::describe(WidgetFunctionBtn* button)
{
    auto* name = new QPushButton(this);
    name->setFocusPolicy(Qt::NoFocus);
    Look::setClass(name, "functionName");
    Texts::onLanguageChange(name, [name, button] { name->setText(button->getDesText()); });
    connect(name, &QPushButton::clicked, button, [button] { button->forceToCheck(true); });
    button->installEventFilter(this);
    m_entries.append({button, name});
}

bool WidgetDescription::eventFilter(QObject*, QEvent* event)
{
    if (event->type() == QEvent::Move || event->type() == QEvent::EnabledChange) updateDescription();
    return false;
}

void WidgetDescription::resizeEvent(QResizeEvent*)
{
    updateDescription();
}

void WidgetDescription::showEvent(QShowEvent*)
{
    updateDescription();
}

void WidgetDescription::updateDescription()
{
    const int top = mapTo(window(), QPoint()).y();
    for (const auto& [button, name] : m_entries) {
        name->setGeometry(0, button->mapTo(window(), QPoint()).y() - top, width(), button->height());
        name->setEnabled(button->isEnabled());
        name->setVisible(!button->isHidden() && !button->getDesText().isEmpty());
    }
}
