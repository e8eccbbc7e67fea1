#include "Doldraven/Manager/Audio/AudioSource.h"
#include "Doldraven/Manager/Audio/AudioEndpoint.h"
#include "Doldraven/Manager/Graph/SdkGraph.h"
#include "Doldraven/Manager/Graph/SourceCallbacks.h"
#include "Doldraven/Manager/Graph/SourceEvents.h"
#include "Doldraven/Util/Settings/Constants.h"
#include "ui/AutoLogger.h"

using namespace QVXSDK;

namespace {

constexpr int CompanionLevelLifeMs = 300;

double loudest(const QList<double>& levels)
{
    return levels.isEmpty() ? AudioRules::SilenceDb : std::ranges::max(levels);
}

// `original` is the graph that a copy reads from; it must outlive the copy.
void removeFromSdk(SdkGraph& graph, int sourceId, std::shared_ptr<SdkGraph> original)
{
    if (sourceId < 0) return;
    graph.post([sourceId, original = std::move(original)](SdkGraph::QvxGraph& api) {
        if (const QvxResult result = api.removeSource(sourceId); result != SUCCESS)
            UI_LOG(Error) << "removeSource fail, result =" << result;
    });
}

} // namespace

AudioSource::AudioSource(std::shared_ptr<SdkGraph> graph, GraphSettings settings,
                         const GraphAudioSourceInfo& record, bool monitoringAllowed)
    : m_graph(std::move(graph)), m_settings(std::move(settings)),
      m_endpoint(AudioEndpoint::of(record.strDeviceId)), m_record(record),
      m_monitoringAllowed(monitoringAllowed)
{
    m_endpoint.join(*this);
}

AudioSource::~AudioSource()
{
    m_endpoint.leave(*this);
    m_endpoint.applyVolumes();
}

DeviceSettingController& AudioSource::settings() const
{
    return m_settings.audio(isCompanion() ? m_record.strMainDeviceId : m_record.strDeviceId);
}

QString AudioSource::attachedIdOf(const QString& deviceId)
{
    if (deviceId != DefaultSpeakerId) return deviceId;
    for (const AudioDeviceInfo& speaker : DeviceManager::singleton()->getAudioSinkDeviceList())
        if (speaker.bIsDefault) return speaker.strId;
    return {};
}

// Opening and closing

void AudioSource::open()
{
    close();
    if (const auto device = DeviceManager::singleton()->findAudioDevice(attachedIdOf(m_record.strDeviceId)))
        describe(*device);
    const AudioSource* const original =
        settings().getSupportDolby() ? m_endpoint.originalFor(*this) : nullptr;
    m_record.bIsCopySource = original != nullptr;
    m_record.bBuildFail = false;
    if (original) {
        const DeviceSettingController& shared = original->settings();
        settings().setAudioLevel(shared.getAudioLevel());
        settings().setAudioMute(shared.getAudioMute());
        settings().setAudioMonitor(shared.getAudioMonitor());
        if (original->m_record.nSourceId < 0 && !original->m_record.bBuildFail)
            return; // the original reopens its copies when it is open
        m_original = original->m_graph;
    }
    const int attempt = m_attempt = ++m_lastAttempt;
    m_graph->post([job = opener(original)](SdkGraph::QvxGraph&) { return job(); }, &m_graph->callbacks(),
                  [self = QPointer(this), attempt, graph = std::weak_ptr(m_graph),
                   original = m_original](const AudioSdk::Opened& result) {
                      if (self && self->m_attempt == attempt)
                          self->finishOpening(result);
                      else if (const auto stale = graph.lock())
                          removeFromSdk(*stale, result.sourceId, original);
                  });
}

// The job that opens the device, for the graph's worker. Its queue keeps the graph alive while it runs.
std::function<AudioSdk::Opened()> AudioSource::opener(const AudioSource* original) const
{
    SdkGraph* const graph = m_graph.get();
    if (original) {
        const GraphAudioSourceInfo source = original->m_record;
        if (source.bBuildFail) return [] { return AudioSdk::Opened(); };
        return [graph, other = m_original, source] {
            return AudioSdk::openCopy(
                *graph, *other,
                {source.nSourceId, {.sampleRate = source.nSampleRate, .channels = source.nChannel}});
        };
    }
    if (DeviceManager::singleton()->isWaitingForRelink(m_record.strContainerId))
        return [] { return AudioSdk::Opened(); };
    const auto open =
        m_record.nSourceType == GRAPH_SOURCE_DESKTOP_AUDIO ? AudioSdk::openSpeaker : AudioSdk::openMicrophone;
    // It stays muted until finishOpening().
    return [=, id = attachedIdOf(m_record.strDeviceId)] { return open(*graph, id, {.mute = true}); };
}

