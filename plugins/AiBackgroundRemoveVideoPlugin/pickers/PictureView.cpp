#include "plugins/AiBackgroundRemoveVideoPlugin/pickers/PictureView.h"
#include "ui/AutoLogger.h"
#include <QPaintEvent>
#include <QPainter>

namespace {

QImage load(const QString& path)
{
    const QImage picture(path);
    if (picture.isNull()) UI_LOG(Warning) << "Failed to load image:" << path;
    return picture.convertToFormat(QImage::Format_RGB32);
}

QRect devicePixels(const QRect& area, qreal ratio)
{
    return QRectF(area.topLeft() * ratio, area.size() * ratio).toAlignedRect();
}

} // namespace

PictureView::PictureView(const QString& path, QWidget* parent) : QWidget(parent), m_picture(load(path)) {}

QSize PictureView::pictureSize() const
{
    return m_rotation % 180 ? m_picture.size().transposed() : m_picture.size();
}

void PictureView::setRotation(int degrees)
{
    m_rotation = degrees;
    m_drawn = {};
    update();
}

const QImage& PictureView::drawnPicture() const
{
    const QSize wanted = devicePixels(rect(), devicePixelRatioF()).size();
    if (m_drawn.size() != wanted && !m_picture.isNull())
        m_drawn = m_picture
                      .scaled(m_rotation % 180 ? wanted.transposed() : wanted, Qt::IgnoreAspectRatio,
                              Qt::SmoothTransformation)
                      .transformed(QTransform().rotate(m_rotation))
                      .convertToFormat(QImage::Format_RGB32);
    return m_drawn;
}

QImage PictureView::render(const QRect& part) const
{
    return drawnPicture().copy(part);
}

void PictureView::paintEvent(QPaintEvent* event)
{
    const qreal ratio = devicePixelRatioF();
    const QRect part = devicePixels(event->rect(), ratio) & drawnPicture().rect();
    if (part.isEmpty()) return;
    QImage shown = render(part);
    shown.setDevicePixelRatio(ratio);
    QPainter(this).drawImage(QPointF(part.topLeft()) / ratio, shown);
}
