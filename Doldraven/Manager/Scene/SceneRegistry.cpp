#include "Doldraven/Manager/Scene/SceneRegistry.h"
#include "Doldraven/Manager/Graph/GraphSettings.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"

namespace {

QString slotName(int slot)
{
    return QStringLiteral("Scene%1").arg(slot + 1);
}

// -1 for any other text.
int slotOf(const QString& sceneName)
{
    for (int slot = 0; slot < SceneRegistry::SlotCount; ++slot)
        if (slotName(slot) == sceneName) return slot;
    return -1;
}

} // namespace

bool isDualStreamMode()
{
    auto* const global = GlobalSettingController::getInstance();
    return global->getIsDualStreamMode(global->getCurrentProfile());
}

bool SceneRegistry::add(const QString& graphId)
{
    if (graphId.isEmpty() || m_graphs.contains(graphId)) return false;
    const QString profile = GlobalSettingController::getInstance()->getCurrentProfile();
    CGraphManager* const graph =
        (m_graphs[graphId] = std::make_unique<CGraphManager>(graphId, profile)).get();
    const bool isUnlisted = !GraphId::isVertical(graphId) && !m_order.contains(graphId);
    if (isUnlisted) m_order << graphId;
    if (!GraphId::isVertical(graphId)) {
        assignSlot(graphId, profile);
        connect(graph, &CGraphManager::graphCreated, this,
                [this, graph](const GraphFormat& format) { createTwin(*graph, format); });
        connect(graph, &CGraphManager::graphStateChange, this,
                [this, graph](GRAPH_STATE state) { followWithTwin(*graph, state); });
        if (isDualStreamMode()) add(GraphId::toVertical(graphId));
    }
    emit added(graph);
    if (isUnlisted) setOrder(m_order);
    return true;
}

void SceneRegistry::remove(const QString& graphId)
{
    erase(graphId);
    if (m_order.removeOne(graphId)) setOrder(m_order);
}

// The entry leaves the map first, so that no slot called during the destruction finds it.
void SceneRegistry::erase(const QString& graphId)
{
    if (!GraphId::isVertical(graphId)) erase(GraphId::toVertical(graphId));
    const auto entry = m_graphs.extract(graphId);
    if (entry) std::ranges::replace(m_slots, entry.key(), QString());
}

// The stored order stays for the next load.
void SceneRegistry::clear()
{
    while (!m_graphs.empty()) erase(m_graphs.begin()->first);
    m_order.clear();
    emit orderChanged();
}

void SceneRegistry::setOrder(const QStringList& sceneIds)
{
    m_order = sceneIds;
    const QString profile = GlobalSettingController::getInstance()->getCurrentProfile();
    for (int i = 0; i < m_order.size(); ++i) GraphSettings{profile, m_order[i]}.graph().setGraphOrder(i + 1);
    emit orderChanged();
}

void SceneRegistry::handOverCameras(const QString& graphId)
{
    for (CGraphManager* graph : {twinOf(graphId), find(graphId)}) {
        if (!graph) continue;
        for (const GraphVideoSourceInfo& source : graph->videoSources())
            if (source.nSourceType == GRAPH_SOURCE_VIDEO_DEVICE)
                graph->removeDeviceFromGraph(source.strDeviceId, true, false);
    }
}

CGraphManager* SceneRegistry::find(const QString& graphId) const
{
    const auto found = m_graphs.find(graphId);
    return found == m_graphs.end() ? nullptr : found->second.get();
}

CGraphManager* SceneRegistry::twinOf(const QString& graphId) const
{
    return find(GraphId::toVertical(graphId));
}

QList<CGraphManager*> SceneRegistry::all() const
{
    QList<CGraphManager*> scenes, twins;
    for (const QString& id : m_order) {
        if (CGraphManager* const scene = find(id)) scenes << scene;
        if (CGraphManager* const twin = twinOf(id)) twins << twin;
    }
    return scenes + twins;
}

QString SceneRegistry::nameOf(const QString& graphId) const
{
    const auto found = std::ranges::find(m_slots, graphId);
    return graphId.isEmpty() || found == m_slots.end() ? QString() : slotName(int(found - m_slots.begin()));
}

QString SceneRegistry::graphIdOf(const QString& sceneName) const
{
    const int slot = slotOf(sceneName);
    return slot < 0 ? QString() : m_slots[slot];
}

// A scene gets its stored name back when that is free, else the first free one.
void SceneRegistry::assignSlot(const QString& graphId, const QString& profile)
{
    DeviceSettingController& settings = GraphSettings{profile, graphId}.graph();
    int slot = slotOf(settings.getGraphSceneName());
    if (slot < 0 || !m_slots[slot].isEmpty())
        slot = int(std::ranges::find(m_slots, QString()) - m_slots.begin());
    if (slot == SlotCount) return;
    m_slots[slot] = graphId;
    settings.setGraphSceneName(slotName(slot));
}

void SceneRegistry::createTwin(const CGraphManager& scene, const GraphFormat& format)
{
    CGraphManager* const twin = twinOf(scene.graphId());
    if (!twin || twin->hasGraph()) return;
    const QSize size = portrait(format.size);
    twin->createGraph(nullptr, size.width(), size.height(), format.fps, format.hdr, format.channels, -1);
}

// A twin has no audio sources of its own; it takes the mix of its landscape scene.
void SceneRegistry::followWithTwin(CGraphManager& scene, GRAPH_STATE state)
{
    CGraphManager* const twin = twinOf(scene.graphId());
    if (!twin) return;
    if (state == GRAPH_STATE_STOPPED) {
        twin->removeHorizontalGraphAudioSourceFromGraph();
        return;
    }
    if (!twin->isGraphRunning()) twin->runGraph(false);
    twin->addHorizontalGraphAudioSourceToGraph(&scene);
}
