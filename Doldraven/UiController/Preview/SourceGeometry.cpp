#include "Doldraven/UiController/Preview/SourceGeometry.h"
#include <algorithm>
#include <cmath>

namespace SourceGeometry {
namespace {

constexpr int cornerReachInside = 14;
constexpr int cornerReachOutside = 6;
// The graph manager enlarges anything smaller, which would move the corner that must stay in place.
constexpr double smallestShareOfCanvas = 0.2;
constexpr double largestShareOfCanvas = 2;

int snapped(int position, int length, int canvasLength, int snap)
{
    const int toStart = std::abs(position);
    const int toEnd = std::abs(canvasLength - length - position);
    if (std::min(toStart, toEnd) > snap) return position;
    return toStart <= toEnd ? 0 : canvasLength - length;
}

QRect moved(const QRect& start, QPoint delta, QSize canvas, int snap)
{
    const QRect free = start.translated(delta);
    return {snapped(free.x(), free.width(), canvas.width(), snap),
            snapped(free.y(), free.height(), canvas.height(), snap), free.width(), free.height()};
}

QRect resized(const QRect& start, bool left, bool top, QPoint delta, QSize canvas, int snap)
{
    const double width = start.width(), height = start.height();
    const int anchorX = left ? start.x() + start.width() : start.x();
    const int anchorY = top ? start.y() + start.height() : start.y();

    // Project the movement onto the diagonal, so that the corner stays as close to the pointer as it can.
    const double growX = left ? -delta.x() : delta.x(), growY = top ? -delta.y() : delta.y();
    double scale = 1 + (growX * width + growY * height) / (width * width + height * height);

    const double scaleToEdgeX = (left ? anchorX : canvas.width() - anchorX) / width;
    const double scaleToEdgeY = (top ? anchorY : canvas.height() - anchorY) / height;
    const double gapX = std::abs(scaleToEdgeX - scale) * width;
    const double gapY = std::abs(scaleToEdgeY - scale) * height;
    if (std::min(gapX, gapY) <= snap) scale = gapX <= gapY ? scaleToEdgeX : scaleToEdgeY;

    const double scaleToFit = std::min(canvas.width() / width, canvas.height() / height);
    scale = std::clamp(scale, smallestShareOfCanvas * scaleToFit,
                       std::max(1.0, largestShareOfCanvas * scaleToFit));

    const QSize size(std::max(1, qRound(width * scale)), std::max(1, qRound(height * scale)));
    return {QPoint(left ? anchorX - size.width() : anchorX, top ? anchorY - size.height() : anchorY), size};
}

} // namespace

ViewMapping::ViewMapping(QSize canvas, QSize view) : m_canvas(canvas)
{
    if (canvas.isEmpty() || view.isEmpty()) return;
    QSize size = canvas.scaled(view, Qt::KeepAspectRatio);
    // A view that was sized to the canvas's aspect ratio differs from it by rounding only.
    if (view.width() - size.width() <= 2 && view.height() - size.height() <= 2) size = view;
    m_picture = {QPoint((view.width() - size.width()) / 2, (view.height() - size.height()) / 2), size};
}

QRect ViewMapping::toView(const QRect& canvasRect) const
{
    if (m_picture.isEmpty()) return {};
    const auto x = [this](int value) { return qRound(double(value) * m_picture.width() / m_canvas.width()); };
    const auto y = [this](int value) {
        return qRound(double(value) * m_picture.height() / m_canvas.height());
    };
    // Map the edges, not the size: a source that touches a canvas edge then touches it in the view too.
    const QPoint first(x(canvasRect.x()), y(canvasRect.y()));
    const QPoint last(x(canvasRect.right() + 1) - 1, y(canvasRect.bottom() + 1) - 1);
    return QRect(first, last).translated(m_picture.topLeft());
}

QPoint ViewMapping::toCanvas(QPoint viewPoint) const
{
    if (m_picture.isEmpty()) return {};
    const QPoint inside = viewPoint - m_picture.topLeft();
    return {toCanvas(inside.x()), qRound(double(inside.y()) * m_canvas.height() / m_picture.height())};
}

int ViewMapping::toCanvas(int viewLength) const
{
    return m_picture.isEmpty() ? 0 : qRound(double(viewLength) * m_canvas.width() / m_picture.width());
}

Grip gripAt(const QRect& frame, QPoint point)
{
    constexpr int out = cornerReachOutside;
    if (frame.isEmpty() || !frame.adjusted(-out, -out, out, out).contains(point)) return Grip::None;
    // The corners of a small frame must leave room to move it.
    const int reachX = std::min(cornerReachInside, frame.width() / 3);
    const int reachY = std::min(cornerReachInside, frame.height() / 3);
    const bool left = point.x()<frame.left() + reachX, right = point.x()> frame.right() - reachX;
    const bool top = point.y()<frame.top() + reachY, bottom = point.y()> frame.bottom() - reachY;
    if (top && (left || right)) return left ? Grip::TopLeft : Grip::TopRight;
    if (bottom && (left || right)) return left ? Grip::BottomLeft : Grip::BottomRight;
    return frame.contains(point) ? Grip::Body : Grip::None;
}

int frontMostAt(const QList<QRect>& backToFront, QPoint point)
{
    int index = int(backToFront.size()) - 1;
    while (index >= 0 && !backToFront[index].contains(point)) --index;
    return index;
}

QRect dragged(const QRect& start, Grip grip, QPoint delta, QSize canvas, int snap)
{
    if (grip == Grip::None || delta.isNull() || start.isEmpty() || canvas.isEmpty()) return start;
    if (grip == Grip::Body) return moved(start, delta, canvas, snap);
    const bool left = grip == Grip::TopLeft || grip == Grip::BottomLeft;
    const bool top = grip == Grip::TopLeft || grip == Grip::TopRight;
    return resized(start, left, top, delta, canvas, snap);
}

QPoint toolBarPosition(const QRect& frame, QSize bar, QSize view)
{
    const int right = frame.x() + frame.width(), bottom = frame.y() + frame.height();
    QPoint position(frame.x() > 0 ? frame.x() : right - bar.width(), bottom);
    if (frame.y() > bar.height())
        position.setY(frame.y() - bar.height());
    else if (bottom + bar.height() >= view.height())
        position = {frame.x(), std::max(frame.y(), 0)};
    return {std::max(0, std::min(position.x(), view.width() - bar.width())), position.y()};
}

} // namespace SourceGeometry
