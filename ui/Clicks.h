// Clicks that were meant for what was in the same place before.
//
// - A button comes up where the user may just be clicking, and a click would be hard to undo: lockAtFirst().
// - A second click on the same button would undo the first: ignoreSecondClick(). A single click counts at
//   once.
// - The first click of a double or triple click closed the dialog, deleted the row or opened the window: the
//   others would reach what is there now. dropStray() prevents it for the whole program.
// - A message opens by itself: MessageDialog::showWithoutInterrupting() waits for an open menu.
#pragma once
#include "platform/api.h"
#include <QApplication>
#include <QEvent>
#include <QTimer>
#include <QWidget>

namespace Clicks {

// To be called once, before the button is shown. It is disabled for `time` whenever it comes up.
inline void lockAtFirst(QWidget* button, std::chrono::milliseconds time)
{
    struct Lock : QTimer {
        Lock(QWidget* button, std::chrono::milliseconds time) : QTimer(button)
        {
            setSingleShot(true);
            setInterval(time);
            callOnTimeout(button, [button] { button->setEnabled(true); });
            button->setEnabled(false);
            button->installEventFilter(this);
        }
        bool eventFilter(QObject* button, QEvent* event) override
        {
            if (event->type() != QEvent::Show || event->spontaneous()) return false;
            static_cast<QWidget*>(button)->setEnabled(false);
            start();
            return false;
        }
    };
    new Lock(button, time);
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

// To be called once, by Look::apply(): the later clicks of a series count only while what got the first one
// is still in its place.
VC_API void dropStray();

} // namespace Clicks
