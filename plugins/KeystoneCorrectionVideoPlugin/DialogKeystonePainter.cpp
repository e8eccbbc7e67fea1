#include "plugins/KeystoneCorrectionVideoPlugin/DialogKeystonePainter.h"
#include "platform/texture/texture.h"
#include "ui/Look.h"
#include <QMouseEvent>
#include <QPainter>
#include <QPainterPath>

namespace {

constexpr double LineWidth = 3, HandleRadius = 10, DotRadius = 6;

QRect around(QPointF center, double radius)
{
    return QRectF(center.x() - radius, center.y() - radius, 2 * radius, 2 * radius).toAlignedRect();
}

QRegion line(QPointF from, QPointF to)
{
    QPainterPath path(from);
    path.lineTo(to);
    QPainterPathStroker stroker;
    stroker.setWidth(LineWidth);
    return QRegion(stroker.createStroke(path).toFillPolygon().toPolygon());
}

} // namespace

DialogKeystonePainter::DialogKeystonePainter(QWidget* preview) : PreviewOverlay(preview)
{
    setObjectName("DialogKeystonePainter");
    show();
}

void DialogKeystonePainter::showCorners(const Keystone::Marks& corners, QSize video)
{
    m_dragged = -1;
    m_corners = corners;
    m_video = video;
    updateShape();
}

// Hiding the widget would blacken the video below it for a moment.
void DialogKeystonePainter::hideCorners()
{
    showCorners(m_corners, {});
}

bool DialogKeystonePainter::eventFilter(QObject* watched, QEvent* event)
{
    if (watched == parent() && !m_video.isEmpty()) {
        const auto position = [event] { return static_cast<QMouseEvent*>(event)->position(); };
        if (event->type() == QEvent::MouseButtonPress) grab(position());
        if (m_dragged >= 0 && event->type() == QEvent::MouseMove) drag(position());
        if (m_dragged >= 0 && event->type() == QEvent::MouseButtonRelease) {
            drag(position()); // Qt may have left out the last move
            m_dragged = -1;
            emit cornersEdited(m_corners);
        }
    }
    return PreviewOverlay::eventFilter(watched, event);
}

void DialogKeystonePainter::resizeEvent(QResizeEvent* event)
{
    PreviewOverlay::resizeEvent(event);
    updateShape();
}

void DialogKeystonePainter::paintEvent(QPaintEvent*)
{
    QPainter painter(this);
    painter.fillRect(rect(), Look::color("marker"));
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(Qt::NoPen);
    for (const QPointF& point : points()) {
        painter.setBrush(Look::color("control"));
        painter.drawRect(around(point, HandleRadius)); // the shape makes it round
        painter.setBrush(Look::color("on-red"));
        painter.drawEllipse(point, DotRadius, DotRadius);
    }
}

// The preview shows the whole video in its middle.
QRectF DialogKeystonePainter::picture() const
{
    if (m_video.isEmpty()) return {};
    const auto [x, y, width, height] =
        vc::texture::fit(m_video.width(), m_video.height(), this->width(), this->height());
    return QRectF(x, y, width, height);
}

Keystone::Marks DialogKeystonePainter::points() const
{
    const QRectF video = picture();
    Keystone::Marks points = m_corners;
    for (QPointF& point : points)
        point = video.topLeft() + QPointF(point.x() * video.width(), point.y() * video.height());
    return points;
}

void DialogKeystonePainter::grab(QPointF point)
{
    const Keystone::Marks corners = points();
    const auto found = std::ranges::find_if(
        corners, [&](QPointF corner) { return QLineF(corner, point).length() < HandleRadius; });
    m_dragged = found == corners.end() ? -1 : int(found - corners.begin());
    if (m_dragged >= 0) m_grip = *found - point;
}

// A handle stays whole inside the video, and stops where the shape would no longer be convex.
void DialogKeystonePainter::drag(QPointF point)
{
    const QRectF video = picture();
    const auto fraction = [](double position, double length) {
        return std::clamp(position, HandleRadius, std::max(HandleRadius, length - HandleRadius)) / length;
    };
    Keystone::Marks corners = m_corners;
    const QPointF target = point + m_grip - video.topLeft();
    corners[m_dragged] = {fraction(target.x(), video.width()), fraction(target.y(), video.height())};
    if (!Keystone::isConvex(corners)) return;
    m_corners = corners;
    updateShape();
}

void DialogKeystonePainter::updateShape()
{
    const Keystone::Marks corners = points();
    QRegion shape;
    for (int i = 0; i < 4; ++i) {
        shape += line(corners[i], corners[(i + 1) % 4]);
        shape += QRegion(around(corners[i], HandleRadius), QRegion::Ellipse);
    }
    setShape(m_video.isEmpty() ? QRegion() : shape);
    update();
}
