#include "Doldraven/Manager/Scene/SceneSelection.h"
#include "Doldraven/Manager/Scene/SceneRegistry.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"

QString SceneSelection::editedGraphId() const
{
    const CGraphManager* const twin = m_vertical ? m_scenes.twinOf(m_sceneId) : nullptr;
    return twin ? twin->graphId() : m_sceneId;
}

QString SceneSelection::videoDeviceId() const
{
    const CGraphManager* const graph = m_scenes.find(editedGraphId());
    return graph ? graph->getDeviceIdBySourceId(m_videoSourceId) : QString();
}

void SceneSelection::editScene(const QString& sceneId)
{
    if (sceneId == m_sceneId) return;
    m_sceneId = sceneId;
    m_videoSourceId = m_audioSourceId = -1;
    emit videoSourceChanged();
    emit editedGraphChanged();
    emit audioSourceChanged();
}

void SceneSelection::editVertical(bool vertical)
{
    vertical = vertical && isDualStreamMode();
    if (vertical == m_vertical) return;
    m_vertical = vertical;
    m_videoSourceId = -1;
    emit verticalChanged(vertical);
    emit editedGraphChanged();
    emit videoSourceChanged();
    emit audioSourceChanged();
}

void SceneSelection::selectVideoSource(int sourceId)
{
    if (std::exchange(m_videoSourceId, sourceId) == sourceId) return;
    auto* const global = GlobalSettingController::getInstance();
    if (const QString deviceId = videoDeviceId(); !deviceId.isEmpty())
        global->setCurrentSelectedDeviceId(global->getCurrentProfile(), deviceId);
    emit videoSourceChanged();
}

bool SceneSelection::selectVideoDevice(const QString& deviceId)
{
    const CGraphManager* const graph = m_scenes.find(editedGraphId());
    if (!graph || !graph->videoSources().contains(deviceId)) return false;
    selectVideoSource(graph->videoSources().value(deviceId).nSourceId);
    return true;
}

void SceneSelection::selectAudioSource(int sourceId, const CGraphManager* graph)
{
    m_audioSourceId = sourceId;
    auto* const global = GlobalSettingController::getInstance();
    if (graph && sourceId >= 0) {
        for (const GraphAudioSourceInfo& source : graph->audioSources())
            if (source.nSourceId == sourceId)
                global->setCurrentSeletecedAudioDeviceId(global->getCurrentProfile(), source.strDeviceId,
                                                         graph->graphId() == GraphId::DefaultAudio);
    }
    emit audioSourceChanged();
}

// Every graph counts its source ids from 0, so the id alone does not identify the source.
void SceneSelection::replaceVideoSource(const CGraphManager& graph, int oldSourceId, int newSourceId)
{
    if (graph.graphId() == editedGraphId() && oldSourceId >= 0 && oldSourceId == m_videoSourceId)
        selectVideoSource(newSourceId);
}
