#include "ui/LoadingOverlayWidget.h"
#include "ui/Look.h"
#include <QCoreApplication>
#include <QEvent>
#include <QPainter>
#include <QScreen>
#include <utility>

namespace {
constexpr double rampMs = 5000;
constexpr double finishMs = 1000;
} // namespace

LoadingCircularProgressWidget::LoadingCircularProgressWidget(QWidget* parent) : QWidget(parent)
{
    m_timer.setInterval(50);
    connect(&m_timer, &QTimer::timeout, this, &LoadingCircularProgressWidget::advance);
}

void LoadingCircularProgressWidget::restart()
{
    m_finishing = false;
    m_progress = 0;
    m_onFinished = {};
    m_clock.start();
    m_timer.start();
    update();
}

void LoadingCircularProgressWidget::finish(std::function<void()> onFinished)
{
    // The timer runs exactly as long as the ring is filling.
    if (!m_timer.isActive()) {
        if (onFinished) onFinished();
        return;
    }
    m_onFinished = std::move(onFinished);
    if (std::exchange(m_finishing, true)) return;
    m_finishFrom = m_progress;
    m_clock.start();
}

void LoadingCircularProgressWidget::advance()
{
    const double share = std::min(1.0, m_clock.elapsed() / (m_finishing ? finishMs : rampMs));
    m_progress = m_finishing ? std::lerp(m_finishFrom, 1.0, share) : share;
    update();
    if (share < 1) return;
    m_timer.stop();
    if (const auto onFinished = std::exchange(m_onFinished, {})) onFinished();
}

void LoadingCircularProgressWidget::paintEvent(QPaintEvent*)
{
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.translate(width() / 2.0, height() / 2.0);
    const double radius = std::min(width(), height()) / 2.0 - 8;
    const QRectF ring(-radius, -radius, 2 * radius, 2 * radius);
    painter.setPen(QPen(Look::color("edge"), 6));
    painter.drawEllipse(ring);
    painter.setPen(QPen(Look::color("text"), 6, Qt::SolidLine, Qt::RoundCap));
    painter.drawArc(ring, 90 * 16, -static_cast<int>(m_progress * 360 * 16));
}

// Translucent windows need a compositor. The overlay is therefore an opaque native child, which also covers
// video, and paints a darkened copy of what was on the screen.
LoadingOverlayWidget::LoadingOverlayWidget(QWidget* parent)
    : QWidget(parent), m_progress(new LoadingCircularProgressWidget(this))
{
    setObjectName("loadingOverlay");
    QCoreApplication::setAttribute(Qt::AA_DontCreateNativeWidgetSiblings);
    setAttribute(Qt::WA_NativeWindow);
    setAttribute(Qt::WA_OpaquePaintEvent);
    setAttribute(Qt::WA_NoMousePropagation);
    m_progress->setFixedSize(96, 96);
    parent->installEventFilter(this);
    hide();
}

void LoadingOverlayWidget::setTargetWidget(QObject* target)
{
    if (m_target && m_target != parentWidget()) m_target->removeEventFilter(this);
    m_target = qobject_cast<QWidget*>(target);
    if (m_target) m_target->installEventFilter(this);
    reposition();
}

void LoadingOverlayWidget::setOnShown(std::function<void()> work)
{
    m_onShown = std::move(work);
}

void LoadingOverlayWidget::showOverlay()
{
    QWidget* covered = parentWidget();
    m_workDue = true;
    // A window that is not on the screen is never painted, and the work must not wait for that.
    if (!covered->isVisible() || window()->isMinimized()) {
        postWork();
        return;
    }
    if (!isVisible()) {
        m_backdrop = screen()->grabWindow(covered->winId());
        if (m_backdrop.isNull()) m_backdrop = covered->grab();
    }
    reposition();
    m_progress->restart();
    show();
    raise();
    setFocus();
    update();
}

void LoadingOverlayWidget::hideOverlay()
{
    m_progress->finish([this] {
        hide();
        m_backdrop = {};
        postWork();
    });
}

bool LoadingOverlayWidget::eventFilter(QObject* watched, QEvent* event)
{
    const QEvent::Type type = event->type();
    if (type == QEvent::Hide && watched == parent()) {
        hide();
        postWork();
    } else if (type == QEvent::Move || type == QEvent::Resize || type == QEvent::Show ||
               type == QEvent::Hide) {
        reposition();
    }
    return false;
}

void LoadingOverlayWidget::reposition()
{
    setGeometry(parentWidget()->rect());
    const QWidget* anchor = m_target && m_target->isVisible() ? m_target.data() : parentWidget();
    const QPoint center = mapFromGlobal(anchor->mapToGlobal(anchor->rect().center()));
    m_progress->move(center - m_progress->rect().center());
}

void LoadingOverlayWidget::postWork()
{
    if (std::exchange(m_workDue, false) && m_onShown)
        QMetaObject::invokeMethod(this, std::exchange(m_onShown, {}), Qt::QueuedConnection);
}

void LoadingOverlayWidget::paintEvent(QPaintEvent*)
{
    QPainter painter(this);
    painter.drawPixmap(rect(), m_backdrop);
    painter.fillRect(rect(), QColor(0, 0, 0, 100));
    postWork();
}
