// Which part of a camera's picture is shown and where, for zoom and fill modes. Plain functions.
// `flip` is a QvxFlipMethod; crops are in pixels of the unturned source.
#pragma once
#include <QMargins>
#include <QPointF>
#include <QRect>

namespace FramingRules {

// In a portrait profile a wide camera starts turned, as it is probably mounted.
int firstFlip(QSize source, bool portraitProfile);

// The center of the zoom window after a drag of `move` canvas pixels. A null `center` means the middle.
QPointF pan(QSize source, int zoomPercent, QPointF center, QPointF move, int flip);

// The same box, turned by a quarter about its center.
QRect turned(QRect rect);

// Cuts an upright picture to the aspect ratio of the canvas. `percent` moves the cut along the source, from
// the top of the canvas to the bottom.
QMargins fillCrop(QSize source, QSize canvas, int percent, int flip);

// The source at the full height of the canvas, in the middle. `shown` is its size after turning.
QRect centerColumn(QSize shown, QSize canvas);
// What remains beside that column; empty when nothing does.
QRect sideBand(QSize shown, QSize canvas, bool right);

} // namespace FramingRules
