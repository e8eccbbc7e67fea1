#include "Doldraven/UiController/Preview/DialogPreviewRect.h"
#include "Doldraven/Manager/DeviceManager.h"
#include "Doldraven/Manager/GraphTypes.h"
#include "Doldraven/UiController/Preview/RecordToolBars.h"
#include "Doldraven/UiController/Preview/SourceGeometry.h"
#include "ui/Look.h"

namespace {
constexpr int frameThickness = 4;
constexpr QSize cornerSize(10, 10);
} // namespace

DialogPreviewRect::DialogPreviewRect(QWidget* parent)
    : PreviewOverlay(parent), m_cardBar(new WidgetTk208ToolBar(parent)), m_vrrBar(new widgetToolBar(parent)),
      m_sourceBar(new widgetSourceToolBar(parent))
{
    setObjectName("DialogPreviewRect");
    setColor(Look::color("marker"));
}

void DialogPreviewRect::drawRect(QSize canvasSize, const QRect& sourceRect, const QString& deviceId)
{
    const SourceGeometry::ViewMapping mapping(canvasSize, m_preview.size());
    m_drawn = mapping.toView(sourceRect).translated(m_preview.topLeft());

    QRegion marks = frame(m_drawn, frameThickness);
    const int right = m_drawn.right() + 1 - cornerSize.width();
    const int bottom = m_drawn.bottom() + 1 - cornerSize.height();
    for (const int x : {m_drawn.left(), right})
        for (const int y : {m_drawn.top(), bottom}) marks += QRect(QPoint(x, y), cornerSize);
    setShape(marks & m_drawn);
    if (std::exchange(m_deviceId, deviceId) != deviceId) updateToolBars();
}

void DialogPreviewRect::stopDrawRect()
{
    m_drawn = {};
    m_deviceId.clear();
    setShape({});
    hideToolBars();
}

void DialogPreviewRect::updateToolBars()
{
    constexpr int smallestHeight = 51;
    RecordToolBar* const wanted = height() < smallestHeight ? nullptr : toolBarOf(m_deviceId);
    for (RecordToolBar* bar : {m_cardBar, m_vrrBar, m_sourceBar})
        if (bar != wanted) bar->hide();
    if (!wanted) return;
    wanted->move(SourceGeometry::toolBarPosition(m_drawn, wanted->sizeHint(), size()));
    wanted->markActivityTime();
}

void DialogPreviewRect::hideToolBars()
{
    for (RecordToolBar* bar : {m_cardBar, m_vrrBar, m_sourceBar}) bar->hide();
}

RecordToolBar* DialogPreviewRect::toolBarOf(const QString& deviceId) const
{
    const DeviceInfoPtr info = DeviceManager::singleton()->getDeviceInfoController(deviceId, true);
    if (!info) return nullptr;
    const auto names = [&](const char* type) {
        return info->strPipToolBarType.contains(type, Qt::CaseInsensitive);
    };
    RecordToolBar* bar = nullptr;
    if (names("TK208"))
        bar = m_cardBar;
    else if (names("VRR"))
        bar = m_vrrBar;
    else if (names("SourceRec") && !FillId::isCopy(deviceId))
        bar = m_sourceBar;
    if (bar) bar->setDeviceId(withoutFillModeSuffix(deviceId));
    return bar;
}
