#include "Doldraven/mainwindow/Preview/PreviewLayout.h"

QList<QRect> arrangeScreens(QSize area, const QList<QSize>& canvases)
{
    constexpr int margin = 12;

    int totalWidth = 0;
    for (const QSize canvas : canvases) {
        if (canvas.isEmpty()) return {};
        totalWidth += canvas.width();
    }

    QList<QRect> screens;
    int left = 0;
    for (const QSize canvas : canvases) {
        const QSize column(area.width() * canvas.width() / totalWidth, area.height());
        const QSize room = column - QSize(2 * margin, 2 * margin);
        if (room.isEmpty()) return {};
        const QSize size = canvas.scaled(room, Qt::KeepAspectRatio);
        const QSize slack = column - size;
        screens.append(QRect(QPoint(left + slack.width() / 2, slack.height() / 2), size));
        left += column.width();
    }
    return screens;
}
