#include "plugins/KeystoneCorrectionVideoPlugin/KeystoneGeometry.h"
#include <QPolygonF>
#include <QTransform>
#include <algorithm>
#include <cmath>
#include <qvxsdk/Graph/QvxGraphicsAPI.h>

using namespace QVXSDK::Graph;

namespace Keystone {
namespace {

template <class Corners>
bool turnsOneWay(const Corners& corners, double least)
{
    int left = 0, right = 0;
    for (int i = 0; i < 4; ++i) {
        const QPointF a = corners[i], b = corners[(i + 1) % 4], c = corners[(i + 2) % 4];
        const double turn = (b.x() - a.x()) * (c.y() - b.y()) - (b.y() - a.y()) * (c.x() - b.x());
        left += turn < -least;
        right += turn > least;
    }
    return left == 4 || right == 4;
}

// In a convex shape the two leftmost corners are neighbours.
void orderFromTopLeft(Area& corners)
{
    Area byX{corners[0], corners[1], corners[3], corners[2]};
    std::ranges::stable_sort(byX, {}, &QPoint::x);
    const bool firstIsUpper = byX[0].y() <= byX[1].y();
    const QPoint topLeft = byX[firstIsUpper ? 0 : 1], bottomLeft = byX[firstIsUpper ? 1 : 0];
    std::ranges::rotate(corners, std::ranges::find(corners, topLeft));
    if (corners[3] != bottomLeft) std::swap(corners[1], corners[3]);
}

Marks centeredRect(double width, double height)
{
    const double left = (1 - width) / 2, top = (1 - height) / 2;
    return {{{left, top}, {1 - left, top}, {1 - left, 1 - top}, {left, 1 - top}}};
}

// Extends the area about its middle, in its own perspective. Towards the camera it goes at most three
// quarters of the way: nothing beyond the camera can be shown.
Area extended(const Area& corners, float across, float down)
{
    QTransform toArea;
    QTransform::squareToQuad(QPolygonF(QList<QPointF>(corners.begin(), corners.end())), toArea);
    const auto nearestDepth = [&](const Marks& points) {
        double nearest = 1;
        for (const QPointF& point : points)
            nearest = std::min(nearest, toArea.m13() * point.x() + toArea.m23() * point.y() + toArea.m33());
        return nearest;
    };
    const double limit = nearestDepth(centeredRect(1, 1)) / 4;
    while (nearestDepth(centeredRect(across, down)) < limit) {
        across = 1 + (across - 1) * 0.9f;
        down = 1 + (down - 1) * 0.9f;
    }

    Area result;
    std::ranges::transform(centeredRect(across, down), result.begin(), [&](QPointF point) {
        const QPointF mapped = toArea.map(point);
        return QPoint(int(std::floor(mapped.x())), int(std::floor(mapped.y())));
    });
    return result;
}

float distance(QPoint a, QPoint b)
{
    return std::hypot(float(a.x() - b.x()), float(a.y() - b.y()));
}

Marks turned(Marks marks, int flip)
{
    for (QPointF& mark : marks) {
        const double x = mark.x() - 0.5, y = mark.y() - 0.5;
        const QPointF offsets[] = {{x, y}, {-y, x}, {-x, -y}, {y, -x}, {-x, y}, {x, -y}, {y, x}, {-y, -x}};
        mark = QPointF(0.5, 0.5) + offsets[flip > 0 && flip < int(std::size(offsets)) ? flip : 0];
    }
    return marks;
}

} // namespace

bool isConvex(const Marks& marks)
{
    return turnsOneWay(marks, 0.001);
}

std::optional<Area> correctedArea(const Marks& marks, QSize frame, QSize size)
{
    if (!isConvex(marks) || frame.isEmpty()) return std::nullopt;
    Area corners;
    for (int i = 0; i < 4; ++i)
        corners[i] = {int(frame.width() * marks[i].x()), int(frame.height() * marks[i].y())};
    if (!turnsOneWay(corners, 0)) return std::nullopt;
    orderFromTopLeft(corners);

    const float width = distance(corners[0], corners[1]) + distance(corners[3], corners[2]);
    const float height = distance(corners[0], corners[3]) + distance(corners[1], corners[2]);
    const float wanted = float(frame.width()) / float(frame.height());
    const float marked = std::floor(width / 2) / std::floor(height / 2);
    corners = extended(corners, std::max(wanted / marked, 1.f), std::max(marked / wanted, 1.f));
    return extended(corners, float(200 - size.width()) / 100, float(200 - size.height()) / 100);
}

Marks toPreview(const Marks& marks, int flip)
{
    return turned(marks, flip);
}

QSize toPreview(QSize frame, int flip)
{
    const bool upright = flip == FLIP_METHOD_NONE || flip == FLIP_METHOD_ROTATE_180 ||
                         flip == FLIP_METHOD_HORIZONTAL || flip == FLIP_METHOD_VERTICAL;
    return upright ? frame : frame.transposed();
}

// Every flip but these two undoes itself.
Marks toCamera(const Marks& marks, int flip)
{
    return turned(marks, flip == FLIP_METHOD_CLOCKWISE          ? FLIP_METHOD_COUNTERCLOCKWISE
                         : flip == FLIP_METHOD_COUNTERCLOCKWISE ? FLIP_METHOD_CLOCKWISE
                                                                : flip);
}

} // namespace Keystone
