#include "Doldraven/Manager/Editors/SceneEditor.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/Manager/DeviceManager.h"
#include "Doldraven/Manager/Graph/InheritedSettings.h"
#include "Doldraven/Manager/Graph/SourceLayout.h"
#include "Doldraven/Util/Settings/DeviceSettingController.h"

namespace {

// The place of a source of this size that replaces another one. Unless the user moves it, the next one gets
// the whole area again, so that a correction leaves nothing smaller. The keys name a source in its scene.
QRect inheritPlace(const QString& oldKey, const QString& newKey, QRect current, QSize size)
{
    struct Place {
        QRect drawn, area;
    };
    static QMap<QString, Place> places; // GUI thread only
    const Place old = places.value(oldKey);
    const QRect area = old.drawn == current ? old.area : current;
    return (places[newKey] = {OverlayRules::fitInto(size, area), area}).drawn;
}

} // namespace

SceneEditor SceneEditor::current()
{
    return SceneEditor(CSceneManager::singleton()->getCurrentGraph());
}

QRect SceneEditor::rectOf(const OrderedSourceInfo& source)
{
    return SourceLayout::rectOf(source.overlayInfo);
}

CGraphManager* SceneEditor::graph() const
{
    CGraphManager* manager = CSceneManager::singleton()->getGraph(m_graphId);
    return manager && manager->hasGraph() ? manager : nullptr;
}

QSize SceneEditor::canvasSize() const
{
    return graph() ? graph()->canvasSize() : QSize();
}

QList<OrderedSourceInfo> SceneEditor::sources() const
{
    QList<OrderedSourceInfo> list;
    if (graph()) graph()->getOrderedOverlayInfo(list);
    return list;
}

std::optional<OrderedSourceInfo> SceneEditor::find(const QString& deviceId) const
{
    for (const OrderedSourceInfo& source : sources())
        if (source.strDeviceId == deviceId) return source;
    return std::nullopt;
}

std::optional<OrderedSourceInfo> SceneEditor::selectedSource() const
{
    const int sourceId = CSceneManager::singleton()->getCurrentVideoSourceId();
    if (sourceId < 0 || *this != current() || !graph()) return std::nullopt;
    return find(graph()->getDeviceIdBySourceId(sourceId));
}

DeviceSettingController& SceneEditor::settings(const QString& deviceId) const
{
    return *DeviceManager::singleton()->getDeviceSetting("Video", deviceId, {}, m_graphId);
}

QString SceneEditor::nameOf(const OrderedSourceInfo& source) const
{
    if (isFillCopy(source))
        if (const auto camera = find(withoutFillModeSuffix(source.strDeviceId))) return nameOf(*camera);
    const QString customName = settings(source.strDeviceId).getCustomName();
    return customName.isEmpty() ? source.strName : customName;
}

int SceneEditor::zoomOf(const QString& deviceId) const
{
    int percent = noZoom;
    QPointF position;
    if (const auto source = find(deviceId)) graph()->getEptzPosition(source->nSourceId, percent, position);
    return percent;
}

QString SceneEditor::unusedDeviceId(const QString& prefix) const
{
    int counter = 0;
    while (find(prefix + QString::number(counter))) ++counter;
    return prefix + QString::number(counter);
}

void SceneEditor::select(const QString& deviceId) const
{
    if (*this != current()) return;
    const auto source = find(deviceId);
    CSceneManager::singleton()->setCurrentVideoSourceId(source ? source->nSourceId : -1);
}

bool SceneEditor::place(const QString& deviceId, const QRect& rect) const
{
    auto source = find(deviceId);
    if (!source) return false;
    if (rectOf(*source) == rect) return true;
    SourceLayout::setRect(source->overlayInfo, rect);
    if (!graph()->setVideoOverlayInfo(source->nSourceId, source->overlayInfo, deviceId, true)) return false;
    emit CSceneManager::singleton()->sourcePreviewRectChange();
    return true;
}

bool SceneEditor::zoom(const QString& deviceId, int percent, QPoint move) const
{
    const auto source = find(deviceId);
    return source && graph()->updateEptzZoom(source->nSourceId, percent, move);
}

bool SceneEditor::reorder(const QStringList& frontToBack) const
{
    QList<QPair<int, int>> moves;
    int zOrder = int(frontToBack.size());
    for (const QString& deviceId : frontToBack)
        if (const auto source = find(deviceId)) moves.append({source->overlayInfo.mZOrder, zOrder--});
    const bool succeeded = zOrder == 0 && graph() && graph()->moveOverlayOrder(moves, true);
    CSceneManager::singleton()->emitUpdateVideoDeviceList();
    return succeeded;
}

bool SceneEditor::setHidden(const QString& deviceId, bool hidden) const
{
    bool succeeded = graph() && graph()->setSourceHidden(deviceId, hidden);
    for (const QString& copyId : {FillId::first(deviceId), FillId::second(deviceId)})
        if (find(copyId)) succeeded &= graph()->setSourceHidden(copyId, hidden);
    CSceneManager::singleton()->emitUpdateVideoDeviceList();
    return succeeded;
}

bool SceneEditor::rename(const QString& deviceId, const QString& name) const
{
    if (!find(deviceId)) return false;
    settings(deviceId).setCustomName(name.simplified());
    CSceneManager::singleton()->emitUpdateVideoDeviceList();
    return true;
}

bool SceneEditor::remove(const QString& deviceId) const
{
    if (!find(deviceId)) return false;
    CSceneManager* const scenes = CSceneManager::singleton();
    const QString audioId = scenes->pairedAudio(m_graphId, deviceId);
    if (!graph()->removeDeviceFromGraph(deviceId, true, true)) return false;
    scenes->releasePairedAudio(m_graphId, deviceId, audioId);
    return true;
}

bool SceneEditor::replace(const QString& oldId, const QString& newId, QSize newSize,
                          const std::function<bool(CGraphManager&)>& update) const
{
    const auto old = find(oldId);
    if (!old || find(newId)) return false;
    const auto selected = selectedSource();

    // Stored beforehand, so that no frame on air shows the new source in another size, or shows a hidden one.
    DeviceSettingController& added = settings(newId);
    added.setPosition(inheritPlace(m_graphId + oldId, m_graphId + newId, rectOf(*old), newSize),
                      graph()->canvasSize());
    InheritedSettings(settings(oldId)).commit(added);
    if (!update(*graph())) {
        added.removeSetting();
        return false;
    }
    if (selected && selected->strDeviceId == oldId) select(newId);
    return true;
}
