// Remembers the size and place of the main window and whether it was maximized, from one start to the next.
#pragma once
#include <QList>
#include <QObject>
#include <QRect>

class QWidget;

class WindowPlace : public QObject {
public:
    // Places `window`, which is not shown yet. Without a stored place it is centred at `initialSize`.
    WindowPlace(QWidget* window, QSize initialSize);

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    void store() const;

    QWidget* const m_window;
};

// The place for a window that was at `wanted`: on the screen that shows most of it, and no larger than that
// screen. A window that no screen shows is centred on the first one.
QRect placeOnScreen(const QRect& wanted, const QList<QRect>& screens);
