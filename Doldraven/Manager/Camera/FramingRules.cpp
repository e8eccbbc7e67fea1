#include "Doldraven/Manager/Camera/FramingRules.h"
#include "Doldraven/Manager/Graph/OverlayRules.h"
#include <qvxsdk/Graph/Mixer/QvxMixerParam.h>

using namespace QVXSDK::Graph;

namespace FramingRules {

int firstFlip(QSize source, bool portraitProfile)
{
    return portraitProfile && source.width() > source.height() ? FLIP_METHOD_CLOCKWISE : FLIP_METHOD_NONE;
}

QPointF pan(QSize source, int zoomPercent, QPointF center, QPointF move, int flip)
{
    constexpr float ReferenceLength = 1920, MaxSpeed = 2;
    const float speed =
        float(zoomPercent) / 100 * (ReferenceLength / float(std::max(source.width(), source.height())));
    const auto [a, b] = move * std::min(speed, MaxSpeed);
    // By flip method, so that the picture follows the pointer however it is turned.
    const QPointF shifts[] = {{a, b}, {b, -a}, {-a, -b}, {-b, a}, {-a, b}, {a, -b}, {b, a}, {-b, -a}};
    if (center.isNull()) center = {source.width() * 0.5, source.height() * 0.5};
    center -= shifts[flip > 0 && flip < int(std::size(shifts)) ? flip : 0];
    return OverlayRules::zoomCenter(source, float(zoomPercent), center);
}

QRect turned(QRect rect)
{
    const int shift = (rect.width() - rect.height()) / 2;
    return {QPoint(rect.x() + shift, rect.y() - shift), rect.size().transposed()};
}

QMargins fillCrop(QSize source, QSize canvas, int percent, int flip)
{
    const bool turned = OverlayRules::isQuarterTurn(flip);
    const QSize shown = turned ? source.transposed() : source;
    const double visible = shown.width() / (double(canvas.width()) / canvas.height()) + 0.5;
    const double excess = shown.height() - visible;
    if (excess <= 0) return {};
    int before = int(percent == 50 ? excess * 0.5 + 0.5 : std::clamp(percent, 0, 100) * excess / 100);
    int after = int(excess - before);
    const bool reversed = flip == FLIP_METHOD_COUNTERCLOCKWISE || flip == FLIP_METHOD_UPPER_RIGHT_DIAGONAL ||
                          flip == FLIP_METHOD_ROTATE_180 || flip == FLIP_METHOD_VERTICAL;
    if (reversed && percent != 50) std::swap(before, after);
    return turned ? QMargins(before, 0, after, 0) : QMargins(0, before, 0, after);
}

QRect centerColumn(QSize shown, QSize canvas)
{
    const int width = int(double(canvas.height()) * shown.width() / shown.height() + 0.5);
    return {canvas.width() / 2 - width / 2, 0, width, canvas.height()};
}

QRect sideBand(QSize shown, QSize canvas, bool right)
{
    const QRect column = centerColumn(shown, canvas);
    const int x = right ? column.x() + column.width() : 0;
    return {x, 0, std::max(0, right ? canvas.width() - x : column.x()), canvas.height()};
}

} // namespace FramingRules
