#include "Doldraven/Manager/CGraphManager.h"
#include "Doldraven/Manager/Audio/GraphAudio.h"
#include "Doldraven/Manager/Camera/FillModes.h"
#include "Doldraven/Manager/Camera/SourceZoom.h"
#include "Doldraven/Manager/Graph/GraphLink.h"
#include "Doldraven/Manager/Graph/PreviewWindows.h"
#include "Doldraven/Manager/Graph/SdkGraph.h"
#include "Doldraven/Manager/Graph/SourceWatchdog.h"
#include "Doldraven/Manager/Graph/VideoSources.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "ui/AutoLogger.h"

using namespace QVXSDK;

namespace {

constexpr int VoiceModeChannels = 2;
constexpr int DisplayTechVulkan = 1;

bool isVoiceMode()
{
    auto* const global = GlobalSettingController::getInstance();
    return global->getIsVoiceMode(global->getCurrentProfile());
}

} // namespace

CGraphManager::CGraphManager(const QString& graphId, const QString& profileId, QObject* parent)
    : QObject(parent), m_graphId(graphId), m_profileId(profileId)
{
}

CGraphManager::~CGraphManager()
{
    deleteGraph();
}

// Life cycle

bool CGraphManager::createGraph(QWidget* previewWidget, int width, int height, float fps, bool hdr,
                                int channels, int order)
{
    AutoLogger trace("CGraphManager::createGraph");
    if (previewWidget) m_previewWidget = previewWidget;
    if (m_graph) deleteGraph();
    const bool isOutput = GraphId::isOutput(m_graphId);
    const bool hasThumbnail = !isOutput && !GraphId::isVertical(m_graphId);
    if (hasThumbnail && !m_previewWidget) return false;

    auto* const global = GlobalSettingController::getInstance();
    const GraphFormat format{.channels = isVoiceMode() ? VoiceModeChannels : channels,
                             .video = !isVoiceMode(),
                             .videoMixer = !isOutput,
                             .size = {width, height},
                             .fps = fps,
                             .hdr = hdr,
                             .thumbnailWindow = hasThumbnail ? unsigned(m_previewWidget->winId()) : 0,
                             .preferVulkan = global->getDisplayTechType() == DisplayTechVulkan,
                             .vsync = !isOutput && global->getOpenVSync()};
    if (buildGraph(format) != SUCCESS) return false;

    DeviceSettingController& stored = settings().graph();
    if (m_graphId != GraphId::Main) {
        stored.setGraphResolution(format.size);
        stored.setGraphFps(int(fps));
        if (order == -1 && stored.getOrder() == -1) order = 1;
    }
    if (order != -1) stored.setGraphOrder(order);
    emit graphCreated(format);
    return true;
}

int CGraphManager::buildGraph(const GraphFormat& format)
{
    QvxResult result = SUCCESS;
    m_graph = SdkGraph::create(graphFeature(format), result);
    if (!m_graph) {
        UI_LOG(Error) << "create graph fail, result =" << result << "id =" << m_graphId;
        return result;
    }
    m_format = format;
    setAudioMixerLatency(NoiseWatch::MixerLatencyMs);

    m_outputs.attach(&m_graph->api());
    m_previews = std::make_unique<PreviewWindows>(m_graph);
    m_graphSource = std::make_unique<GraphLink>(m_graph, GraphLink::VideoAndAudio);
    m_horizontalAudio = std::make_unique<GraphLink>(m_graph, GraphLink::Audio);
    m_defaultAudio = std::make_unique<GraphLink>(m_graph, GraphLink::Audio);

    if (format.video && format.videoMixer) {
        m_video = std::make_unique<VideoSources>(m_graph, format.size, format.fps, settings());
        m_cameras = std::make_unique<CameraSources>(*m_video);
        m_watchdog = std::make_unique<SourceWatchdog>(m_graph, *m_video);
        connect(m_video.get(), &VideoSources::added, this,
                [this](int sourceId, GRAPH_SOURCE_TYPE type) { emit videoSourceAdd(this, sourceId, type); });
        connect(m_video.get(), &VideoSources::removed, this, &CGraphManager::videoSourceRemove);
        connect(m_video.get(), &VideoSources::rebuilt, this, &CGraphManager::videoSourceRebuilt);
    }

    m_audio = std::make_unique<GraphAudio>(m_graph, settings());
    connectAudio();
    return SUCCESS;
}

