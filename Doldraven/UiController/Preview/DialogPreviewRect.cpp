#include "Doldraven/UiController/Preview/DialogPreviewRect.h"
#include "Doldraven/UiController/Preview/SourceGeometry.h"
#include "ui/Look.h"

namespace {
constexpr int frameThickness = 4;
constexpr QSize cornerSize(10, 10);
} // namespace

DialogPreviewRect::DialogPreviewRect(QWidget* parent) : PreviewOverlay(parent)
{
    setObjectName("DialogPreviewRect");
    setColor(Look::color("marker"));
}

void DialogPreviewRect::drawRect(QSize canvasSize, const QRect& sourceRect)
{
    const SourceGeometry::ViewMapping mapping(canvasSize, m_preview.size());
    m_drawn = mapping.toView(sourceRect).translated(m_preview.topLeft());

    QRegion marks = frame(m_drawn, frameThickness);
    const int right = m_drawn.right() + 1 - cornerSize.width();
    const int bottom = m_drawn.bottom() + 1 - cornerSize.height();
    for (const int x : {m_drawn.left(), right})
        for (const int y : {m_drawn.top(), bottom}) marks += QRect(QPoint(x, y), cornerSize);
    setShape(marks & m_drawn);
}

void DialogPreviewRect::stopDrawRect()
{
    m_drawn = {};
    setShape({});
}
