#include "ui/PreviewOverlay.h"
#include "ui/VideoSurface.h"
#include <QCoreApplication>
#include <QEvent>
#include <QPainter>
#include <QWindow>

// An empty mask would mean no mask, so use a pixel outside the widget.
static QRegion nothing()
{
    return {-1, -1, 1, 1};
}

PreviewOverlay::PreviewOverlay(QWidget* parent) : QWidget(parent)
{
    QCoreApplication::setAttribute(Qt::AA_DontCreateNativeWidgetSiblings);
    setAttribute(Qt::WA_TransparentForMouseEvents);
    setAttribute(Qt::WA_OpaquePaintEvent);
    setAttribute(Qt::WA_NativeWindow);
    setGeometry(parent->rect());
    setMask(nothing());
    parent->installEventFilter(this);
}

void PreviewOverlay::setShape(const QRegion& shape)
{
    if (shape == m_shape) return;
    // The X server erases the whole bounding box when it uncovers more rectangles than this.
    constexpr int exactRectangles = 25;
    auto* const surface = qobject_cast<VideoSurface*>(parentWidget());
    const bool keepsVideo = surface && (m_shape - shape).rectCount() > exactRectangles;
    m_shape = shape;
    if (keepsVideo) surface->setErasing(false);
    setMask(shape.isEmpty() ? nothing() : shape);
    if (keepsVideo) surface->setErasing(true);
    update();
}

void PreviewOverlay::setColor(const QColor& color)
{
    m_color = color;
    update();
}

QRegion PreviewOverlay::frame(const QRect& rect, int thickness)
{
    return QRegion(rect) - QRegion(rect.adjusted(thickness, thickness, -thickness, -thickness));
}

bool PreviewOverlay::eventFilter(QObject* watched, QEvent* event)
{
    if (watched == parent() && event->type() == QEvent::Resize) setGeometry(parentWidget()->rect());
    return false;
}

void PreviewOverlay::showEvent(QShowEvent*)
{
    if (QWindow* window = windowHandle()) window->setFlag(Qt::WindowTransparentForInput);
}

void PreviewOverlay::paintEvent(QPaintEvent*)
{
    QPainter(this).fillRect(rect(), m_color);
}
