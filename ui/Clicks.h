// Clicks that were meant for what was in the same place before.
//
// - A button comes up where the user may just be clicking, and a click would be hard to undo: lockAtFirst().
// - A button takes the place of the one that was clicked, and would undo that: ignoreSecondClick(). A single
//   click counts at once.
// - A double click has a meaning of its own, and its first click may have closed a dialog that lay above:
//   isOwnDoubleClick().
// - A message opens by itself: MessageDialog::showWithoutInterrupting() waits for an open menu.
#pragma once
#include <QApplication>
#include <QElapsedTimer>
#include <QEvent>
#include <QTimer>
#include <QWidget>

namespace Clicks {

inline void lockAtFirst(QWidget* button, std::chrono::milliseconds time)
{
    button->setEnabled(false);
    QTimer::singleShot(time, button, [button] { button->setEnabled(true); });
}

inline void ignoreSecondClick(QWidget* button)
{
    struct Filter : QObject {
        using QObject::QObject;
        bool eventFilter(QObject*, QEvent* event) override
        {
            return event->type() == QEvent::MouseButtonDblClick;
        }
    };
    button->installEventFilter(new Filter(button));
}

// `sincePress` is the time since the widget was last pressed.
inline bool isOwnDoubleClick(const QElapsedTimer& sincePress)
{
    return sincePress.isValid() && !sincePress.hasExpired(QApplication::doubleClickInterval());
}

} // namespace Clicks
