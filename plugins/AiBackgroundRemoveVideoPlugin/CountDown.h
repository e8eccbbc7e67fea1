// Counts the seconds down in a corner of the preview, and then deletes itself. Clicks go through it.
#pragma once
#include "ui/PreviewOverlay.h"
#include <functional>

class CountDown : public PreviewOverlay {
    Q_OBJECT

public:
    // `done` is called once: with true after the last second, or with false if this is deleted before.
    CountDown(QWidget* preview, int seconds, std::function<void(bool complete)> done);
    ~CountDown() override;

protected:
    void resizeEvent(QResizeEvent* event) override;
    void paintEvent(QPaintEvent* event) override;
    void timerEvent(QTimerEvent* event) override;

private:
    QRect disc() const;
    void finish(bool complete);

    int m_seconds;
    std::function<void(bool)> m_done;
};
