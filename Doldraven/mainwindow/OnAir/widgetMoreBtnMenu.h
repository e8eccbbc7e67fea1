// The record options behind the tool row's "more" button.
#pragma once
#include <QMenu>

class widgetMoreBtnMenu : public QMenu {
    Q_OBJECT

public:
    explicit widgetMoreBtnMenu(QWidget* parent);

    void popUpBelowParent();
};
