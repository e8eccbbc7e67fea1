// The rules for selecting, moving and resizing a source with the mouse, as plain functions.
// "Canvas" coordinates are pixels of the mixed video; "view" coordinates are pixels of the preview.
#pragma once
#include <QList>
#include <QRect>

namespace SourceGeometry {

// The part of a source that the pointer holds.
enum class Grip { None, Body, TopLeft, TopRight, BottomLeft, BottomRight };

// Converts between the canvas and a view that shows all of it, centred and with its aspect ratio kept.
class ViewMapping {
public:
    ViewMapping(QSize canvas, QSize view);

    QSize canvas() const { return m_canvas; }
    // Where the video is drawn in the view. Empty if either size is empty.
    QRect picture() const { return m_picture; }
    QRect toView(const QRect& canvasRect) const;
    QPoint toCanvas(QPoint viewPoint) const;
    int toCanvas(int viewLength) const;

private:
    QSize m_canvas;
    QRect m_picture;
};

// The grip of `frame` at `point`, both in view coordinates. Corners reach a little beyond the frame.
Grip gripAt(const QRect& frame, QPoint point);

// The index of the front-most rectangle that contains `point`, or -1. The list runs from back to front.
int frontMostAt(const QList<QRect>& backToFront, QPoint point);

// The rectangle of a source after its grip was dragged by `delta`, all in canvas coordinates.
// A corner keeps the aspect ratio and the opposite corner, and stops at a fifth and at twice the canvas.
// A moving edge that comes within `snap` of the matching canvas edge lands on it.
QRect dragged(const QRect& start, Grip grip, QPoint delta, QSize canvas, int snap);

// Where a tool bar goes beside `frame`, in view coordinates: above it, else below it, else inside at its top.
QPoint toolBarPosition(const QRect& frame, QSize bar, QSize view);

} // namespace SourceGeometry
