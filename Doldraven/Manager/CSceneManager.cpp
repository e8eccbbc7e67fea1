#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/Manager/Audio/AudioRules.h"
#include "Doldraven/Manager/Camera/CameraHub.h"
#include "Doldraven/Manager/Camera/CameraSource.h"
#include "Doldraven/Manager/Camera/CardRecordings.h"
#include "Doldraven/Manager/Camera/DeviceLights.h"
#include "Doldraven/Manager/Camera/SourceRecordings.h"
#include "Doldraven/Manager/DeviceManager.h"
#include "Doldraven/Manager/Graph/SdkGraph.h"
#include "Doldraven/Manager/Graph/SourceEvents.h"
#include "Doldraven/Manager/Output/EncoderProbe.h"
#include "Doldraven/Manager/Scene/ProgramOutput.h"
#include "Doldraven/Manager/Scene/SceneAudio.h"
#include "Doldraven/Manager/Scene/ScenePreviews.h"
#include "Doldraven/Manager/Scene/SceneRegistry.h"
#include "Doldraven/Manager/Scene/SceneSelection.h"
#include "Doldraven/Manager/Virtual/VirtualDevices.h"
#include "Doldraven/Util/Settings/DeviceSettingController.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "ui/AutoLogger.h"
#include <QScopedValueRollback>
#include <qvxsdk/QvxCore.h>

using namespace QVXSDK;

static_assert(CSceneManager::MaxScenes == SceneRegistry::SlotCount);

CSceneManager* CSceneManager::singleton()
{
    static CSceneManager* const manager = new CSceneManager;
    return manager;
}

CSceneManager::CSceneManager()
    : m_scenes(std::make_unique<SceneRegistry>()), m_selection(std::make_unique<SceneSelection>(*m_scenes)),
      m_previews(std::make_unique<ScenePreviews>(*m_scenes)),
      m_program(std::make_unique<ProgramOutput>(*m_scenes)), m_lights(std::make_unique<DeviceLights>()),
      m_cardRecordings(std::make_unique<CardRecordings>()),
      m_sourceRecordings(std::make_unique<SourceRecordings>()), m_encoders(std::make_unique<EncoderProbe>())
{
    AutoLogger trace("CSceneManager::CSceneManager");
    if (const QvxResult result = QvxCore::init(Log::LOG_LEVEL_NONE, Log::LOG_TYPE_REALTIME, nullptr);
        result != SUCCESS)
        UI_LOG(Error) << "QvxCore::init fail, result =" << result;
    m_virtualDevices = std::make_unique<VirtualDevices>(*m_program);
    // Before the listeners of currentGraphChange(), so that they find the new scene monitored.
    m_audio = std::make_unique<SceneAudio>(*m_scenes, *m_selection, *m_program);
    connect(m_audio.get(), &SceneAudio::pairChanged, this, &CSceneManager::emitUpdateDevPairAudioInfo);
    connect(m_audio.get(), &SceneAudio::dolbyUnsupported, this, [this] { emit askApShowErrorMessage(-44); });

    const SourceEvents* const events = SourceEvents::singleton();
    connect(events, &SourceEvents::resized, this, &CSceneManager::sourcePreviewRectChange);
    connect(events, &SourceEvents::noiseDetected, this, &CSceneManager::showNoiseDetectMsgEvent);
    connectCameras();
    connect(m_scenes.get(), &SceneRegistry::added, this, &CSceneManager::connectGraph);
    connect(m_scenes.get(), &SceneRegistry::orderChanged, this, &CSceneManager::sceneOrderChanged);
    const SceneSelection* const selection = m_selection.get();
    connect(selection, &SceneSelection::editedGraphChanged, this, &CSceneManager::currentGraphChange);
    connect(selection, &SceneSelection::verticalChanged, this, &CSceneManager::sourceControlGraphChanged);
    connect(selection, &SceneSelection::videoSourceChanged, this,
            &CSceneManager::currentSelectVideoSourceChange);
    connect(selection, &SceneSelection::audioSourceChanged, this,
            &CSceneManager::currentSelectAudioSourceChange);
}

