// A label that reports mouse events as signals.
#pragma once
#include "platform/api.h"
#include <QLabel>
#include <QMouseEvent>

class VC_API BYMouseEventLabel : public QLabel {
    Q_OBJECT
public:
    using QLabel::QLabel;

signals:
    // Of the left button.
    void MouseClickSignal();
    void MouseReleaseSignal(); // on the label
    void MouseMoveInSignal();
    void MouseMoveOutSignal();

protected:
    void mousePressEvent(QMouseEvent* event) override
    {
        if (event->button() == Qt::LeftButton) emit MouseClickSignal();
    }
    void mouseReleaseEvent(QMouseEvent* event) override
    {
        if (event->button() == Qt::LeftButton && rect().contains(event->position().toPoint()))
            emit MouseReleaseSignal();
    }
    void enterEvent(QEnterEvent*) override { emit MouseMoveInSignal(); }
    void leaveEvent(QEvent*) override { emit MouseMoveOutSignal(); }
};
