#include "Doldraven/UiController/Sources/SourceList.h"
#include "Doldraven/UiController/Sources/PanelWidgets.h"
#include "Doldraven/UiController/Sources/WidgetAdvanceFunction.h"
#include "Doldraven/UiController/Sources/WidgetSourceItem.h"
#include "Doldraven/UiController/VideoEffects/VideoPluginCoordinator.h"
#include "ui/Texts.h"
#include <QKeyEvent>
#include <QMenu>
#include <QMouseEvent>
#include <QScrollBar>

namespace {
constexpr int rowPitch = WidgetSourceItem::rowHeight + 4;
} // namespace

SourceList::SourceList(QWidget* parent) : QListWidgetCustom(parent)
{
    setObjectName("listSources");
    setSelectionMode(NoSelection); // the rows draw the selection
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setVerticalScrollMode(ScrollPerPixel);
    setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Maximum);
}

void SourceList::showScene(const SceneEditor& scene)
{
    if (scene != m_scene) {
        m_scene = scene;
        m_draggedId.clear();
        m_dragMoved = false;
        clear();
    }
    if (m_dragMoved) return; // the release updates the list

    QList<OrderedSourceInfo> sources = scene.sources();
    std::ranges::reverse(sources);
    for (int index = 0; index < sources.size(); ++index) {
        const int existing = indexOf(sources[index].strDeviceId);
        if (existing < 0)
            insertRow(index, sources[index].strDeviceId);
        else
            moveRow(existing, index);
        rowAt(index)->showSource(sources[index]);
    }
    model()->removeRows(int(sources.size()), count() - int(sources.size()));
    updateGeometry();
    showSelection();
}

void SourceList::showSelection()
{
    const int selected = selectedIndex();
    for (int index = 0; index < count(); ++index) rowAt(index)->setChosen(index == selected);
    setCurrentRow(selected);
}

QSize SourceList::sizeHint() const
{
    return {QListWidget::sizeHint().width(), count() * rowPitch};
}

QSize SourceList::minimumSizeHint() const
{
    return {0, std::min(count(), 2) * rowPitch};
}

void SourceList::mousePressEvent(QMouseEvent* event)
{
    if (event->button() != Qt::LeftButton) return;
    const WidgetSourceItem* row = rowAt(indexAt(event->position().toPoint()).row());
    m_draggedId = row ? row->deviceId() : QString();
    m_scene.select(m_draggedId);
}

void SourceList::mouseMoveEvent(QMouseEvent* event)
{
    const int from = indexOf(m_draggedId);
    if (from < 0 || !event->buttons().testFlag(Qt::LeftButton)) return;
    const int y = int(event->position().y()) + verticalScrollBar()->value();
    const int to = std::clamp(y / rowPitch, 0, count() - 1);
    if (to == from) return;
    m_dragMoved = true;
    moveRow(from, to);
    scrollToItem(item(to));
    viewport()->setCursor(Qt::ClosedHandCursor);
}

void SourceList::mouseReleaseEvent(QMouseEvent*)
{
    m_draggedId.clear();
    viewport()->unsetCursor();
    if (std::exchange(m_dragMoved, false)) m_scene.reorder(deviceIds());
}

void SourceList::mouseDoubleClickEvent(QMouseEvent* event)
{
    const WidgetSourceItem* row = rowAt(indexAt(event->position().toPoint()).row());
    if (row && event->button() == Qt::LeftButton) emit editRequested(m_scene, row->deviceId());
}

// A key that the list uses now is for the list, whatever shortcut it may be elsewhere.
bool SourceList::event(QEvent* event)
{
    if (event->type() != QEvent::ShortcutOverride || !usesKey(*static_cast<QKeyEvent*>(event)))
        return QListWidgetCustom::event(event);
    event->accept();
    return true;
}

bool SourceList::usesKey(const QKeyEvent& event) const
{
    if (event.modifiers() & ~Qt::KeypadModifier) return false;
    if (event.key() == Qt::Key_Up || event.key() == Qt::Key_Down) return count() > 0;
    constexpr std::array forSelected{Qt::Key_Escape, Qt::Key_F2, Qt::Key_Delete, Qt::Key_Return,
                                     Qt::Key_Enter};
    return selectedIndex() >= 0 && std::ranges::count(forSelected, event.key());
}

