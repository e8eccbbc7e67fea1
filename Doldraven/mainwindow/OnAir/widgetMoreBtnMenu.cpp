#include "Doldraven/mainwindow/OnAir/widgetMoreBtnMenu.h"
#include "Doldraven/Util/Tool.h"
#include "ui/Texts.h"

widgetMoreBtnMenu::widgetMoreBtnMenu(QWidget* parent) : QMenu(parent)
{
    setObjectName("widgetMoreBtnMenu");
    const auto addEntry = [this](const char* name, const char* textId) {
        QAction* action = addAction(QString());
        action->setObjectName(name);
        Texts::bind(action, textId);
        return action;
    };
    addEntry("actionHdrRecord", "LAB_OPEN_HDR")->setEnabled(false);
    connect(addEntry("actionOpenFolder", "LAB_OPEN_RECORD_FOLDER"), &QAction::triggered, &Tool::openFolder);
}

void widgetMoreBtnMenu::popUpBelowParent()
{
    const QWidget* button = parentWidget();
    popup(button->mapToGlobal(QPoint(button->width() - sizeHint().width(), button->height() + 4)));
}
