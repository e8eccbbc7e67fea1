#include "Doldraven/UiController/Preview/PreviewScreen.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/Manager/DeviceManager.h"
#include "Doldraven/Manager/Graph/TextStyle.h"
#include "Doldraven/UiController/Preview/DialogGrid.h"
#include "Doldraven/UiController/Preview/DialogPreviewRect.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include <QKeyEvent>
#include <QMouseEvent>

using SourceGeometry::Grip;

namespace {

// In view pixels. A click that slips by less than the threshold must not move what is on air.
constexpr int dragThreshold = 4;
constexpr int snapDistance = 6;

Qt::CursorShape cursorFor(Grip grip)
{
    switch (grip) {
    case Grip::Body:
        return Qt::SizeAllCursor;
    case Grip::TopLeft:
    case Grip::BottomRight:
        return Qt::SizeFDiagCursor;
    case Grip::TopRight:
    case Grip::BottomLeft:
        return Qt::SizeBDiagCursor;
    case Grip::None:
        break;
    }
    return Qt::ArrowCursor;
}

bool isCorner(Grip grip)
{
    return grip != Grip::None && grip != Grip::Body;
}

// In all scenes. A recording that accompanies the program's is stopped with it.
QStringList recordingCards()
{
    const bool withProgram = GlobalSettingController::getInstance()->getIsCurrentSyncDeviceRecord();
    QStringList ids;
    for (const VideoDeviceInfo& device : DeviceManager::singleton()->getAllVideoDeviceList()) {
        const bool accompanies = withProgram && device.pInfo && device.pInfo->bSupportPcFree;
        if (!accompanies && CSceneManager::singleton()->getDeviceRecordState(device.strId).recording)
            ids << device.strId;
    }
    return ids;
}

// Ctrl+Delete and its like may be shortcuts elsewhere.
bool isRemoval(const QKeyEvent& event)
{
    return event.key() == Qt::Key_Delete && !(event.modifiers() & ~Qt::KeypadModifier);
}

// A text is a mostly transparent box. Until its frame is shown, the sources behind it take the clicks there.
QRect clickableRect(const SceneEditor& scene, const OrderedSourceInfo& source)
{
    if (SceneEditor::isHidden(source)) return {};
    const QRect rect = SceneEditor::rectOf(source);
    const bool selected = source.nSourceId == CSceneManager::singleton()->getCurrentVideoSourceId();
    if (source.type != GRAPH_SOURCE_TEXT || selected) return rect;
    return TextStyle::load(scene.settings(source.strDeviceId))
        .lettersIn(rect, scene.canvasSize(), source.overlayInfo);
}

} // namespace

PreviewScreen::PreviewScreen(QWidget* parent)
    : VideoSurface(parent), m_grid(new DialogGrid(this)), m_marker(new DialogPreviewRect(this))
{
    setMouseTracking(true);
    setFocusPolicy(Qt::ClickFocus);

    const auto redraw = &PreviewScreen::forceUpdateCurrentSelectSourceResolution;
    const CSceneManager* scenes = CSceneManager::singleton();
    connect(scenes, &CSceneManager::currentGraphChange, this, [this] { m_drag.reset(); });
    connect(scenes, &CSceneManager::currentGraphChange, this, redraw);
    connect(scenes, &CSceneManager::currentSelectVideoSourceChange, this, redraw);
    connect(scenes, &CSceneManager::sourcePreviewRectChange, this, redraw);
    connect(scenes, &CSceneManager::updateVideoDeviceList, this, redraw);
    connect(this, &VideoSurface::resized, this, redraw);
}

void PreviewScreen::setRedRectAllowShow(bool allow)
{
    m_editable = allow;
    if (!allow) {
        m_drag.reset();
        unsetCursor();
    }
    forceUpdateCurrentSelectSourceResolution();
}

void PreviewScreen::setGridVisible(bool visible)
{
    m_gridVisible = visible;
    forceUpdateCurrentSelectSourceResolution();
}