CSceneManager::~CSceneManager() = default;

void CSceneManager::shutdown()
{
    AutoLogger trace("CSceneManager::shutdown");
    m_virtualDevices->deleteVirtualVideoDevice();
    m_virtualDevices->deleteVirtualAudioDevice();
    stopMainGraph();
    m_audio->shutdown();
    DeviceManager::singleton()->shutdown();
    SdkGraph::waitForAll();
    m_encoders->stop();
    QvxCore::uninit();
}

void CSceneManager::completeFiles()
{
    AutoLogger trace("CSceneManager::completeFiles");
    const QSignalBlocker silenced(m_sourceRecordings.get()); // the widgets may have no X server any more
    m_sourceRecordings->stop({}, {});
    for (CGraphManager* const output : {getOutputGraph(), getOutputGraphVertical()})
        if (output) output->outputs().detach();
    SdkGraph::waitForAll();
    QvxCore::completeRecordings();
}

float CSceneManager::volumePercentToDb(int percent)
{
    return AudioRules::volumePercentToDb(percent);
}

void CSceneManager::connectGraph(CGraphManager* graph)
{
    const auto replaceVideoSource = [this, graph](int oldSourceId, int newSourceId) {
        m_selection->replaceVideoSource(*graph, oldSourceId, newSourceId);
        emitUpdateVideoDeviceList();
    };
    connect(graph, &CGraphManager::videoSourceAdd, this, &CSceneManager::emitUpdateVideoDeviceList);
    connect(graph, &CGraphManager::videoSourceRemove, this,
            [=](int sourceId) { replaceVideoSource(sourceId, -1); });
    connect(graph, &CGraphManager::videoSourceRebuilt, this, replaceVideoSource);

    connect(graph, &CGraphManager::audioSourceAdd, this,
            [this, graph](int sourceId, bool isDefault, GRAPH_SOURCE_TYPE type) {
                if (type == GRAPH_SOURCE_AUDIO_DEVICE)
                    emit audioSourceAdded(sourceId, graph->graphId(), isDefault);
                emit updateAudioDeviceList(isDefault);
            });
    connect(graph, &CGraphManager::audioSourceRemove, this,
            [this](int, bool isDefault) { emit updateAudioDeviceList(isDefault); });
    m_audio->watch(graph);

    if (graph->graphId() == GraphId::DefaultAudio) {
        connect(graph, &CGraphManager::defaultMicNeedForceUpdate, this,
                &CSceneManager::closeNeedInsertMicMsg);
    } else {
        connect(graph, &CGraphManager::graphStateChange, this,
                [this, graph](GRAPH_STATE state) { onSceneStateChanged(graph, state); });
    }
}

// A scene may be chosen before it runs, and may be recreated while it is shown.
void CSceneManager::onSceneStateChanged(CGraphManager* scene, GRAPH_STATE state)
{
    if (GraphId::toHorizontal(scene->graphId()) == m_program->sceneId()) {
        m_program->relink();
        m_program->routeDefaultAudio();
    }
    m_previews->refresh();
    emit graphStateChange(state);
}

// Scenes

bool CSceneManager::addGraph(const QString& graphId)
{
    return m_scenes->add(graphId);
}

bool CSceneManager::removeGraph(const QString& graphId, bool deleteStoredScene)
{
    AutoLogger trace("CSceneManager::removeGraph");
    if (!getGraph(graphId)) return false;
    const QString id = graphId; // the argument may belong to the graph manager
    if (id == m_program->sceneId()) m_program->setScene({});
    if (id == m_selection->sceneId()) m_selection->editScene({});
    if (deleteStoredScene) m_scenes->handOverCameras(id);
    m_scenes->remove(id);
    if (deleteStoredScene)
        DeviceSettingController::deleteScene(GlobalSettingController::getInstance()->getCurrentProfile(), id);
    return true;
}

