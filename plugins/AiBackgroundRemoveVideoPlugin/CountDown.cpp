#include "plugins/AiBackgroundRemoveVideoPlugin/CountDown.h"
#include "ui/Look.h"
#include <QPainter>

using namespace std::chrono_literals;

CountDown::CountDown(QWidget* preview, int seconds, std::function<void(bool)> done)
    : PreviewOverlay(preview), m_seconds(seconds), m_done(std::move(done))
{
    setObjectName("countDown");
    startTimer(1s);
    show();
}

CountDown::~CountDown()
{
    finish(false);
}

void CountDown::finish(bool complete)
{
    if (const auto done = std::exchange(m_done, {})) done(complete);
}

QRect CountDown::disc() const
{
    constexpr int Diameter = 68, Right = 32, Top = 55;
    return {width() - Right - Diameter, Top, Diameter, Diameter};
}

void CountDown::resizeEvent(QResizeEvent*)
{
    setShape({disc(), QRegion::Ellipse});
}

void CountDown::paintEvent(QPaintEvent*)
{
    QPainter painter(this);
    painter.fillRect(disc(), Look::color("on-air"));
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(Qt::NoPen);
    painter.setBrush(Look::color("control"));
    painter.drawEllipse(disc().adjusted(2, 3, -2, -2)); // an elliptic region lacks the top row

    QFont font = painter.font();
    font.setPixelSize(32);
    painter.setFont(font);
    painter.setPen(Look::color("text"));
    painter.drawText(disc(), Qt::AlignCenter, QString::number(m_seconds));
}

void CountDown::timerEvent(QTimerEvent* event)
{
    if (--m_seconds > 0) return update();
    killTimer(event->timerId());
    hide();
    deleteLater();
    finish(true);
}
