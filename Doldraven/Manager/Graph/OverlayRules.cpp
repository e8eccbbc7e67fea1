#include "Doldraven/Manager/Graph/OverlayRules.h"
#include <algorithm>
#include <cmath>
#include <qvxsdk/Graph/Mixer/QvxMixerParam.h>

namespace OverlayRules {
namespace {

constexpr double MinimumSize = 0.2;
constexpr double MinimumOverlap = 0.05;

int keepOnCanvas(int position, int length, int canvasLength)
{
    if (MinimumOverlap * canvasLength > position + length)
        position = int(MinimumOverlap * canvasLength - length);
    return std::min(position, int((1 - MinimumOverlap) * canvasLength));
}

double halfWindow(int length, float zoomPercent)
{
    const float factor = float(std::max(int(zoomPercent), 100)) / 100;
    return (length - std::floor(float(length) * ((factor - 1) / factor) + 0.5f)) / 2.0;
}

double centerOnAxis(int length, float zoomPercent, double center)
{
    const double half = halfWindow(length, zoomPercent);
    return std::max(half, std::min(center, length - half));
}

// The margins before and after the zoom window on one axis.
std::pair<int, int> cropAxis(int length, float zoomPercent, double center)
{
    const double half = halfWindow(length, zoomPercent);
    center = centerOnAxis(length, zoomPercent, center);
    return {int(std::floor(center - half + 0.5)), int(std::floor(length - (center + half) + 0.5))};
}

} // namespace

QRect clamp(QRect rect, QSize canvas)
{
    const double minWidth = MinimumSize * canvas.width(), minHeight = MinimumSize * canvas.height();
    const double aspect = double(rect.width()) / rect.height();
    const bool widthDominates =
        qint64(canvas.height()) * rect.width() >= qint64(canvas.width()) * rect.height();
    if (widthDominates && rect.width() < minWidth)
        rect.setSize({int(minWidth), int(minWidth / aspect)});
    else if (!widthDominates && rect.height() < minHeight)
        rect.setSize({int(aspect * minHeight), int(minHeight)});
    rect.moveTo(keepOnCanvas(rect.x(), rect.width(), canvas.width()),
                keepOnCanvas(rect.y(), rect.height(), canvas.height()));
    return rect;
}

QSize fit(QSize natural, QSize canvas)
{
    if (natural.isEmpty()) return canvas;
    return natural.scaled(canvas, Qt::KeepAspectRatio).expandedTo({1, 1});
}

QRect cascade(QSize fitted, QSize canvas, qsizetype others)
{
    if (others == 0) return {{0, 0}, fitted};
    const QSize size = QSize(fitted.width() / 2, fitted.height() / 2).expandedTo({1, 1});
    const int right = canvas.width() - size.width(), bottom = canvas.height() - size.height();
    const QPoint places[] = {{size.width() / 2, canvas.height() / 2 - size.height() / 2},
                             {0, 0},
                             {right, 0},
                             {0, bottom},
                             {right, bottom}};
    return {places[others % std::ssize(places)], size};
}

QRect centeredOn(QRect other, QSize size)
{
    return {{other.x() + other.width() / 2 - size.width() / 2,
             other.y() + other.height() / 2 - size.height() / 2},
            size};
}

QRect fitInto(QSize size, QRect area)
{
    size.scale(area.size(), Qt::KeepAspectRatio);
    const QSize spare = area.size() - size;
    // A difference of a pixel or two comes from rounding, not from another aspect ratio.
    if (size.isEmpty() || spare.width() + spare.height() <= 2) return area;
    return {area.topLeft() + QPoint(spare.width() / 2, spare.height() / 2), size};
}

QSizeF rescale(QSizeF drawn, QSize oldSize, QSize newSize, bool quarterTurn)
{
    if (oldSize.isEmpty()) return drawn;
    QSizeF factor(double(newSize.width()) / oldSize.width(), double(newSize.height()) / oldSize.height());
    if (quarterTurn) factor.transpose();
    return {drawn.width() * factor.width(), drawn.height() * factor.height()};
}

QSize stopAtEdge(QSizeF grown, QRect current, QSize canvas)
{
    const QSizeF room =
        QSize(canvas.width() - current.x(), canvas.height() - current.y()).expandedTo(current.size());
    if (grown.boundedTo(room) != grown) grown.scale(room, Qt::KeepAspectRatio);
    return grown.toSize().expandedTo({1, 1});
}

bool isQuarterTurn(int flip)
{
    using namespace QVXSDK::Graph;
    return flip == FLIP_METHOD_CLOCKWISE || flip == FLIP_METHOD_COUNTERCLOCKWISE ||
           flip == FLIP_METHOD_UPPER_LEFT_DIAGONAL || flip == FLIP_METHOD_UPPER_RIGHT_DIAGONAL;
}

QRect withAspectOf(QRect rect, QSize natural)
{
    const double aspect = double(natural.width()) / natural.height();
    if (std::abs(rect.height() * aspect - rect.width()) > 1 + aspect)
        rect.setWidth(int(rect.height() * aspect));
    return rect;
}

QRect withoutStretch(QRect rect, QSize from, QSize to)
{
    const double x = double(to.width()) / from.width(), y = double(to.height()) / from.height();
    if (from.isEmpty() || x == y) return rect;
    const double scale = std::min(x, y);
    return centeredOn(rect, {qRound(rect.width() * scale / x), qRound(rect.height() * scale / y)});
}

QPointF zoomCenter(QSize source, float zoomPercent, QPointF center)
{
    return {centerOnAxis(source.width(), zoomPercent, center.x()),
            centerOnAxis(source.height(), zoomPercent, center.y())};
}

QMargins zoomCrop(QSize source, float zoomPercent, QPointF center)
{
    if (center.isNull()) center = {source.width() * 0.5, source.height() * 0.5};
    const auto [left, right] = cropAxis(source.width(), zoomPercent, center.x());
    const auto [top, bottom] = cropAxis(source.height(), zoomPercent, center.y());
    return {left, top, right, bottom};
}

QMargins shapeCrop(QSize source, QSize drawn)
{
    const QSize shown = fit(drawn, source);
    const int x = (source.width() - shown.width()) / 2, y = (source.height() - shown.height()) / 2;
    return {x, y, x, y};
}

std::optional<QList<int>> reorder(const QList<int>& zOrders, const Moves& moves)
{
    if (zOrders.isEmpty() || std::ranges::adjacent_find(zOrders) != zOrders.end()) return std::nullopt;
    QList<int> order(zOrders.size(), -1);
    for (const auto& [from, to] : moves) {
        const int index = int(zOrders.indexOf(from));
        if (index < 0 || order.contains(index) || to < 1 || to > order.size() || order[to - 1] != -1)
            return std::nullopt;
        order[to - 1] = index;
    }
    for (int index = 0; index < zOrders.size(); ++index)
        if (!order.contains(index)) order[order.indexOf(-1)] = index;
    return order;
}

Moves companionMoves(const QList<int>& zOrders, int main, int first, int second)
{
    QList<int> companions{first, second};
    companions.removeAll(-1);
    const auto above = std::ranges::count_if(companions, [=](int companion) { return companion > main; });
    const int top = main + 1 + int(above);
    Moves moves{{zOrders[main], top}};
    int position = top - int(companions.size());
    for (const int companion : companions) moves.append({zOrders[companion], position++});
    return moves;
}

} // namespace OverlayRules