bool CSceneManager::removeAllGraph()
{
    AutoLogger trace("CSceneManager::removeAllGraph");
    m_program->setScene({});
    m_selection->editScene({});
    m_selection->editVertical(false);
    for (int role = 0; role < ScenePreviews::RoleCount; ++role)
        m_previews->show(ScenePreviews::Role(role), {});
    m_scenes->clear();
    return stopDefaultAudioGraph();
}

CGraphManager* CSceneManager::getGraph(const QString& graphId) const
{
    return m_scenes->find(graphId);
}

QList<CGraphManager*> CSceneManager::getAllGraphList() const
{
    return m_scenes->all();
}

QStringList CSceneManager::getSceneOrder() const
{
    return m_scenes->order();
}

void CSceneManager::setSceneOrder(const QStringList& sceneIds)
{
    m_scenes->setOrder(sceneIds);
}

QString CSceneManager::getSceneName(const QString& graphId) const
{
    return m_scenes->nameOf(graphId);
}

QString CSceneManager::getGraphIdBySceneName(const QString& sceneName) const
{
    return m_scenes->graphIdOf(sceneName);
}

void CSceneManager::setIsLoadingScene(bool loading)
{
    m_loadingScene = loading;
    CameraHub::instance().setLoading(loading);
}

// Program output

bool CSceneManager::startMainGraph(QWidget* widget, int width, int height, float fps, int audioChannels)
{
    AutoLogger trace("CSceneManager::startMainGraph");
    const QScopedValueRollback locked(m_mainGraphLocked, true);
    if (!m_program->start({{width, height}, fps, audioChannels, m_hdrPreview && !isDualStreamMode()}))
        return false;
    m_previews->setWidget(ScenePreviews::Main, widget);
    return true;
}

bool CSceneManager::stopMainGraph()
{
    AutoLogger trace("CSceneManager::stopMainGraph");
    const QScopedValueRollback locked(m_mainGraphLocked, true);
    m_program->stop();
    removeAllGraph();
    m_previews->setWidget(ScenePreviews::Main, nullptr);
    m_previews->setWidget(ScenePreviews::MainVertical, nullptr);
    return true;
}

QSize CSceneManager::getMainGraphSize() const
{
    return m_program->format().size;
}

float CSceneManager::getMainGraphFps() const
{
    return m_program->format().fps;
}

int CSceneManager::getAudioChannel() const
{
    return m_program->format().channels;
}

bool CSceneManager::isMainGraphHdr() const
{
    return m_program->format().hdr;
}

bool CSceneManager::setCurrentGraph(const QString& graphId, QWidget* extraPreview, bool loading)
{
    AutoLogger trace("CSceneManager::setCurrentGraph");
    const QString id = GraphId::toHorizontal(graphId);
    const CGraphManager* const scene = getGraph(id);
    if (!scene || !scene->hasGraph() || !m_program->isStarted()) return false;

    // The outputs come first: they are what the audience sees.
    m_program->setScene(id);
    m_previews->show(ScenePreviews::Main, id);
    m_previews->show(ScenePreviews::MainVertical, GraphId::toVertical(id));
    if (extraPreview) setPreviewWindowGraph(extraPreview, id);
    if (!loading) m_program->routeDefaultAudio();

    auto* const global = GlobalSettingController::getInstance();
    global->setCurrentScene(global->getCurrentProfile(), id);
    // While scenes are being loaded it is only shown: whoever follows the edited scene finds all of them.
    if (!isLoadingScene()) m_selection->editScene(id);
    return true;
}

QString CSceneManager::getCurrenMainGraphId() const
{
    return m_program->sceneId();
}

CGraphManager* CSceneManager::getMainGraph() const
{
    return getGraph(m_program->sceneId());
}

CGraphManager* CSceneManager::getMainGraphVertical() const
{
    return m_scenes->twinOf(m_program->sceneId());
}

CGraphManager* CSceneManager::getOutputGraph() const
{
    return m_program->output(false);
}