int CGraphManager::runGraph(bool startPreview)
{
    AutoLogger trace("CGraphManager::runGraph");
    if (!m_graph || m_running) return FAILED;
    if (const QvxResult result = m_graph->api().runGraph(); result != SUCCESS) {
        UI_LOG(Error) << "runGraph fail, result =" << result << "id =" << m_graphId;
        deleteGraph();
        return result;
    }
    m_running = true;
    setThumbnailEnabled(startPreview);
    emit graphStateChange(GRAPH_STATE_RUNNING);
    return SUCCESS;
}

bool CGraphManager::deleteGraph()
{
    AutoLogger trace("CGraphManager::deleteGraph");
    m_running = false;
    m_outputs.detach();
    m_previews.reset();
    m_graphSource.reset();
    m_horizontalAudio.reset();
    m_defaultAudio.reset();
    m_watchdog.reset();
    m_cameras.reset();
    m_video.reset();
    m_audio.reset();
    m_graph.reset();
    m_format = {};
    emit graphStateChange(GRAPH_STATE_STOPPED);
    return true;
}

void CGraphManager::setAudioMixerLatency(int milliseconds)
{
    if (m_graph && m_graph->api().setAudioMixerInfo({milliseconds}) != SUCCESS)
        UI_LOG(Error) << "Cannot set the audio mixer latency to" << milliseconds;
}

GraphSettings CGraphManager::settings() const
{
    return {m_profileId, m_graphId};
}

// Previews

bool CGraphManager::addPreview(WId window)
{
    return m_running && m_format.video && window != 0 && m_previews->add(window);
}

bool CGraphManager::removePreview(WId window)
{
    return m_previews && m_previews->remove(window);
}

void CGraphManager::setThumbnailEnabled(bool enabled)
{
    if (m_previews) m_previews->setThumbnailEnabled(enabled);
}

// Other graphs as sources

bool CGraphManager::link(GraphLink* input, CGraphManager* source)
{
    return input && source && source->isGraphRunning() && input->link(source->sdkGraph(), m_running);
}

bool CGraphManager::addGraphSourceToGraph(CGraphManager* source)
{
    return link(m_graphSource.get(), source);
}

bool CGraphManager::removeGraphSourceFromGraph()
{
    return m_graphSource && m_graphSource->unlink();
}

bool CGraphManager::addHorizontalGraphAudioSourceToGraph(CGraphManager* scene)
{
    return link(m_horizontalAudio.get(), scene);
}

bool CGraphManager::removeHorizontalGraphAudioSourceFromGraph()
{
    return m_horizontalAudio && m_horizontalAudio->unlink();
}

bool CGraphManager::addDefaultAudioGraphSourceToGraph(CGraphManager* defaultAudio)
{
    return link(m_defaultAudio.get(), defaultAudio);
}

bool CGraphManager::removeDefaultAudioGraphSourceFromGraph()
{
    return m_defaultAudio && m_defaultAudio->unlink();
}

// Video sources

bool CGraphManager::addMonitorToGraph(const QString& deviceId, const QString& name, const ScreenInfo& screen,
                                      bool hideCursor, bool forceSdr)
{
    return m_video &&
           m_video->add(deviceId, SourceRequest::screen(name, screen, hideCursor, forceSdr, fps()));
}

bool CGraphManager::addWindowToGraph(const QString& deviceId, const QString& name, const WindowInfo& window)
{
    return m_video && m_video->add(deviceId, SourceRequest::window(name, window, fps()));
}

bool CGraphManager::addImageToGraph(const QString& deviceId, const QString& name, const QString& path)
{
    return addVideoSource(deviceId, SourceRequest::image(name, path));
}

bool CGraphManager::addTextToGraph(const QString& deviceId, const QString& name)
{
    return m_video &&
           m_video->add(deviceId, SourceRequest::text(name, settings().video(deviceId), canvasSize()));
}

bool CGraphManager::addVtuberToGraph(const QString&, const QString&, const QString&, const QString&)
{
    AutoLogger trace("CGraphManager::addVtuberToGraph");
    return true;
}

bool CGraphManager::updateMonitorToGraph(const QString& oldDeviceId, const QString& newDeviceId,
                                         const QString& name, const ScreenInfo& screen, bool hideCursor,
                                         bool forceSdr)
{
    return m_video && m_video->replace(oldDeviceId, newDeviceId,
                                       SourceRequest::screen(name, screen, hideCursor, forceSdr, fps()));
}

