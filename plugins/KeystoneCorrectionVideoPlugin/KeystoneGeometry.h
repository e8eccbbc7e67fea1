// The geometry of the keystone correction, as plain functions.
#pragma once
#include <QPointF>
#include <QSize>
#include <array>
#include <optional>

namespace Keystone {

// The marked corners as fractions of a frame, in the order in which its outline is drawn.
using Marks = std::array<QPointF, 4>;
// Pixels, clockwise from the top left.
using Area = std::array<QPoint, 4>;

// False also for corners that almost lie on one line.
bool isConvex(const Marks& marks);

// The part of the frame that fills the output, so that the marked shape becomes a rectangle: that shape,
// extended to the frame's aspect ratio. A `size` below 100 percent shows more around it; the area may reach
// beyond the frame. Nothing for a shape that is not convex.
std::optional<Area> correctedArea(const Marks& marks, QSize frame, QSize size = {100, 100});

// Converts between a camera's frame and a preview that is turned or mirrored by a QvxFlipMethod.
Marks toPreview(const Marks& marks, int flip);
QSize toPreview(QSize frame, int flip);
Marks toCamera(const Marks& marks, int flip);

} // namespace Keystone