CGraphManager* CSceneManager::getOutputGraphVertical() const
{
    return m_program->output(true);
}

CGraphManager* CSceneManager::runOutputGraph(bool vertical)
{
    return m_program->runOutput(vertical);
}

bool CSceneManager::relinkOutputGraphSource()
{
    return m_program->relink();
}

bool CSceneManager::takeGraphSnapShot(const QString& graphId, const QString& path)
{
    const CGraphManager* const graph = getGraph(graphId);
    if (!graph || !graph->hasGraph()) return false;
    graph->sdkGraph()->post(
        [file = path.toStdWString()](Graph::QvxGraph& api) {
            return api.takeSnapshot(IMAGE_FORMAT_PNG, file.c_str());
        },
        this,
        [this, path](QvxResult result) {
            if (result != SUCCESS) UI_LOG(Error) << "take snap shot fail res =" << result << "path =" << path;
            emit snapshotFinished(path, result == SUCCESS);
        });
    return true;
}

// Cameras and capture cards

void CSceneManager::connectCameras()
{
    CameraHub* const hub = &CameraHub::instance();
    const auto reportOutput = [this](const QString& deviceId) {
        const SourceFpsInfo info = getSourceFpsInfo(deviceId);
        emit emitDevUvcOutChanged(deviceId, info.fps, info.hdr);
    };
    connect(hub, &CameraHub::prepared, this, &CSceneManager::videoSourceAdded);
    connect(hub, &CameraHub::hdrChanged, this, [this, hub, reportOutput](const QString& deviceId) {
        for (const Camera* camera : hub->openCameras(deviceId))
            emit updatePluginSourceState(camera->mainSource()->graphId(), deviceId, camera->fpsInfo().hdr);
        reportOutput(deviceId);
    });
    connect(hub, &CameraHub::fpsMeasured, this, reportOutput);
    connect(hub, &CameraHub::occupied, this, &CSceneManager::notifyDeviceOccupied);
    connect(hub, &CameraHub::inputFormatChanged, this, &CSceneManager::needUpdateVideoFormatTable);
    connect(DeviceManager::singleton(), &DeviceManager::expectedDeviceMissing, this,
            &CSceneManager::checkDeviceIsOccupied);

    const SourceRecordings* const recordings = m_sourceRecordings.get();
    connect(recordings, &SourceRecordings::stateChanged, this, &CSceneManager::deviceVrrRecordStateChange);
    connect(recordings, &SourceRecordings::stateChanged, this, &CSceneManager::deviceRecordingChanged);
    connect(recordings, &SourceRecordings::lagging, this, &CSceneManager::emitSourceRecordFpsTooLow);
    connect(m_cardRecordings.get(), &CardRecordings::changed, this, &CSceneManager::deviceRecordingChanged);
    connect(m_cardRecordings.get(), &CardRecordings::recorderChanged, this,
            &CSceneManager::onPluginNeedRebuild);
}

bool CSceneManager::endsDeviceRecording(const QString& deviceId, const QStringList& graphIds) const
{
    const QString id = withoutFillModeSuffix(deviceId);
    if (!getDeviceRecordState(id).recording) return false;
    const CameraSource* const main = CameraHub::instance().camera(id).mainSource();
    // A file is written by the source that has opened the device, a card as long as any scene shows it.
    if (!m_cardRecordings->state(id)) return main && graphIds.contains(main->graphId());
    return std::ranges::none_of(m_scenes->all(), [&](const CGraphManager* graph) {
        return !graphIds.contains(graph->graphId()) && graph->videoSources().contains(id);
    });
}

int CSceneManager::getVideoSourceIdByDeviceId(const QString& deviceId) const
{
    const CGraphManager* const graph = getGraph(getCurrentGraph());
    return graph ? graph->videoSources().value(deviceId).nSourceId : -1;
}

SourceFpsInfo CSceneManager::getSourceFpsInfo(const QString& deviceId) const
{
    const QList<Camera*> cameras = CameraHub::instance().openCameras(deviceId);
    return cameras.isEmpty() ? SourceFpsInfo() : cameras.first()->fpsInfo();
}