void SourceList::keyPressEvent(QKeyEvent* event)
{
    if (!usesKey(*event)) return event->ignore();
    const int index = selectedIndex(), key = event->key();
    WidgetSourceItem* row = rowAt(index);
    if (key == Qt::Key_Up || key == Qt::Key_Down) {
        const WidgetSourceItem* next = rowAt(!row ? 0 : key == Qt::Key_Up ? index - 1 : index + 1);
        if (next) m_scene.select(next->deviceId());
    } else if (key == Qt::Key_Escape) {
        m_scene.select({});
    } else if (key == Qt::Key_F2) {
        row->startRename();
    } else if (key == Qt::Key_Delete) {
        emit removeRequested(m_scene, row->deviceId());
    } else {
        emit editRequested(m_scene, row->deviceId());
    }
}

void SourceList::contextMenuEvent(QContextMenuEvent* event)
{
    const int index =
        event->reason() == QContextMenuEvent::Mouse ? indexAt(event->pos()).row() : currentRow();
    if (const WidgetSourceItem* row = rowAt(index)) showMenu(row->deviceId(), event->globalPos());
}

WidgetSourceItem* SourceList::rowAt(int index) const
{
    return item(index) ? static_cast<WidgetSourceItem*>(itemWidget(item(index))) : nullptr;
}

int SourceList::indexOf(const QString& deviceId) const
{
    return int(deviceIds().indexOf(deviceId));
}

int SourceList::selectedIndex() const
{
    const auto source = m_scene.selectedSource();
    return source ? indexOf(source->strDeviceId) : -1;
}

QStringList SourceList::deviceIds() const
{
    QStringList ids;
    for (int index = 0; index < count(); ++index) ids << rowAt(index)->deviceId();
    return ids;
}

void SourceList::insertRow(int index, const QString& deviceId)
{
    auto* row = new WidgetSourceItem(m_scene, deviceId);
    connect(row, &WidgetSourceItem::menuRequested, this,
            [this, deviceId](const QPoint& globalPos) { showMenu(deviceId, globalPos); });
    auto* entry = new QListWidgetItem;
    entry->setSizeHint({0, rowPitch});
    insertItem(index, entry);
    setItemWidget(entry, row);
}

void SourceList::moveRow(int from, int to)
{
    if (from != to) model()->moveRow({}, from, {}, to > from ? to + 1 : to);
}

void SourceList::moveSource(const QString& deviceId, int steps)
{
    QStringList ids = deviceIds();
    const int from = indexOf(deviceId);
    if (from < 0 || !rowAt(from + steps)) return;
    ids.move(from, from + steps);
    m_scene.reorder(ids);
}

void SourceList::addBackgroundRemoval(QMenu& menu, bool enabled)
{
    const auto plugins = VideoPluginCoordinator::singleton()->plugins(IPluginInterface::BackgroundRemoval);
    if (plugins.isEmpty()) return;
    auto* entry = new QCustomAction(plugins.first()->getName(), &menu);
    entry->setObjectName("actionRemoveBackground");
    entry->setEnabled(enabled && VideoPluginCoordinator::isBackgroundRemovalAllowed());
    connect(entry, &QAction::triggered, this, &SourceList::backgroundRemovalRequested);
    menu.addAction(entry);
}

void SourceList::showMenu(const QString& deviceId, const QPoint& globalPos)
{
    const auto source = m_scene.find(deviceId);
    const int index = indexOf(deviceId);
    if (!source || index < 0) return;
    m_scene.select(deviceId);

    // The menu belongs to the row, so it closes when the source or the scene goes.
    WidgetSourceItem* row = rowAt(index);
    QMenu* menu = PanelWidgets::createRowMenu(row);
    const auto add = [&](const char* name, const char* textId, bool enabled, auto action) {
        QAction* entry = menu->addAction(uiText(textId), row, action);
        entry->setObjectName(name);
        entry->setEnabled(enabled);
    };
    const bool isFillCopy = SceneEditor::isFillCopy(*source);
    const bool isCamera = source->type == GRAPH_SOURCE_VIDEO_DEVICE;
    const auto camera = isCamera ? EffectTarget::find(m_scene.graphId(), deviceId) : std::nullopt;
    add("actionEdit", "LAB_EDIT_SOURCE", !isCamera || camera,
        [this, deviceId] { emit editRequested(m_scene, deviceId); });
    if (isCamera) addBackgroundRemoval(*menu, camera && !camera->failed);
    add("actionRename", "LAB_RENAME", !isFillCopy, [row] { row->startRename(); });
    add("actionForward", "LAB_LAYER_UP", index > 0, [this, deviceId] { moveSource(deviceId, -1); });
    add("actionBackward", "LAB_LAYER_DOWN", index < count() - 1,
        [this, deviceId] { moveSource(deviceId, 1); });
    add("actionDelete", "LAB_DELETE_SOURCE", !isFillCopy,
        [this, deviceId] { emit removeRequested(m_scene, deviceId); });
    menu->popup(globalPos);
}
