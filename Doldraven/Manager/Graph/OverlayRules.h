// Where sources go on the canvas, as plain functions. All rectangles are in canvas pixels.
#pragma once
#include <QList>
#include <QMargins>
#include <QPointF>
#include <QRect>
#include <optional>

namespace OverlayRules {

// (current z-order, new z-order)
using Moves = QList<QPair<int, int>>;

// Enlarges a non-empty rectangle to a fifth of the canvas in its dominant direction, then moves it so that
// it covers at least a twentieth of the canvas on each axis.
QRect clamp(QRect rect, QSize canvas);

// The largest size with the aspect ratio of `natural` that fits the canvas; the canvas for an empty size.
QSize fit(QSize natural, QSize canvas);

// The place of a new source beside `others`. The first keeps its size, the following ones get half of it and
// go round the corners.
QRect cascade(QSize fitted, QSize canvas, qsizetype others);

QRect centeredOn(QRect other, QSize size);

// The largest rectangle with the aspect ratio of `size` in the middle of an area.
QRect fitInto(QSize size, QRect area);

// Keeps the scale of a source whose own size changed.
QSizeF rescale(QSizeF drawn, QSize oldSize, QSize newSize, bool quarterTurn);

// Ends the growth of a source at the edge of the canvas, in its new shape. One that reaches beyond the edge
// already keeps at least the place that it has.
QSize stopAtEdge(QSizeF grown, QRect current, QSize canvas);

// Whether a QvxFlipMethod exchanges width and height.
bool isQuarterTurn(int flip);

// Changes the width to give the aspect ratio of `natural`, unless only rounding makes them differ.
QRect withAspectOf(QRect rect, QSize natural);

// Restores the aspect ratio that a rectangle had before it was scaled from one canvas to another.
QRect withoutStretch(QRect rect, QSize from, QSize to);

// The point nearest to `center` around which the zoom window lies inside the source.
QPointF zoomCenter(QSize source, float zoomPercent, QPointF center);

// The margins that cut a zoom window out of a source. A null `center` means the middle.
QMargins zoomCrop(QSize source, float zoomPercent, QPointF center);

// The margins that leave the middle of a source, in the shape in which it is drawn.
QMargins shapeCrop(QSize source, QSize drawn);

// Applies `moves` to ascending z-orders. Returns the indexes of the sources from back to front, or nothing
// when the z-orders or the moves are inconsistent.
std::optional<QList<int>> reorder(const QList<int>& zOrders, const Moves& moves);

// The moves that put up to two companions directly beneath a source. The last three arguments are indexes
// into the ascending `zOrders`; -1 means that there is no such companion.
Moves companionMoves(const QList<int>& zOrders, int main, int first, int second);

} // namespace OverlayRules