bool CGraphManager::updateWindowToGraph(const QString& oldDeviceId, const QString& newDeviceId,
                                        const QString& name, const WindowInfo& window)
{
    return m_video && m_video->replace(oldDeviceId, newDeviceId, SourceRequest::window(name, window, fps()));
}

bool CGraphManager::updateImageToGraph(const QString& oldDeviceId, const QString& newDeviceId,
                                       const QString& name, const QString& path)
{
    return updateVideoSource(oldDeviceId, newDeviceId, SourceRequest::image(name, path));
}

bool CGraphManager::addVideoSource(const QString& deviceId, const SourceRequest& request)
{
    return m_video && m_video->add(deviceId, request);
}

bool CGraphManager::updateVideoSource(const QString& oldDeviceId, const QString& newDeviceId,
                                      const SourceRequest& request)
{
    return m_video && m_video->replace(oldDeviceId, newDeviceId, request);
}

bool CGraphManager::setCursorHidden(const QString& deviceId, bool hidden)
{
    return m_video && m_video->setCursorHidden(deviceId, hidden);
}

bool CGraphManager::reloadText(const QString& deviceId)
{
    return m_video && m_video->reloadText(deviceId);
}

bool CGraphManager::removeDeviceFromGraph(const QString& deviceId, bool deleteSetting, bool notify)
{
    if (m_cameras && m_cameras->contains(deviceId)) return m_cameras->remove(deviceId, deleteSetting, notify);
    return m_video && m_video->remove(deviceId, deleteSetting, notify);
}

bool CGraphManager::restoreNextSource()
{
    const SceneSettingInfo stored = DeviceSettingController::getSceneInfo(m_profileId, m_graphId);
    if (m_cameras && m_cameras->restoreOneOf(stored.listVideoId)) return true;
    if (m_video && m_video->restoreOneOf(stored.listVideoId)) return true;
    // A twin takes its audio from its landscape scene.
    return m_audio && !GraphId::isVertical(m_graphId) && m_audio->sources.restoreOneOf(stored.listAudioId);
}

QMap<QString, GraphVideoSourceInfo> CGraphManager::videoSources() const
{
    return m_video ? m_video->records() : SourceLayout::Records();
}

QString CGraphManager::getDeviceIdBySourceId(int sourceId) const
{
    return m_video ? m_video->layout().deviceIdOf(sourceId) : QString();
}

bool CGraphManager::isVideoSourceAvailable(int sourceId) const
{
    const QString deviceId = getDeviceIdBySourceId(sourceId);
    return !deviceId.isEmpty() && !m_video->records()[deviceId].bBuildFail;
}

const Source::Controller::QvxSourceController* CGraphManager::getSourceController(int sourceId) const
{
    return m_graph ? m_graph->api().getSourceController(sourceId) : nullptr;
}

void CGraphManager::onTimerCheckSourceStatus()
{
    if (m_watchdog) m_watchdog->check();
}

// Cameras and capture cards

bool CGraphManager::addDeviceToGraph(const QString& deviceId)
{
    return m_cameras && m_cameras->add(deviceId);
}

void CGraphManager::setForceAddOneDevice(bool on)
{
    if (m_audio) m_audio->hotPlug.setIgnoreAudioInsert(on);
}

int CGraphManager::getChildType(int sourceId, const QString& deviceId) const
{
    const QString id = deviceId.isEmpty() ? getDeviceIdBySourceId(sourceId) : deviceId;
    return m_video && m_video->records().contains(id) ? m_video->records()[id].nSourceType : 0;
}

bool CGraphManager::getEptzPosition(int sourceId, int& zoom, QPointF& position) const
{
    return m_video && SourceZoom(*m_video).position(sourceId, zoom, position);
}

bool CGraphManager::updateEptzZoom(int sourceId, int zoom, const QPointF& move)
{
    return m_video && SourceZoom(*m_video).update(sourceId, zoom, move);
}

bool CGraphManager::restoreEptzPosition(int sourceId)
{
    return m_video && SourceZoom(*m_video).restore(sourceId);
}

bool CGraphManager::setDeviceCropAndFill(const QString& deviceId, int percent, QRect rect)
{
    return m_cameras && FillModes(*m_cameras).cropAndFill(deviceId, percent, rect);
}

