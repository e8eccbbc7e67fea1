// An area with diagonal black hatching.
#pragma once
#include "platform/api.h"
#include <QWidget>

class VC_API WidgetPreviewRectArea : public QWidget {
    Q_OBJECT
public:
    using QWidget::QWidget;

protected:
    void paintEvent(QPaintEvent* event) override;
};
