#include "plugins/frame/PictureTile.h"
#include "ui/Look.h"
#include <QPainter>
#include <QStyle>

namespace {

constexpr int NameHeight = 32;
constexpr int SmallestFontPixels = 9;
constexpr double Radius = 4;

} // namespace

PictureTile::PictureTile(QSize fieldSize, QWidget* parent) : QAbstractButton(parent), m_fieldSize(fieldSize)
{
    setCheckable(true);
    setAutoExclusive(true);
    setFocusPolicy(Qt::TabFocus);
    setAttribute(Qt::WA_Hover);
    setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Fixed);
}

QSize PictureTile::sizeHint() const
{
    return m_fieldSize + QSize(0, NameHeight);
}

QSize PictureTile::minimumSizeHint() const
{
    return {m_fieldSize.width() / 2, sizeHint().height()};
}

void PictureTile::paintEvent(QPaintEvent*)
{
    QPainter painter(this);
    painter.setRenderHints(QPainter::Antialiasing | QPainter::SmoothPixmapTransform);
    paintField(painter, {0, 0, width(), m_fieldSize.height()});
    paintName(painter, {0, m_fieldSize.height(), width(), NameHeight});
}

void PictureTile::paintField(QPainter& painter, const QRect& field) const
{
    painter.setPen(Qt::NoPen);
    painter.setBrush(Look::color(!isEnabled()   ? "control-off"
                                 : isDown()     ? "control-down"
                                 : underMouse() ? "control-over"
                                                : "control"));
    painter.drawRoundedRect(field, Radius, Radius);
    const QRect picture =
        QStyle::alignedRect(layoutDirection(), Qt::AlignCenter, iconSize().boundedTo(field.size()), field);
    icon().paint(&painter, picture, Qt::AlignCenter, isEnabled() ? QIcon::Normal : QIcon::Disabled);

    const auto outline = [&](const char* color, double width, double inset) {
        painter.setPen(QPen(Look::color(color), width));
        painter.setBrush(Qt::NoBrush);
        painter.drawRoundedRect(QRectF(field).adjusted(inset, inset, -inset, -inset), Radius - 1, Radius - 1);
    };
    if (isChecked()) outline(isEnabled() ? "chosen" : "chosen-off", 2, 1);
    if (hasFocus() && window()->testAttribute(Qt::WA_KeyboardFocusChange)) outline("text", 1, 3.5);
}

void PictureTile::paintName(QPainter& painter, const QRect& area) const
{
    QFont fitting = font();
    for (int pixels = QFontInfo(fitting).pixelSize();
         pixels > SmallestFontPixels && QFontMetrics(fitting).horizontalAdvance(text()) > area.width();)
        fitting.setPixelSize(--pixels);
    painter.setFont(fitting);
    painter.setPen(Look::color(!isEnabled() ? "text-off" : isChecked() ? "text" : "text-quiet"));
    painter.drawText(area, Qt::AlignCenter | Qt::TextSingleLine, text());
}
