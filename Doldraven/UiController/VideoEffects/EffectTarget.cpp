#include "Doldraven/UiController/VideoEffects/EffectTarget.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/Manager/Device/DeviceRecords.h"

std::optional<EffectTarget> EffectTarget::find(const QList<Scene>& scenes, const QString& graphId,
                                               const QString& deviceId)
{
    const auto selected = std::ranges::find(scenes, graphId, &Scene::graphId);
    if (selected == scenes.end() || !selected->sources.contains(deviceId) ||
        selected->sources[deviceId].nSourceType != GRAPH_SOURCE_VIDEO_DEVICE)
        return std::nullopt;

    const QString cameraId = withoutFillModeSuffix(deviceId);
    const auto opensCamera = [&](const Scene& scene) {
        return scene.sources.contains(cameraId) && !scene.sources[cameraId].bIsCopySource;
    };
    const auto scene = std::ranges::find_if(scenes, opensCamera);
    if (scene == scenes.end()) return std::nullopt;
    const GraphVideoSourceInfo& source = scene->sources[cameraId];
    const bool open = source.state() == SourceState::Open;
    return EffectTarget{scene->graphId, cameraId, open ? source.nSourceId : -1, source.bBuildFail,
                        QSize(source.nWidth, source.nHeight)};
}

std::optional<EffectTarget> EffectTarget::find(const QString& graphId, const QString& deviceId)
{
    QList<Scene> scenes;
    for (const CGraphManager* graph : CSceneManager::singleton()->getAllGraphList())
        scenes.append({graph->graphId(), graph->videoSources()});
    return find(scenes, graphId, deviceId);
}
