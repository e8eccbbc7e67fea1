// Explains the gesture that starts and pauses the AI framing. It appears beside the mouse.
#pragma once
#include <QWidget>

class WidgetToolTip : public QWidget {
    Q_OBJECT

public:
    explicit WidgetToolTip(QWidget* parent);
    void showAt(const QPoint& globalPosition);
};
