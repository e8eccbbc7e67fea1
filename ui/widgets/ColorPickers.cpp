#include "ui/widgets/ColorPickers.h"
#include "ui/Build.h"
#include <QMouseEvent>
#include <QPainter>
#include <cmath>
#include <numbers>

namespace {
constexpr int wheelSize = 220;
constexpr int ringWidth = 24;
constexpr QPointF wheelCenter(wheelSize / 2, wheelSize / 2);
constexpr double fullTurn = 2 * std::numbers::pi;
} // namespace

void WidgetColorLightSquare::setMainColor(const QColor& color)
{
    if (color.hslHueF() >= 0) m_mainColor = color;
    pick(m_point);
}

void WidgetColorLightSquare::setColor(const QColor& color)
{
    if (color.hslHueF() >= 0) m_mainColor = QColor::fromHslF(color.hslHueF(), 1, 0.5);
    pick({color.hslSaturationF() * width(), (1 - color.lightnessF()) * height()});
}

void WidgetColorLightSquare::pick(const QPointF& point)
{
    if (size().isEmpty()) return;
    m_point = {std::clamp<double>(point.x(), 0, width()), std::clamp<double>(point.y(), 0, height())};
    m_color = QColor::fromHslF(m_mainColor.hslHueF(), m_point.x() / width(), 1 - m_point.y() / height());
    update();
    emit lightChanged(m_color);
}

void WidgetColorLightSquare::mousePressEvent(QMouseEvent* event)
{
    pick(event->position());
}

void WidgetColorLightSquare::mouseMoveEvent(QMouseEvent* event)
{
    pick(event->position());
}

void WidgetColorLightSquare::paintEvent(QPaintEvent*)
{
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    QLinearGradient saturation(0, 0, width(), 0);
    saturation.setStops({{0, Qt::white}, {1, m_mainColor}});
    painter.fillRect(rect(), saturation);
    QLinearGradient lightness(0, 0, 0, height());
    lightness.setStops({{0, Qt::white}, {0.5, Qt::transparent}, {1, Qt::black}});
    painter.fillRect(rect(), lightness);

    const int contrast = 255 - m_color.lightness();
    painter.setPen(QPen(QColor(contrast, contrast, contrast), 2));
    painter.setBrush(m_color);
    painter.drawEllipse(m_point, 8, 8);
}

WidgetColorWheel::WidgetColorWheel(QWidget* parent) : QWidget(parent)
{
    setObjectName("WidgetColorWheel");
    setFixedSize(wheelSize, wheelSize);
    m_square = Build::add<WidgetColorLightSquare>(Build::row(this), "innerColorWidget");
    const int side = static_cast<int>((wheelSize - 2 * ringWidth) / std::numbers::sqrt2);
    m_square->setFixedSize(side, side);
    connect(m_square, &WidgetColorLightSquare::lightChanged, this, &WidgetColorWheel::colorChanged);
}

double WidgetColorWheel::markerAngle() const
{
    const double angle = std::atan2(wheelCenter.y() - m_point.y(), m_point.x() - wheelCenter.x());
    return angle < 0 ? angle + fullTurn : angle;
}

void WidgetColorWheel::mousePressEvent(QMouseEvent* event)
{
    mouseMoveEvent(event);
}

void WidgetColorWheel::mouseMoveEvent(QMouseEvent* event)
{
    m_point = event->position();
    update();
    m_square->setMainColor(QColor::fromHslF(markerAngle() / fullTurn, 1, 0.5));
}

void WidgetColorWheel::paintEvent(QPaintEvent*)
{
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    QConicalGradient hues(wheelCenter, 0);
    for (int hue = 0; hue <= 360; hue += 60)
        hues.setColorAt(hue / 360.0, QColor::fromHsl(hue % 360, 255, 128));
    constexpr int radius = (wheelSize - ringWidth) / 2;
    painter.setPen(QPen(hues, ringWidth));
    painter.drawEllipse(wheelCenter, radius, radius);

    painter.setPen(QPen(Qt::white, 2));
    painter.drawEllipse(wheelCenter + radius * QPointF(std::cos(markerAngle()), -std::sin(markerAngle())), 9,
                        9);
}

void WidgetColorRect::setColor(const QColor& color)
{
    m_color = color;
    update();
}

void WidgetColorRect::paintEvent(QPaintEvent*)
{
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(QPen(Qt::white, 2));
    painter.setBrush(m_color);
    const int radius = std::min(width(), height()) / 2 - 4;
    painter.drawEllipse(QPoint(width() / 2, height() / 2), radius, radius);
}
