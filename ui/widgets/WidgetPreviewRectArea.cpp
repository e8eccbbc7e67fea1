#include "ui/widgets/WidgetPreviewRectArea.h"
#include <QPainter>

void WidgetPreviewRectArea::paintEvent(QPaintEvent*)
{
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(QPen(Qt::black, 10));
    for (int x = 0; x < width(); x += 20) painter.drawLine(x, 0, x - height(), height());
}