void AudioSource::finishOpening(const AudioSdk::Opened& result)
{
    m_record.nSourceId = result.sourceId;
    m_record.bBuildFail = result.sourceId < 0;
    m_record.nChannel = result.format.channels;
    m_record.nSampleRate = result.format.sampleRate;
    if (!m_record.bIsCopySource) m_endpoint.reopenCopies(*this);
    if (!isCompanion()) {
        if (m_record.strDeviceId != NoDefaultMicId) store();
        const QPointer<AudioSource> self(this);
        emit opened(GraphAudioSourceInfo(m_record));
        if (!self) return;
    } else if (m_record.bBuildFail) {
        emit SourceEvents::singleton()->bitstreamFailed(m_record.strDeviceId);
    }
    // The receivers of opened() have queued the effects by now, so the source is never heard without them.
    m_endpoint.applyVolumes();
    for (AudioSource* const sharer : m_endpoint.sharersOf(*this)) sharer->applyMonitor();
}

void AudioSource::markFailed()
{
    if (m_record.bBuildFail) return;
    close();
    finishOpening({});
}

void AudioSource::close()
{
    m_attempt = 0;
    m_monitored = false;
    const int sourceId = std::exchange(m_record.nSourceId, -1);
    removeFromSdk(*m_graph, sourceId, std::exchange(m_original, nullptr));
    if (sourceId >= 0) m_endpoint.applyVolumes();
}

void AudioSource::remove()
{
    if (m_companion) m_companion->remove();
    AudioSource* const original = m_record.bIsCopySource ? m_endpoint.originalFor(*this) : nullptr;
    m_endpoint.bequeath(*this);
    if (settings().getAudioMute()) m_endpoint.muteCovered(*this);
    close();
    m_endpoint.leave(*this);
    if (original) original->applyMonitor();
}

void AudioSource::abandon()
{
    if (m_companion) m_companion->abandon();
    m_endpoint.bequeath(*this);
    if (m_record.bIsCopySource) close();
}

void AudioSource::setCompanion(const QString& deviceId)
{
    m_record.bDolbyActive = !deviceId.isEmpty();
    if (m_companion && m_companion->m_record.strDeviceId == deviceId) return;
    if (m_companion) m_companion->remove();
    m_companion.reset();
    if (deviceId.isEmpty()) return;
    GraphAudioSourceInfo record;
    record.strDeviceId = deviceId;
    record.strMainDeviceId = m_record.strDeviceId;
    record.nOrder = m_record.nOrder;
    m_companion = std::make_unique<AudioSource>(m_graph, m_settings, record, m_monitoringAllowed);
    m_companion->open();
}

void AudioSource::describe(const AudioDeviceInfo& device)
{
    m_record.strDevicePath = device.strPath;
    if (!m_record.bIsAutoSpeaker) m_record.strDeviceName = AudioRules::displayName(device.strName);
    if (m_record.nSourceType == GRAPH_SOURCE_DESKTOP_AUDIO) return;
    m_record.strContainerId = device.strContainerId;
    if (isCompanion()) return;

    DeviceSettingController& stored = settings();
    const auto bitstream = AudioRules::siblingOf(DeviceManager::singleton()->getAudioDeviceList(), device);
    stored.setSupportDolby(device.bSupportDolby || bitstream);
    stored.setSupportPcmMulti(device.bSupportPcmMulti);
    stored.setIsCaptureCard(device.bIsCaptureCard);
    stored.setAudioContainerId(device.strContainerId);
    if (device.pInfo && !device.pInfo->strProductName.contains("Unknown", Qt::CaseInsensitive))
        stored.setProductName(device.pInfo->strProductName);
}

// Settings

