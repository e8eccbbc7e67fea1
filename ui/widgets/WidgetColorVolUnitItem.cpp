#include "ui/widgets/WidgetColorVolUnitItem.h"
#include "ui/Look.h"
#include <QPainter>

WidgetColorVolUnitItem::WidgetColorVolUnitItem(QWidget* parent) : QWidget(parent)
{
    setObjectName("WidgetColorVolUnitItem");
    setAttribute(Qt::WA_OpaquePaintEvent);
}

void WidgetColorVolUnitItem::setLevel(double percent)
{
    const int before = levelWidth();
    // The comparison also turns NaN into 0.
    m_level = percent > 0 ? std::min(percent, 100.0) : 0;
    if (levelWidth() != before) update();
}

int WidgetColorVolUnitItem::levelWidth() const
{
    return qRound(m_level / 100 * width());
}

void WidgetColorVolUnitItem::paintEvent(QPaintEvent*)
{
    QPainter painter(this);
    const auto fillFrom = [&](int left, const char* color) {
        painter.fillRect(left, 0, width() - left, height(), Look::color(color));
    };
    fillFrom(0, "ok");
    fillFrom(qRound(0.65 * width()), "warn");
    fillFrom(qRound(0.85 * width()), "on-air");
    fillFrom(levelWidth(), "control");
}