RecordToolBar* PreviewScreen::showRecordBar()
{
    const SceneEditor scene = SceneEditor::current();
    QStringList candidates;
    if (const auto selected = scene.selectedSource()) candidates << selected->strDeviceId;
    candidates << recordingCards();
    QList<OrderedSourceInfo> sources = scene.sources();
    std::ranges::reverse(sources);
    for (const OrderedSourceInfo& source : sources)
        if (!SceneEditor::isHidden(source)) candidates << source.strDeviceId;

    for (const QString& deviceId : candidates) {
        RecordToolBar* const bar = m_marker->toolBarOf(deviceId);
        if (!bar) continue;
        if (scene.find(deviceId)) scene.select(deviceId);
        m_marker->updateToolBars();
        return bar;
    }
    return nullptr;
}

void PreviewScreen::onDragModeToggled(bool panMode)
{
    if (std::exchange(m_panMode, panMode) != panMode) m_drag.reset();
}

void PreviewScreen::forceUpdateCurrentSelectSourceResolution()
{
    m_grid->setGridRect(m_gridVisible ? rect() : QRect());
    // Both overlays share one backing store, which keeps the frame's colour where it crossed a line.
    if (m_gridVisible) m_grid->update();

    const auto source = m_editable ? SceneEditor::current().selectedSource() : std::nullopt;
    if (!source || SceneEditor::isHidden(*source)) return m_marker->stopDrawRect();
    const SourceGeometry::ViewMapping view = mapping();
    m_marker->setPreviewTopLeft(view.picture().topLeft());
    m_marker->setPreviewSize(view.picture().size());
    m_marker->drawRect(view.canvas(), SceneEditor::rectOf(*source), source->strDeviceId);
}

void PreviewScreen::mousePressEvent(QMouseEvent* event)
{
    if (event->button() == Qt::LeftButton) emit pressed();
    if (!m_editable || event->button() != Qt::LeftButton) return VideoSurface::mousePressEvent(event);

    // The corners of the selected source stay in reach even where another source covers them.
    const SceneEditor scene = SceneEditor::current();
    const QPoint pos = event->position().toPoint();
    const Grip grip = isCorner(selectedGripAt(pos)) ? selectedGripAt(pos) : Grip::Body;
    const auto hit = sourceAt(pos), selected = scene.selectedSource();
    // So a source that was chosen in the list can be moved although another one covers it completely.
    const bool isCovered = !m_panMode && hit && selected && m_marker->drawnRect().contains(pos) &&
                           clickableRect(scene, *hit).contains(clickableRect(scene, *selected));
    const auto source = grip != Grip::Body || isCovered ? selected : hit;
    scene.select(source ? source->strDeviceId : QString());
    if (!source) return;
    m_drag = Drag{scene, source->strDeviceId, grip, SceneEditor::rectOf(*source), pos};
    if (isCovered && grip == Grip::Body) m_drag->clickedId = hit->strDeviceId;
    setCursor(m_panMode ? Qt::ClosedHandCursor : cursorFor(grip));
}

void PreviewScreen::mouseMoveEvent(QMouseEvent* event)
{
    const QPoint pos = event->position().toPoint();
    // The release goes elsewhere when a dialog opens during a drag.
    if (!event->buttons().testFlag(Qt::LeftButton)) m_drag.reset();
    if (!m_drag) {
        updateCursor(pos);
        if (event->buttons() == Qt::NoButton && m_marker->drawnRect().contains(pos))
            m_marker->updateToolBars();
        return VideoSurface::mouseMoveEvent(event);
    }

    m_drag->started |= (pos - m_drag->pressPos).manhattanLength() >= dragThreshold;
    if (!m_drag->started) return;
    m_marker->hideToolBars();
    if (m_panMode) return pan(pos);
    const SourceGeometry::ViewMapping view = mapping();
    const QPoint delta = view.toCanvas(pos) - view.toCanvas(m_drag->pressPos);
    m_drag->scene.place(m_drag->deviceId,
                        SourceGeometry::dragged(m_drag->startRect, m_drag->grip, delta, view.canvas(),
                                                view.toCanvas(snapDistance)));
}