void CSceneManager::onPluginNeedRebuild(const QString& deviceId)
{
    CameraHub::instance().camera(deviceId).reopen();
    m_audio->rebuildPair(deviceId);
}

CaptureRules::Offer CSceneManager::captureOffer(const QString& deviceId, const CaptureMode* wanted) const
{
    return CameraHub::instance().camera(deviceId).offer(wanted);
}

bool CSceneManager::setCaptureMode(const QString& deviceId, const CaptureMode& mode)
{
    return CameraHub::instance().camera(deviceId).setMode(mode);
}

void CSceneManager::checkDeviceIsOccupied()
{
    DeviceManager* const devices = DeviceManager::singleton();
    const QMap<QString, QString> expected = devices->takeExpectedDevices();
    for (const auto& [deviceId, name] : expected.asKeyValueRange())
        if (!devices->findVideoDevice(deviceId)) CameraHub::instance().reportOccupied(name, deviceId);
}

QMap<QString, QString> CSceneManager::takeOccupiedDevices()
{
    return CameraHub::instance().takeOccupied();
}

void CSceneManager::setAllDeviceLed(int led)
{
    m_lights->setLed(led);
}

void CSceneManager::setAllDeviceLedPattern(int pattern)
{
    m_lights->setPattern(pattern);
}

bool CSceneManager::checkOutputGraphDeviceStatus(DeviceRecordStatus& status, QMap<QString, int>& remainTimes,
                                                 const QString& deviceId,
                                                 const QString& excludeDeviceId) const
{
    status = m_cardRecordings->status(remainTimes, deviceId, excludeDeviceId);
    return !m_scenes->all().isEmpty();
}

bool CSceneManager::startOutputGraphDeviceRecord(bool start, const QString& deviceId)
{
    m_cardRecordings->setRecording(start, deviceId);
    return !m_scenes->all().isEmpty();
}

void CSceneManager::checkDeviceRecordFormatChanged()
{
    m_cardRecordings->checkRecorders();
}

bool CSceneManager::checkOutputGraphVrrDeviceStatus(VrrRecordStatus& status, QMap<QString, int>& remainTimes,
                                                    const QString& deviceId,
                                                    const QString& excludeDeviceId) const
{
    status = m_sourceRecordings->status(remainTimes, deviceId, excludeDeviceId);
    return !m_scenes->all().isEmpty();
}

bool CSceneManager::getOutputGraphVrrDeviceResolutionFps(const QString& deviceId, QSize& resolution,
                                                         QSize& frameRate) const
{
    const QList<Camera*> cameras = CameraHub::instance().openCameras(deviceId);
    resolution = cameras.isEmpty() ? QSize(1920, 1080) : cameras.first()->mode().resolution;
    frameRate = cameras.isEmpty() ? QSize(30, 1) : cameras.first()->mode().fps;
    return !cameras.isEmpty();
}

void CSceneManager::startOutputGraphVrrDeviceRecord(bool start, const QString& deviceId, QSize resolution,
                                                    QSize frameRate, int audioChannels, bool vrr,
                                                    std::function<void(int)> done)
{
    if (start)
        m_sourceRecordings->start(deviceId, {resolution, frameRate, audioChannels, vrr}, std::move(done));
    else
        m_sourceRecordings->stop(deviceId, std::move(done));
}

DeviceRecordState CSceneManager::getDeviceRecordState(const QString& deviceId) const
{
    const QString id = withoutFillModeSuffix(deviceId);
    return m_cardRecordings->state(id).value_or(m_sourceRecordings->state(id));
}

bool CSceneManager::isAnyDeviceRecording() const
{
    QMap<QString, int> times;
    return m_cardRecordings->status(times).bIsSdRecording || m_sourceRecordings->status(times).bIsRecording;
}

