#include "updater/CircleProgressUnit.h"

#include "ui/Look.h"

CircleProgressUnit::CircleProgressUnit(QWidget* parent) : QWidget(parent)
{
    setFixedSize(200, 200);
    connect(&m_percent, &QVariantAnimation::valueChanged, this, qOverload<>(&QWidget::update));
    resetPercent();
}

void CircleProgressUnit::moveTo(int percent, std::chrono::milliseconds duration)
{
    const QVariant from = m_percent.currentValue();
    m_percent.stop();
    m_percent.setDuration(int(duration.count()));
    m_percent.setStartValue(from);
    m_percent.setEndValue(double(percent));
    m_percent.start();
}

void CircleProgressUnit::resetPercent()
{
    m_percent.stop();
    m_percent.setStartValue(0.);
    m_percent.setEndValue(0.);
    update();
}

void CircleProgressUnit::paintEvent(QPaintEvent*)
{
    const double percent = m_percent.currentValue().toDouble();
    constexpr int WIDTH = 8, TOP = 90 * 16, FULL_CIRCLE = 360 * 16;
    const QRect ring = rect().adjusted(WIDTH, WIDTH, -WIDTH, -WIDTH);
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(QPen(Look::color("control"), WIDTH));
    painter.drawEllipse(ring);
    painter.setPen(QPen(Look::color("text"), WIDTH, Qt::SolidLine, Qt::FlatCap));
    painter.drawArc(ring, TOP, -int(percent / 100 * FULL_CIRCLE));
    QFont large = font();
    large.setPixelSize(32);
    painter.setFont(large);
    painter.drawText(rect(), Qt::AlignCenter, QString("%1 %").arg(int(percent)));
}
