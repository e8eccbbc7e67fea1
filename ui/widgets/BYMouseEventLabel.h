// A label that reports mouse events as signals.
#pragma once
#include "platform/api.h"
#include <QLabel>

class VC_API BYMouseEventLabel : public QLabel {
    Q_OBJECT
public:
    using QLabel::QLabel;

signals:
    void MouseClickSignal();
    void MouseReleaseSignal();
    void MouseMoveInSignal();
    void MouseMoveOutSignal();

protected:
    void mousePressEvent(QMouseEvent*) override { emit MouseClickSignal(); }
    void mouseReleaseEvent(QMouseEvent*) override { emit MouseReleaseSignal(); }
    void enterEvent(QEnterEvent*) override { emit MouseMoveInSignal(); }
    void leaveEvent(QEvent*) override { emit MouseMoveOutSignal(); }
};
