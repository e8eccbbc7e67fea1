// Lets the user move or resize a window by dragging one of its widgets, such as a title bar or an edge. The
// window manager does the work. A click does nothing.
//
//     new WindowDrag(titleBar);
//     new WindowDrag(rightEdge, Qt::RightEdge);
#pragma once
#include "platform/api.h"
#include <QWidget>

class VC_API WindowDrag : public QObject {
public:
    // Moves the window if there are no edges. `handle` becomes the parent.
    explicit WindowDrag(QWidget* handle, Qt::Edges edges = {});

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    void start();
    void cancel() const;

    QWidget* const m_handle;
    const Qt::Edges m_edges;
    bool m_started = false;
};