void CSceneManager::probeVideoEncoders()
{
    m_encoders->start([this] { emit emitUpdateEncoderFinished(); });
}

VideoEncoderSupport CSceneManager::videoEncoderSupport() const
{
    return m_encoders->support();
}

// Default audio graph

bool CSceneManager::startDefaultAudioGraph(int* result)
{
    AutoLogger trace("CSceneManager::startDefaultAudioGraph");
    if (getDefaultMicGraph()) return true;
    m_program->setDefaultAudio(std::make_unique<CGraphManager>(GraphId::DefaultAudio, QString()));
    connectGraph(getDefaultMicGraph());
    const int code = getDefaultMicGraph()->createDefaultMicGraph(
        GlobalSettingController::getInstance()->getRecordAudioChannel());
    if (code != SUCCESS) UI_LOG(Error) << "createDefaultMicGraph fail err =" << code;
    if (result) *result = code;
    m_program->routeDefaultAudio();
    return code == SUCCESS;
}

bool CSceneManager::stopDefaultAudioGraph()
{
    m_program->setDefaultAudio(nullptr);
    return true;
}

CGraphManager* CSceneManager::getDefaultMicGraph() const
{
    return m_program->defaultAudio();
}

// Audio across graphs

CGraphManager* CSceneManager::getAudioGraph(const QString& graphId) const
{
    return m_audio->graph(graphId);
}

bool CSceneManager::findPairAudioDevice(const QString& videoDeviceId, QString& containerId,
                                        QString& pairAudioId) const
{
    return m_audio->findPair(videoDeviceId, containerId, pairAudioId);
}

bool CSceneManager::addPairedAudio(const QString& graphId, const QString& videoDeviceId)
{
    return m_audio->addPair(graphId, videoDeviceId);
}

QString CSceneManager::pairedAudio(const QString& graphId, const QString& videoDeviceId) const
{
    return m_audio->pairOf(graphId, videoDeviceId);
}

void CSceneManager::releasePairedAudio(const QString& graphId, const QString& videoDeviceId,
                                       const QString& pairAudioId, const QString& successorId)
{
    m_audio->releasePair(graphId, videoDeviceId, pairAudioId, successorId);
}

void CSceneManager::forceUpdatePairAudioInfo(const QString& graphId, const QString& pairAudioId)
{
    m_audio->announcePair(graphId, pairAudioId);
}

bool CSceneManager::hasUnusedAudioSinkDevice() const
{
    return m_audio->isDefaultSpeakerUnused();
}

bool CSceneManager::updateAllGraphAudioStatus()
{
    m_audio->updateMonitoring();
    return true;
}

bool CSceneManager::stopMonitorAllGraph()
{
    m_audio->stopMonitoring();
    return true;
}

void CSceneManager::rebuildAudioDeviceForNoiseNotify()
{
    for (CGraphManager* const graph : m_audio->graphs()) graph->rebuildAudioDeviceForNoiseNotify();
}

void CSceneManager::setAudioDeviceNoiseRemoval(bool inDefaultMicGraph, const QString& graphId,
                                               const QString& deviceId, bool enable)
{
    if (CGraphManager* const graph = getAudioGraph(inDefaultMicGraph ? GraphId::DefaultAudio : graphId))
        graph->setAudioDeviceNoiseRemoval(deviceId, enable);
}

QList<AudioInputInfo> CSceneManager::getSceneList() const
{
    return m_audio->inputs();
}

QStringList CSceneManager::getAudioDeviceListForWebSocket(const QString& deviceId) const
{
    QStringList graphIds;
    for (const AudioInputInfo& input : getSceneList())
        if (input.strDeviceId == deviceId) graphIds.append(input.strGraphId);
    return graphIds;
}

bool CSceneManager::findAudioDeviceByNameForWebSocket(const QString& name, QString& deviceId,
                                                      QString& graphId) const
{
    const AudioInputInfo input = m_audio->findByName(name).value_or(AudioInputInfo());
    deviceId = input.strDeviceId;
    graphId = input.strGraphId;
    return !deviceId.isEmpty();
}

