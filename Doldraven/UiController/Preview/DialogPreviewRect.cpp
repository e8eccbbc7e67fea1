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

RecordToolBar* DialogPreviewRect::updateToolBars()
{
    RecordToolBar* wanted = wantedToolBar();
    for (RecordToolBar* bar : {m_cardBar, m_vrrBar, m_sourceBar})
        if (bar != wanted) bar->hide();
    if (!wanted) return nullptr;
    wanted->setDeviceId(withoutFillModeSuffix(m_deviceId));
    wanted->move(SourceGeometry::toolBarPosition(m_drawn, wanted->sizeHint(), size()));
    wanted->markActivityTime();
    return wanted;
}

void DialogPreviewRect::hideToolBars()
{
    for (RecordToolBar* bar : {m_cardBar, m_vrrBar, m_sourceBar}) bar->hide();
}

RecordToolBar* DialogPreviewRect::wantedToolBar() const
{
    constexpr int smallestHeight = 51;
    const DeviceInfoPtr info = DeviceManager::singleton()->getDeviceInfoController(m_deviceId, true);
    if (!info || height() < smallestHeight) return nullptr;
    const auto names = [&](const char* type) {
        return info->strPipToolBarType.contains(type, Qt::CaseInsensitive);
    };
    if (names("TK208")) return m_cardBar;
    if (names("VRR")) return m_vrrBar;
    return names("SourceRec") && !FillId::isCopy(m_deviceId) ? m_sourceBar : nullptr;
}
