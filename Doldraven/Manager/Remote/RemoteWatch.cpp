#include "Doldraven/Manager/Remote/RemoteWatch.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/Manager/Editors/SceneEditor.h"
#include "Doldraven/Manager/Graph/SourceEvents.h"
#include "Doldraven/Manager/Remote/WebsocketManager.h"

RemoteWatch::RemoteWatch(WebsocketManager& events) : m_events(events)
{
    const CSceneManager* const scenes = CSceneManager::singleton();
    connect(scenes, &CSceneManager::updateVideoDeviceList, this, &RemoteWatch::checkLater);
    connect(scenes, &CSceneManager::updateAudioDeviceList, this, &RemoteWatch::checkLater);
    connect(SourceEvents::singleton(), &SourceEvents::audioSettingsChanged, this, &RemoteWatch::checkLater);
    m_known = Known::now();
}

RemoteWatch::Known RemoteWatch::Known::now()
{
    Known known;
    const CSceneManager* const scenes = CSceneManager::singleton();
    for (const CGraphManager* const graph : scenes->getAllGraphList()) {
        const SceneEditor scene(graph->graphId());
        for (const OrderedSourceInfo& source : scene.sources())
            known.items[{scene.graphId(), source.strDeviceId}] = {scene.nameOf(source), source.nSourceId};
    }
    for (const RemoteInput& input : RemoteInput::all()) known.inputs[input.deviceId] = input;
    for (const AudioInputInfo& audio : scenes->getSceneList()) {
        Volume& volume = known.volumes[audio.strDeviceId];
        scenes->getAudioLevelAndMuteForWebSocket(audio.strDeviceId,
                                                 RemoteInput::audioOf(audio.strDeviceId).first().graphId,
                                                 volume.level, volume.mute);
    }
    return known;
}

void RemoteWatch::checkLoaded()
{
    m_known.items = Known::now().items;
    checkLater();
}

// Several signals can report one change.
void RemoteWatch::checkLater()
{
    if (!std::exchange(m_pending, true))
        QMetaObject::invokeMethod(this, &RemoteWatch::check, Qt::QueuedConnection);
}

void RemoteWatch::check()
{
    m_pending = false;
    const CSceneManager* const scenes = CSceneManager::singleton();
    if (scenes->isLoadingScene()) return; // checkLoaded() follows
    const Known before = std::exchange(m_known, Known::now());

    for (const auto& [source, item] : before.items.asKeyValueRange())
        if (!m_known.items.contains(source) && scenes->getGraph(source.first))
            m_events.emitSceneItemRemoved(source.first, source.second, item.name);
    for (const RemoteInput& input : before.inputs)
        if (!m_known.inputs.contains(input.deviceId)) m_events.emitInputRemoved(input.name, input.deviceId);

    for (const RemoteInput& input : std::as_const(m_known.inputs))
        if (!before.inputs.contains(input.deviceId))
            m_events.emitInputCreated(input.name, input.deviceId, input.kind);
    for (const auto& [source, item] : std::as_const(m_known.items).asKeyValueRange())
        if (!before.items.contains(source))
            m_events.emitSceneItemCreated(source.first, source.second, item.name, item.sourceId);

    for (const auto& [deviceId, volume] : std::as_const(m_known.volumes).asKeyValueRange()) {
        const Volume old = before.volumes.value(deviceId, volume);
        const QString name = m_known.inputs[deviceId].name;
        if (old.level != volume.level) m_events.emitInputVolumeChanged(name, volume.level / 100.0, deviceId);
        if (old.mute != volume.mute) m_events.emitInputMuteStateChanged(name, volume.mute, deviceId);
    }
}