void AudioSource::store() const
{
    DeviceSettingController& stored = settings();
    stored.setSceneChildType(m_record.nSourceType);
    stored.setAudioDeviceId(m_record.strDeviceId);
    stored.setDeviceName(m_record.strDeviceName);
    stored.setDevicePath(m_record.strDevicePath);
    stored.setOrder(m_record.nOrder);
    if (m_record.nSourceType == GRAPH_SOURCE_DESKTOP_AUDIO)
        stored.setIsAutoSpeaker(m_record.bIsAutoSpeaker);
    else
        stored.setIsCopySource(m_record.bIsCopySource);
}

void AudioSource::inheritSettings(const AudioSource& original)
{
    DeviceSettingController& inherited = settings();
    const QString name = inherited.getCustomName();
    DeviceSettingController::copySettings(original.settings().getSetting(), inherited.getSetting());
    inherited.setCustomName(name);
    store();
}

void AudioSource::setOrder(int order)
{
    m_record.nOrder = order;
    if (m_record.strDeviceId != NoDefaultMicId) settings().setOrder(order);
}

void AudioSource::changeVolume(const std::function<void(DeviceSettingController&)>& write)
{
    const QList<AudioSource*> sharers = m_endpoint.sharersOf(*this);
    for (AudioSource* const sharer : sharers) write(sharer->settings());
    m_endpoint.applyVolumes();
    for (const AudioSource* const sharer : sharers)
        emit SourceEvents::singleton()->audioSettingsChanged(sharer->graphId(), m_record.strDeviceId);
}

void AudioSource::setMonitor(bool monitor)
{
    changeVolume([=](auto& stored) { stored.setAudioMonitor(monitor); });
    for (AudioSource* const sharer : m_endpoint.sharersOf(*this)) sharer->applyMonitor();
}

void AudioSource::setMonitoringAllowed(bool allowed)
{
    m_monitoringAllowed = allowed;
    if (m_companion) m_companion->setMonitoringAllowed(allowed);
    for (AudioSource* const sharer : m_endpoint.sharersOf(*this)) sharer->applyMonitor();
}

// On the worker, where effects change the same set of processors.
void AudioSource::applyVolume()
{
    if (m_companion) m_companion->applyVolume();
    if (m_record.nSourceId < 0) return;
    const bool isDouble = m_endpoint.isDoubleIn(graphId());
    if (std::exchange(m_isDouble, isDouble) != isDouble)
        QMetaObject::invokeMethod(
            this,
            [this] { emit SourceEvents::singleton()->audioSettingsChanged(graphId(), m_record.strDeviceId); },
            Qt::QueuedConnection);
    const AudioSdk::Volume volume{settings().getAudioLevel(), isDouble || m_endpoint.isMuted(*this)};
    m_graph->post([graph = m_graph.get(), sourceId = m_record.nSourceId, volume](SdkGraph::QvxGraph&) {
        AudioSdk::setVolume(*graph, sourceId, volume);
    });
}

// The original plays for its copies too.
void AudioSource::applyMonitor()
{
    if (m_companion) m_companion->applyMonitor();
    if (m_record.nSourceId < 0 || m_record.bIsCopySource) return;
    const bool on = settings().getAudioMonitor() &&
                    std::ranges::any_of(m_endpoint.sharersOf(*this), &AudioSource::m_monitoringAllowed);
    if (std::exchange(m_monitored, on) == on) return;
    m_graph->post([graph = m_graph.get(), sourceId = m_record.nSourceId,
                   on](SdkGraph::QvxGraph&) { return AudioSdk::setMonitor(*graph, sourceId, on); },
                  this,
                  [this, sourceId = m_record.nSourceId](bool done) {
                      if (!done && m_record.nSourceId == sourceId) m_monitored = false;
                  });
}

// The louder endpoint of a Dolby card stands for both.
bool AudioSource::takeLevels(int sourceId, QList<double> levels)
{
    if (m_companion && m_companion->m_record.nSourceId == sourceId) {
        m_companionLevels = levels;
        m_companionLevelsExpire.setRemainingTime(CompanionLevelLifeMs);
        return true;
    }
    if (m_record.nSourceId != sourceId) return false;
    if (!m_companionLevelsExpire.hasExpired() && loudest(m_companionLevels) > loudest(levels))
        levels = m_companionLevels;
    for (const AudioSource* const sharer : m_endpoint.sharersOf(*this))
        emit SourceEvents::singleton()->audioLevels(sharer->graphId(), m_record.strDeviceId, levels);
    return true;
}
