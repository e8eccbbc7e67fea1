#include "Doldraven/mainwindow/Scenes/SceneLoader.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/Manager/Graph/GraphSettings.h"
#include "Doldraven/Manager/Virtual/VirtualDevices.h"
#include "Doldraven/UiController/Preview/PreviewScreen.h"
#include "Doldraven/Util/Settings/DeviceSettingController.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "Doldraven/Util/Settings/VideoModes.h"
#include "Doldraven/mainwindow/Preview/PreviewArea.h"
#include "Doldraven/mainwindow/Scenes/SceneList.h"
#include "ui/AutoLogger.h"

namespace {

// In strip order; a profile without scenes gets a new one.
QStringList sceneIdsOf(const QString& profile)
{
    QList<SceneSettingInfo> stored = DeviceSettingController::getProfileInfo(profile).listSceneInfo;
    std::ranges::stable_sort(stored, {}, &SceneSettingInfo::nOrder);
    QStringList ids;
    for (const SceneSettingInfo& scene : stored) ids << scene.strSceneId;
    return ids.isEmpty() ? QStringList{SceneList::newSceneId()} : ids;
}

// The cameras that a scene opens, or those that it borrows from the scene that opens them.
QStringList camerasOf(const QString& profile, const QString& sceneId, bool borrowed)
{
    QStringList cameras;
    for (const QString& graphId : {sceneId, GraphId::toVertical(sceneId)}) {
        const GraphSettings stored{profile, graphId};
        for (const QString& id : DeviceSettingController::getSceneInfo(profile, graphId).listVideoId)
            if (stored.video(id).getSceneChildType() == GRAPH_SOURCE_VIDEO_DEVICE &&
                stored.video(id).getIsCopySource() == borrowed)
                cameras << id;
    }
    return cameras;
}

// The scene on air comes first, followed by those that open its cameras.
QStringList buildOrder(const QString& profile, QStringList sceneIds)
{
    QString program = GlobalSettingController::getInstance()->getCurrentScene(profile);
    if (!sceneIds.contains(program)) program = sceneIds.first();
    const QStringList borrowed = camerasOf(profile, program, true);
    const auto place = [&](const QString& id) {
        if (id == program) return 0;
        const QStringList opened = camerasOf(profile, id, false);
        return std::ranges::any_of(opened, [&](const QString& camera) { return borrowed.contains(camera); })
                   ? 1
                   : 2;
    };
    std::ranges::stable_sort(sceneIds, {}, place);
    return sceneIds;
}

// No graph can be built with a damaged channel count, which would leave the program without any scene.
void repairAudioChannels()
{
    constexpr int stereo = 2, surround = 6;
    auto* settings = GlobalSettingController::getInstance();
    const int channels = settings->getRecordAudioChannel();
    if (channels == stereo || channels == surround) return;
    UI_LOG(Warning) << "The stored audio channel count" << channels << "is invalid; using stereo";
    settings->setRecordAudioChannel(stereo);
}

} // namespace

SceneLoader::SceneLoader(SceneList& scenes, PreviewArea& preview) : m_scenes(scenes), m_preview(preview)
{
    m_stepTimer.setSingleShot(true);
    m_stepTimer.callOnTimeout(this, &SceneLoader::runNextStep);
}

void SceneLoader::load(std::function<void()> onLoaded)
{
    const AutoLogger trace("SceneLoader::load");
    unload();
    if (onLoaded) m_waiting.push_back(std::move(onLoaded));

    m_steps.push_back([this] { startProgram(); });
    const QString profile = GlobalSettingController::getInstance()->getCurrentProfile();
    if (DeviceSettingController::getProfileInfo(profile).listSceneInfo.isEmpty()) m_newProfiles << profile;
    const QStringList sceneIds = sceneIdsOf(profile), order = buildOrder(profile, sceneIds);
    m_steps.push_back([sceneIds] { CSceneManager::singleton()->setSceneOrder(sceneIds); });
    for (const QString& id : order) {
        m_steps.push_back([this, id] { m_scenes.build(id); });
        m_steps.push_back([this, id] { restoreSources(id); });
        m_steps.push_back([this, id] { restoreSources(GraphId::toVertical(id)); });
        if (id == order.first())
            m_steps.push_back([id] { CSceneManager::singleton()->setCurrentGraph(id, nullptr, true); });
    }
    m_steps.push_back([this] { finish(); });
    m_stepTimer.start(0);
}

void SceneLoader::unload()
{
    m_stepTimer.stop();
    m_steps.clear();
    setLoaded(false);

    auto* manager = CSceneManager::singleton();
    manager->setIsLoadingScene(true);
    manager->stopMainGraph();
    m_preview.setCanvasSize({});
}

void SceneLoader::runNextStep()
{
    const std::function<void()> step = std::move(m_steps.front());
    m_steps.pop_front();
    step();
    if (!m_steps.empty()) m_stepTimer.start(0);
}

void SceneLoader::startProgram()
{
    const auto* settings = GlobalSettingController::getInstance();
    auto* manager = CSceneManager::singleton();

    manager->virtualDevices().createVirtualAudioDevice();
    repairAudioChannels();
    int code = -1;
    manager->startDefaultAudioGraph(&code);
    if (code != 0) emit microphoneFailed(code);

    const VideoMode mode = recordVideoMode(settings->getRecordResolutionFpsIndex(),
                                           settings->getIsPortraitMode(settings->getCurrentProfile()));
    m_preview.setCanvasSize(mode.size);
    manager->startMainGraph(m_preview.programScreen(), mode.size.width(), mode.size.height(), mode.fps,
                            settings->getRecordAudioChannel());
    manager->setMainGraphWidgetVertical(m_preview.portraitScreen());
}

// Each source is a step of its own, so that a scene with many of them does not block the window.
void SceneLoader::restoreSources(const QString& graphId)
{
    CGraphManager* graph = CSceneManager::singleton()->getGraph(graphId);
    if (graph && graph->restoreNextSource()) m_steps.push_front([this, graphId] { restoreSources(graphId); });
}

void SceneLoader::finish()
{
    const auto* settings = GlobalSettingController::getInstance();
    const QString profile = settings->getCurrentProfile();
    const QString selectedDevice = settings->getCurrentSelectedDeviceId(profile);

    CSceneManager::singleton()->setIsLoadingScene(false);
    m_scenes.restoreSelection();
    restoreSourceSelection(selectedDevice);
    if (m_newProfiles.removeAll(profile)) m_firstCamera.addOrWait();
    CSceneManager::singleton()->probeVideoEncoders();
    setLoaded(true);
    for (const auto& onLoaded : std::exchange(m_waiting, {})) onLoaded();
}

void SceneLoader::restoreSourceSelection(const QString& deviceId)
{
    auto* manager = CSceneManager::singleton();
    const CGraphManager* scene = manager->getPreviousGraph();
    if (!scene || manager->setCurrentVideoDeviceId(deviceId)) return;
    const auto sources = scene->videoSources();
    manager->setCurrentVideoSourceId(sources.isEmpty() ? -1 : sources.first().nSourceId);
}

void SceneLoader::setLoaded(bool loaded)
{
    if (std::exchange(m_loaded, loaded) != loaded) emit loadedChanged(loaded);
}
