// The 24 x 24 circle that turns while the user waits. It only uses a timer while it is visible.
#pragma once
#include "platform/api.h"
#include <QBasicTimer>
#include <QIcon>
#include <QWidget>

class VC_API WaitingCircle : public QWidget {
    Q_OBJECT
public:
    explicit WaitingCircle(QWidget* parent = nullptr);
    void setRunning(bool running);

protected:
    bool event(QEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    QIcon m_icon;
    QBasicTimer m_timer;
    bool m_running = true;
    int m_angle = 0;
};
