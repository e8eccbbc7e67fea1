#include "ui/widgets/WaitingCircle.h"
#include "ui/Look.h"
#include <QEvent>
#include <QPainter>

WaitingCircle::WaitingCircle(QWidget* parent) : QWidget(parent), m_icon(Look::icon("loading_24"))
{
    setFixedSize(24, 24);
}

void WaitingCircle::setRunning(bool running)
{
    m_running = running;
    if (running && isVisible())
        m_timer.start(40, this);
    else
        m_timer.stop();
}

bool WaitingCircle::event(QEvent* event)
{
    if (event->type() == QEvent::Show) setRunning(m_running);
    if (event->type() == QEvent::Hide) m_timer.stop();
    if (event->type() == QEvent::Timer) {
        m_angle = (m_angle + 15) % 360;
        update();
    }
    return QWidget::event(event);
}

void WaitingCircle::paintEvent(QPaintEvent*)
{
    QPainter painter(this);
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    painter.translate(width() / 2.0, height() / 2.0);
    painter.rotate(m_angle);
    m_icon.paint(&painter, rect().translated(-width() / 2, -height() / 2));
}
