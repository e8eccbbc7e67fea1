// The list widget of the source panel and the scene strip.
#pragma once
#include "platform/api.h"
#include <QListWidget>

class VC_API QListWidgetCustom : public QListWidget {
    Q_OBJECT
public:
    using QListWidget::QListWidget;

signals:
    void dragEnded(); // wherever the row was dropped

protected:
    void startDrag(Qt::DropActions actions) override
    {
        QListWidget::startDrag(actions);
        emit dragEnded();
    }
};