bool CGraphManager::setDeviceBlurFill(const QString& deviceId)
{
    return m_cameras && FillModes(*m_cameras).blurFill(deviceId);
}

bool CGraphManager::setDeviceBlurMode(const QString& fillDeviceId, int percent, int level, QRect rect,
                                      bool save)
{
    return m_cameras && FillModes(*m_cameras).placeBlur(fillDeviceId, percent, level, rect, save);
}

bool CGraphManager::setDeviceBlurLevel(const QString& fillDeviceId, int level)
{
    return m_cameras && FillModes(*m_cameras).setBlurLevel(fillDeviceId, level);
}

bool CGraphManager::setDeviceCopyFill(const QString& deviceId)
{
    return m_cameras && FillModes(*m_cameras).copyFill(deviceId);
}

bool CGraphManager::leaveFillMode(const QString& deviceId)
{
    return m_cameras && FillModes(*m_cameras).leave(deviceId);
}

// Layout

void CGraphManager::getOrderedOverlayInfo(QList<OrderedSourceInfo>& list) const
{
    list = m_video ? m_video->layout().ordered() : QList<OrderedSourceInfo>();
}

bool CGraphManager::setVideoOverlayInfo(int sourceId, OverlayInfo& info, const QString& deviceId, bool save)
{
    return m_video && m_video->layout().write(sourceId, info, deviceId, save);
}

bool CGraphManager::reloadSourceOverlay(const QString& deviceId, int sourceId)
{
    return m_video && m_video->layout().reload(deviceId, sourceId);
}

bool CGraphManager::moveOverlayOrder(const QList<QPair<int, int>>& moves, bool save)
{
    return m_video && m_video->layout().reorder(moves, save);
}

bool CGraphManager::arrangeFillModeOrder(int mainSourceId, int firstCompanionId, int secondCompanionId,
                                         bool save)
{
    return m_video &&
           m_video->layout().arrangeCompanions(mainSourceId, firstCompanionId, secondCompanionId, save);
}

bool CGraphManager::setSourceHidden(const QString& deviceId, bool hidden)
{
    return m_video && m_video->layout().setHidden(deviceId, hidden);
}

// Audio sources

void CGraphManager::connectAudio()
{
    const bool isDefault = m_graphId == GraphId::DefaultAudio;
    const auto announce = [this](const GraphAudioSourceInfo& source, bool insert) {
        if (source.nSourceType == GRAPH_SOURCE_AUDIO_DEVICE)
            emit emitUpdateAudioDeviceInfo(source.strContainerId, source.strDeviceId, insert,
                                           source.bBuildFail ? -1 : source.nChannel, source.nSampleRate);
    };
    const AudioSources* const sources = &m_audio->sources;
    connect(sources, &AudioSources::opened, this, [=, this](const GraphAudioSourceInfo& source) {
        emit audioSourceAdd(source.nSourceId, isDefault, source.nSourceType);
        announce(source, true);
    });
    connect(sources, &AudioSources::removed, this, [=, this](const GraphAudioSourceInfo& source) {
        emit audioSourceRemove(source.nSourceId, isDefault);
        announce(source, false);
    });
    connect(&m_audio->noise, &NoiseWatch::mixerLatencyChanged, this, &CGraphManager::setAudioMixerLatency);
}

int CGraphManager::createDefaultMicGraph(int channels)
{
    AutoLogger trace("CGraphManager::createDefaultMicGraph");
    if (m_graph) deleteGraph();
    int result = buildGraph({.channels = isVoiceMode() ? VoiceModeChannels : channels});
    if (result == SUCCESS) result = runGraph(false);
    if (result != SUCCESS) return result;

    // A speaker comes first, since a capture card is monitored only while no speaker is captured.
    for (const QString& id : DeviceSettingController::getSceneInfo(m_profileId, m_graphId).listAudioId)
        if (settings().audio(id).getSceneChildType() == GRAPH_SOURCE_DESKTOP_AUDIO &&
            addAudioSinkDeviceToGraph(id))
            break;

    DefaultMicrophone& microphone = m_audio->defaultMicrophone.emplace(m_audio->sources, settings());
    connect(&microphone, &DefaultMicrophone::arrived, this, &CGraphManager::defaultMicNeedForceUpdate);
    const bool hasMicrophone = microphone.choose();
    // Until the devices are enumerated, an empty list does not mean that there is no microphone.
    return hasMicrophone || !DeviceManager::singleton()->isInitFinished() ? SUCCESS : DEVICE_NOT_FOUND;
}