void PreviewScreen::mouseReleaseEvent(QMouseEvent* event)
{
    if (event->button() != Qt::LeftButton) return VideoSurface::mouseReleaseEvent(event);
    const auto drag = std::exchange(m_drag, std::nullopt);
    if (drag && !drag->started && !drag->clickedId.isEmpty()) drag->scene.select(drag->clickedId);
    updateCursor(event->position().toPoint());
}

void PreviewScreen::mouseDoubleClickEvent(QMouseEvent* event)
{
    mousePressEvent(event);
    const auto drag = std::exchange(m_drag, std::nullopt);
    updateCursor(event->position().toPoint());
    if (drag) emit editRequested(drag->scene, drag->deviceId);
}

void PreviewScreen::contextMenuEvent(QContextMenuEvent* event)
{
    const bool byMouse = event->reason() == QContextMenuEvent::Mouse;
    if (byMouse) emit pressed();
    if (!m_editable) return;
    m_drag.reset();
    const auto source = byMouse ? sourceAt(event->pos()) : SceneEditor::current().selectedSource();
    if (source) emit menuRequested(source->strDeviceId, event->globalPos());
}

// This key is for the marked source, whatever shortcut it may be elsewhere.
bool PreviewScreen::event(QEvent* event)
{
    const bool isUsed = event->type() == QEvent::ShortcutOverride && !m_marker->drawnRect().isEmpty() &&
                        isRemoval(*static_cast<QKeyEvent*>(event));
    if (isUsed) event->accept();
    return isUsed || VideoSurface::event(event);
}

void PreviewScreen::keyPressEvent(QKeyEvent* event)
{
    const SceneEditor scene = SceneEditor::current();
    const auto marked = m_marker->drawnRect().isEmpty() ? std::nullopt : scene.selectedSource();
    if (marked && isRemoval(*event)) return emit removeRequested(scene, marked->strDeviceId);
    if (!marked || event->key() != Qt::Key_Escape) return VideoSurface::keyPressEvent(event);
    if (const auto drag = std::exchange(m_drag, std::nullopt))
        drag->scene.place(drag->deviceId, drag->startRect);
    else
        scene.select({});
    unsetCursor();
}

SourceGeometry::ViewMapping PreviewScreen::mapping() const
{
    return {SceneEditor::current().canvasSize(), size()};
}

Grip PreviewScreen::selectedGripAt(QPoint pos) const
{
    return m_panMode ? Grip::None : SourceGeometry::gripAt(m_marker->drawnRect(), pos);
}

std::optional<OrderedSourceInfo> PreviewScreen::sourceAt(QPoint pos) const
{
    const SceneEditor scene = SceneEditor::current();
    const QList<OrderedSourceInfo> sources = scene.sources();
    QList<QRect> rects;
    for (const OrderedSourceInfo& source : sources) rects << clickableRect(scene, source);
    const int index = SourceGeometry::frontMostAt(rects, mapping().toCanvas(pos));
    return index < 0 ? std::nullopt : std::optional(sources[index]);
}

void PreviewScreen::pan(QPoint pos)
{
    const int zoom = m_drag->scene.zoomOf(m_drag->deviceId);
    if (zoom == SceneEditor::noZoom) {
        m_drag.reset();
        emit panRefused();
        return;
    }
    const SourceGeometry::ViewMapping view = mapping();
    if (m_drag->scene.zoom(m_drag->deviceId, zoom, view.toCanvas(pos) - view.toCanvas(m_drag->pressPos)))
        m_drag->pressPos = pos;
}

void PreviewScreen::updateCursor(QPoint pos)
{
    const bool canPan = m_panMode && m_marker->drawnRect().contains(pos);
    setCursor(canPan ? Qt::OpenHandCursor : cursorFor(selectedGripAt(pos)));
}
