#include "Doldraven/UiController/Preview/DialogGrid.h"
#include "ui/Look.h"

DialogGrid::DialogGrid(QWidget* parent) : PreviewOverlay(parent)
{
    setObjectName("DialogGrid");
    setColor(Look::color("text-quiet"));
}

void DialogGrid::setGridRect(const QRect& area)
{
    QRegion lines;
    for (const int third : {1, 2}) {
        lines += QRect(area.x() + area.width() * third / 3, area.y(), 1, area.height());
        lines += QRect(area.x(), area.y() + area.height() * third / 3, area.width(), 1);
    }
    setShape(lines);
}