bool CGraphManager::addAudioDeviceToGraph(const QString& deviceId)
{
    return m_audio && m_audio->sources.add(deviceId, GRAPH_SOURCE_AUDIO_DEVICE);
}

bool CGraphManager::addAudioSinkDeviceToGraph(const QString& deviceId)
{
    return m_audio && m_audio->sources.add(deviceId, GRAPH_SOURCE_DESKTOP_AUDIO);
}

bool CGraphManager::addDefaultAduioSpeakerToGraph()
{
    return addAudioSinkDeviceToGraph(DefaultSpeakerId);
}

QMap<QString, GraphAudioSourceInfo> CGraphManager::audioSources() const
{
    return m_audio ? m_audio->sources.records() : QMap<QString, GraphAudioSourceInfo>();
}

void CGraphManager::getOrderedAudioInfo(QList<OrderedSourceInfo>& list) const
{
    list = m_audio ? m_audio->sources.ordered() : QList<OrderedSourceInfo>();
    const auto isFirst = [](const auto& source) { return source.type == GRAPH_SOURCE_AUDIO_DEVICE; };
    if (m_graphId == GraphId::DefaultAudio) std::ranges::stable_partition(list, isFirst);
}

bool CGraphManager::setAudioLevel(const QString& deviceId, int percent)
{
    return m_audio && m_audio->sources.setLevel(deviceId, percent);
}

bool CGraphManager::setAudioMute(const QString& deviceId, bool mute)
{
    return m_audio && m_audio->sources.setMute(deviceId, mute);
}

bool CGraphManager::removeAudioDeviceFromGraph(const QString& deviceId, bool deleteSetting)
{
    return m_audio && m_audio->sources.remove(deviceId, deleteSetting);
}

bool CGraphManager::replaceAudioDevice(const QString& oldDeviceId, const QString& newDeviceId,
                                       std::function<void(bool)> done)
{
    return m_audio && m_audio->replacement.start(oldDeviceId, newDeviceId, std::move(done));
}

bool CGraphManager::rebuildAudioDevice(const QString& deviceId)
{
    return m_audio && m_audio->sources.reopen(deviceId);
}

void CGraphManager::onNeedUpdateAudioSpeaker(const QString& deviceId)
{
    if (m_audio) m_audio->hotPlug.onNeedUpdateAudioSpeaker(deviceId);
}

void CGraphManager::getAlreadyAddedAudioDeviceList(QList<QString>& list) const
{
    list += audioSources().keys();
}

bool CGraphManager::getAudioDeviceSourceId(const QString& deviceId, int& sourceId) const
{
    if (!audioSources().contains(deviceId)) return false;
    sourceId = audioSources().value(deviceId).nSourceId;
    return true;
}

int CGraphManager::getFirstAudioDeviceSourceId() const
{
    for (const GraphAudioSourceInfo& source : audioSources())
        if (source.nSourceType == GRAPH_SOURCE_AUDIO_DEVICE && source.strMainDeviceId.isEmpty())
            return source.nSourceId;
    return -1;
}

bool CGraphManager::setAudioDeviceOrder(const QString& deviceId, int order)
{
    return m_audio && m_audio->sources.setOrder(deviceId, order);
}

bool CGraphManager::setMonitorAudioDevice(const QString& deviceId, bool monitor)
{
    return m_audio && m_audio->sources.setMonitor(deviceId, monitor);
}

bool CGraphManager::forceMonitorAudioDevice(const QString& deviceId)
{
    return !AudioSources::monitoringEchoes(m_graphId) && setMonitorAudioDevice(deviceId, true);
}

bool CGraphManager::monitorAllAudioSourceWhenChangeGraph(bool monitor)
{
    if (m_audio) m_audio->sources.setMonitoringAllowed(monitor);
    return m_audio != nullptr;
}

void CGraphManager::rebuildAudioDeviceForNoiseNotify()
{
    if (m_audio) m_audio->noise.updateDetectors();
}

void CGraphManager::setAudioDeviceNoiseRemoval(const QString& deviceId, bool enable)
{
    if (m_audio) m_audio->noise.setNoiseRemoval(deviceId, enable);
}
