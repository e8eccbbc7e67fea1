// Where the preview screens lie in the preview area.
#pragma once
#include <QList>
#include <QRect>

// Places one screen for each canvas side by side. Each gets a column as wide as its share of the canvas
// widths and is the largest rectangle of its aspect ratio that fits, centred, inside the column's margin.
// Returns an empty list when a canvas is empty or the area has no room.
QList<QRect> arrangeScreens(QSize area, const QList<QSize>& canvases);
