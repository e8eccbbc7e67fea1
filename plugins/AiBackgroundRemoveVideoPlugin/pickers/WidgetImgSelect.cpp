#include "plugins/AiBackgroundRemoveVideoPlugin/pickers/WidgetImgSelect.h"
#include <QMouseEvent>
#include <QPainter>

namespace {

constexpr int SwatchSize = 22;
constexpr int SwatchDistance = 10;

// Above and to the right of the cursor, or on the other side where there is no room.
QRect swatchFor(const QPoint& cursor, const QSize& room)
{
    const int before = SwatchDistance + SwatchSize;
    int x = cursor.x() + SwatchDistance, y = cursor.y() - before;
    if (x + SwatchSize > room.width()) x = cursor.x() - before;
    if (y < 0) y = cursor.y() + SwatchDistance;
    return {std::max(0, std::min(x, room.width() - SwatchSize)),
            std::max(0, std::min(y, room.height() - SwatchSize)), SwatchSize, SwatchSize};
}

} // namespace

WidgetImgSelect::WidgetImgSelect(const QString& path, QWidget* parent) : PictureView(path, parent)
{
    setMouseTracking(true);
    setCursor(Qt::CrossCursor);
}

std::optional<QColor> WidgetImgSelect::colorAt(const QPoint& position) const
{
    const QPoint pixel = (QPointF(position) * devicePixelRatioF()).toPoint();
    if (!drawnPicture().valid(pixel)) return std::nullopt;
    return QColor(drawnPicture().pixel(pixel));
}

void WidgetImgSelect::mousePressEvent(QMouseEvent* event)
{
    const auto color = colorAt(event->position().toPoint());
    if (!color) return;
    m_selectColor = *color;
    emit selectColor();
}

void WidgetImgSelect::mouseMoveEvent(QMouseEvent* event)
{
    setCursorPosition(event->globalPosition().toPoint());
}

void WidgetImgSelect::leaveEvent(QEvent*)
{
    setCursorPosition({});
}

void WidgetImgSelect::moveEvent(QMoveEvent*)
{
    setCursorPosition(m_cursor);
}

void WidgetImgSelect::setCursorPosition(std::optional<QPoint> global)
{
    m_cursor = global;
    update();
}

void WidgetImgSelect::paintEvent(QPaintEvent* event)
{
    PictureView::paintEvent(event);
    if (!m_cursor) return;
    const QPoint cursor = mapFromGlobal(*m_cursor);
    const auto color = colorAt(cursor);
    if (!color) return;
    QPainter painter(this);
    painter.setPen(Qt::black);
    painter.setBrush(*color);
    painter.drawRect(swatchFor(cursor, size()).adjusted(0, 0, -1, -1));
}