bool CSceneManager::getAudioLevelAndMuteForWebSocket(const QString& deviceId, const QString& graphId,
                                                     int& level, bool& mute) const
{
    const DeviceSettingController* const stored = m_audio->settings(deviceId, graphId);
    level = stored ? stored->getAudioLevel() : 0;
    mute = stored && stored->getAudioMute();
    return stored != nullptr;
}

QString CSceneManager::getAudioSourceDisplayName(const QString& deviceId, const QString& graphId) const
{
    return m_audio->displayName(deviceId, graphId);
}

// Previews

void CSceneManager::setMainGraphWidgetVertical(QWidget* widget)
{
    m_previews->setWidget(ScenePreviews::MainVertical, widget);
}

bool CSceneManager::startPrviousGraph(QWidget* widget)
{
    if (!m_program->isStarted()) return false;
    m_previews->setWidget(ScenePreviews::Edited, widget);
    return true;
}

bool CSceneManager::stopPreviousGraph()
{
    m_previews->setWidget(ScenePreviews::Edited, nullptr);
    return true;
}

bool CSceneManager::setCurrentPreviousGraph(const QString& graphId)
{
    const QString id = GraphId::toHorizontal(graphId);
    const CGraphManager* const scene = getGraph(id);
    if (!scene || !scene->hasGraph() || !m_previews->widget(ScenePreviews::Edited)) return false;
    m_previews->show(ScenePreviews::Edited, id);
    auto* const global = GlobalSettingController::getInstance();
    global->setCurrentPreviousScene(global->getCurrentProfile(), id);
    m_selection->editScene(id);
    return true;
}

bool CSceneManager::setPreviewWindowGraph(QWidget* widget, const QString& graphId)
{
    const CGraphManager* const scene = getGraph(graphId);
    if (!scene || !scene->hasGraph() || !m_program->isStarted()) return false;
    m_previews->show(ScenePreviews::Detached, graphId);
    m_previews->setWidget(ScenePreviews::Detached, widget);
    return true;
}

void CSceneManager::removePreviewWindowGraph(bool forget)
{
    m_previews->show(ScenePreviews::Detached, {});
    if (forget) m_previews->setWidget(ScenePreviews::Detached, nullptr);
}

void CSceneManager::forceAddRemoveMainGraphPreview(bool add)
{
    m_previews->setSuspended(!add);
}

// Edited scene and selection

QString CSceneManager::getCurrentGraph() const
{
    return m_selection->editedGraphId();
}

CGraphManager* CSceneManager::getPreviousGraph() const
{
    return getGraph(m_selection->sceneId());
}

QString CSceneManager::getPreviousGraphHorizontalId() const
{
    return m_selection->sceneId();
}

void CSceneManager::setSourceControlVertical(bool vertical)
{
    m_selection->editVertical(vertical);
}

bool CSceneManager::isSourceControlVertical() const
{
    return m_selection->isVertical();
}

int CSceneManager::setCurrentVideoSourceId(int sourceId)
{
    m_selection->selectVideoSource(sourceId);
    return 1;
}

bool CSceneManager::setCurrentVideoDeviceId(const QString& deviceId)
{
    return m_selection->selectVideoDevice(deviceId);
}

void CSceneManager::storeCurrentVideoSourceId(int sourceId)
{
    m_selection->storeVideoSource(sourceId);
}

int CSceneManager::getCurrentVideoSourceId() const
{
    return m_selection->videoSourceId();
}

QString CSceneManager::getCurrentVideoDeviceId() const
{
    return m_selection->videoDeviceId();
}

bool CSceneManager::setCurrentAudioSourceId(int sourceId, bool inDefaultMicGraph)
{
    m_selection->selectAudioSource(sourceId, inDefaultMicGraph ? getDefaultMicGraph() : getPreviousGraph());
    return true;
}

int CSceneManager::getCurrentAudioSourceId() const
{
    return m_selection->audioSourceId();
}
