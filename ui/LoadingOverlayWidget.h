// Covers its parent with a dark layer and a progress ring, and blocks the mouse there, while slow work runs.
//
//   overlay->setOnShown([this] { loadScenes(); });      runs once, after the overlay has been painted
//   overlay->showOverlay();
//   … overlay->hideOverlay();                           completes the ring within a second, then hides
#pragma once
#include "platform/api.h"
#include <QElapsedTimer>
#include <QPointer>
#include <QTimer>
#include <QWidget>
#include <functional>

// A ring that fills within five seconds.
class VC_API LoadingCircularProgressWidget : public QWidget {
    Q_OBJECT
public:
    explicit LoadingCircularProgressWidget(QWidget* parent = nullptr);

    void restart();
    // Completes the ring within a second, then calls back; at once if it is already full.
    void finish(std::function<void()> onFinished);

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    void advance();

    QTimer m_timer;
    QElapsedTimer m_clock;
    bool m_finishing = false;
    double m_progress = 0;
    double m_finishFrom = 0;
    std::function<void()> m_onFinished;
};

class VC_API LoadingOverlayWidget : public QWidget {
    Q_OBJECT
public:
    explicit LoadingOverlayWidget(QWidget* parent);

    // The ring is centred on this widget while it is visible, otherwise on the parent. May be null.
    void setTargetWidget(QObject* target);
    void setOnShown(std::function<void()> work);
    void showOverlay();
    void hideOverlay();

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    void reposition();
    void postWork();

    LoadingCircularProgressWidget* m_progress;
    QPointer<QWidget> m_target;
    QPixmap m_backdrop;
    bool m_workDue = false;
    std::function<void()> m_onShown;
};
