#include "Doldraven/Manager/Audio/AudioSources.h"
#include "Doldraven/Manager/Graph/SdkGraph.h"
#include "Doldraven/Manager/Graph/SourceCallbacks.h"
#include "Doldraven/Util/Settings/Constants.h"
#include "ui/AutoLogger.h"

using namespace QVXSDK;

namespace {

constexpr int CompanionLevelLifeMs = 300;

// The audio sources of all graphs, oldest first.
QList<AudioSources*>& allGraphs()
{
    static QList<AudioSources*> graphs;
    return graphs;
}

bool isCompanion(const GraphAudioSourceInfo& record)
{
    return !record.strMainDeviceId.isEmpty();
}

double loudest(const QList<double>& levels)
{
    return levels.isEmpty() ? AudioRules::SilenceDb : std::ranges::max(levels);
}

} // namespace

AudioSources::AudioSources(std::shared_ptr<SdkGraph> graph, GraphSettings settings)
    : m_graph(std::move(graph)), m_settings(std::move(settings))
{
    allGraphs().append(this);
    connect(&m_graph->callbacks(), &SourceCallbacks::levelsMeasured, this, &AudioSources::onLevels,
            Qt::QueuedConnection);
}

AudioSources::~AudioSources()
{
    setMonitoringAllowed(false);
    for (const QString& deviceId : m_records.keys()) {
        handOver(deviceId);
        if (m_records[deviceId].bIsCopySource) close(deviceId);
    }
    allGraphs().removeOne(this);
}

QList<OrderedSourceInfo> AudioSources::ordered() const
{
    QList<OrderedSourceInfo> sources;
    for (const GraphAudioSourceInfo& record : m_records)
        if (!isCompanion(record))
            sources.append({{.mZOrder = record.nOrder},
                            record.strDeviceName,
                            record.nSourceId,
                            record.strDeviceId,
                            record.nSourceType});
    std::ranges::stable_sort(sources, {}, [](const auto& source) { return source.overlayInfo.mZOrder; });
    return sources;
}

DeviceSettingController& AudioSources::settings(const QString& deviceId) const
{
    const QString mainId = m_records.value(deviceId).strMainDeviceId;
    return m_settings.audio(mainId.isEmpty() ? deviceId : mainId);
}

QString AudioSources::attachedIdOf(const QString& deviceId)
{
    if (deviceId != DefaultSpeakerId) return deviceId;
    for (const AudioDeviceInfo& speaker : DeviceManager::singleton()->getAudioSinkDeviceList())
        if (speaker.bIsDefault) return speaker.strId;
    return {};
}

// Adding and removing

bool AudioSources::add(const QString& deviceId, GRAPH_SOURCE_TYPE type, int order)
{
    if (m_records.contains(deviceId)) return m_records[deviceId].bBuildFail && reopen(deviceId);
    if (deviceId.isEmpty()) return false;
    DeviceSettingController& stored = m_settings.audio(deviceId);
    const auto device = DeviceManager::singleton()->findAudioDevice(deviceId);
    // A player wants to hear the game, but not at the price of an echo in the recording.
    if (stored.getOrder() < 0 && device && type == GRAPH_SOURCE_AUDIO_DEVICE)
        stored.setAudioMonitor(AudioRules::isCaptureCard(*device) && !monitoringEchoes());

    GraphAudioSourceInfo record;
    record.strDeviceId = deviceId;
    record.nSourceType = type;
    record.bIsAutoSpeaker = deviceId == DefaultSpeakerId;
    record.strDeviceName = record.bIsAutoSpeaker ? DEFAULT_AUDIO_OUTPUT_NAME : stored.getDeviceName();
    record.strDevicePath = stored.getDevicePath();
    record.strContainerId = stored.getAudioContainerId();
    record.nOrder = order >= 0 ? order : stored.getOrder();
    if (record.nOrder < 0) record.nOrder = m_records.isEmpty() ? 1 : ordered().last().overlayInfo.mZOrder + 1;
    m_records.insert(deviceId, record);
    return reopen(deviceId);
}

bool AudioSources::remove(const QString& deviceId, bool deleteSetting)
{
    const GraphAudioSourceInfo record = m_records.value(deviceId);
    if (record.strDeviceId.isEmpty() || isCompanion(record)) return false;
    erase(companionOf(record.strDeviceId));
    erase(record.strDeviceId);
    if (deleteSetting) {
        m_settings.audio(record.strDeviceId).removeSetting();
        int order = 0;
        for (const OrderedSourceInfo& source : ordered()) setOrder(source.strDeviceId, ++order);
    }
    emit removed(record);
    return true;
}

void AudioSources::erase(const QString& deviceId)
{
    if (!m_records.contains(deviceId)) return;
    AudioSources* const original = m_records[deviceId].bIsCopySource ? originalOf(deviceId) : nullptr;
    handOver(deviceId);
    close(deviceId);
    m_records.remove(deviceId);
    if (original) original->applyMonitor(deviceId);
}

bool AudioSources::restoreOneOf(const QStringList& storedIds)
{
    for (const QString& deviceId : storedIds) {
        const int type = m_settings.audio(deviceId).getSceneChildType();
        const bool isAudio = type == GRAPH_SOURCE_AUDIO_DEVICE || type == GRAPH_SOURCE_DESKTOP_AUDIO;
        if (isAudio && !m_records.contains(deviceId) && add(deviceId, GRAPH_SOURCE_TYPE(type))) return true;
    }
    return false;
}

// Opening and closing

bool AudioSources::reopen(const QString& deviceId)
{
    if (!m_records.contains(deviceId)) return false;
    open(deviceId);
    if (const QString companion = companionOf(deviceId); !companion.isEmpty()) open(companion);
    updateCompanion(deviceId);
    return true;
}

void AudioSources::markFailed(const QString& deviceId)
{
    if (!m_records.contains(deviceId) || m_records[deviceId].bBuildFail) return;
    close(deviceId);
    finishOpening(deviceId, {});
}

void AudioSources::updateCompanion(const QString& deviceId)
{
    const DeviceManager* const devices = DeviceManager::singleton();
    const auto device = devices->findAudioDevice(deviceId);
    const GraphAudioSourceInfo main = m_records.value(deviceId);
    if (!device || main.strDeviceId.isEmpty() || main.nSourceType != GRAPH_SOURCE_AUDIO_DEVICE ||
        AudioRules::isBitstreamEndpoint(device->strName))
        return;
    const auto bitstream = AudioRules::siblingOf(devices->getAudioDeviceList(), *device);
    m_records[deviceId].bDolbyActive = bitstream.has_value();
    if (!bitstream) return erase(companionOf(deviceId));
    if (m_records.contains(bitstream->strId)) return;

    GraphAudioSourceInfo companion;
    companion.strDeviceId = bitstream->strId;
    companion.strMainDeviceId = main.strDeviceId;
    companion.nOrder = main.nOrder;
    m_records.insert(companion.strDeviceId, companion);
    open(companion.strDeviceId);
}

QString AudioSources::companionOf(const QString& deviceId) const
{
    const auto found = std::ranges::find(m_records, deviceId, &GraphAudioSourceInfo::strMainDeviceId);
    return found == m_records.cend() ? QString() : found->strDeviceId;
}

void AudioSources::open(const QString& deviceId)
{
    close(deviceId);
    const DeviceManager* const devices = DeviceManager::singleton();
    const QString attachedId = attachedIdOf(deviceId);
    GraphAudioSourceInfo& record = m_records[deviceId];
    if (const auto device = devices->findAudioDevice(attachedId)) describe(record, *device);
    const AudioSources* const original =
        settings(deviceId).getSupportDolby() ? originalOf(deviceId) : nullptr;
    record.bIsCopySource = original != nullptr;
    record.bBuildFail = false;

    // The queue keeps the graph alive while the job runs.
    SdkGraph* const graph = m_graph.get();
    std::function<AudioSdk::Opened()> job = [] { return AudioSdk::Opened(); };
    if (original) {
        const DeviceSettingController& shared = original->settings(deviceId);
        settings(deviceId).setAudioLevel(shared.getAudioLevel());
        settings(deviceId).setAudioMute(shared.getAudioMute());
        settings(deviceId).setAudioMonitor(shared.getAudioMonitor());
        const GraphAudioSourceInfo source = original->m_records[deviceId];
        if (source.nSourceId < 0 && !source.bBuildFail) return; // reopenCopies() follows
        m_links[deviceId].original = original->m_graph;
        if (!source.bBuildFail)
            job = [graph, other = original->m_graph, source] {
                return AudioSdk::openCopy(
                    *graph, *other,
                    {source.nSourceId, {.sampleRate = source.nSampleRate, .channels = source.nChannel}});
            };
    } else if (!devices->isWaitingForRelink(record.strContainerId)) {
        const auto opener = record.nSourceType == GRAPH_SOURCE_DESKTOP_AUDIO ? AudioSdk::openSpeaker
                                                                             : AudioSdk::openMicrophone;
        // It stays muted until finishOpening().
        job = [=] { return opener(*graph, attachedId, {.mute = true}); };
    }

    const int attempt = m_links[deviceId].attempt = ++m_lastAttempt;
    m_graph->post([job](SdkGraph::QvxGraph&) { return job(); }, this,
                  [this, deviceId, attempt, other = m_links[deviceId].original](const auto& result) {
                      if (m_links.value(deviceId).attempt == attempt)
                          finishOpening(deviceId, result);
                      else
                          removeFromSdk(result.sourceId, other);
                  });
}

void AudioSources::describe(GraphAudioSourceInfo& record, const AudioDeviceInfo& device) const
{
    record.strDevicePath = device.strPath;
    if (!record.bIsAutoSpeaker) record.strDeviceName = AudioRules::displayName(device.strName);
    if (record.nSourceType == GRAPH_SOURCE_DESKTOP_AUDIO) return;
    record.strContainerId = device.strContainerId;
    if (isCompanion(record)) return;

    DeviceSettingController& stored = settings(record.strDeviceId);
    const auto bitstream = AudioRules::siblingOf(DeviceManager::singleton()->getAudioDeviceList(), device);
    stored.setSupportDolby(device.bSupportDolby || bitstream);
    stored.setSupportPcmMulti(device.bSupportPcmMulti);
    stored.setIsCaptureCard(AudioRules::isCaptureCard(device));
    stored.setAudioContainerId(device.strContainerId);
    if (device.pInfo && !device.pInfo->strProductName.contains("Unknown", Qt::CaseInsensitive))
        stored.setProductName(device.pInfo->strProductName);
}

void AudioSources::finishOpening(const QString& deviceId, const AudioSdk::Opened& result)
{
    GraphAudioSourceInfo& record = m_records[deviceId];
    record.nSourceId = result.sourceId;
    record.bBuildFail = result.sourceId < 0;
    record.nChannel = result.format.channels;
    record.nSampleRate = result.format.sampleRate;
    const GraphAudioSourceInfo snapshot = record;

    if (!snapshot.bIsCopySource) reopenCopies(deviceId);
    if (!isCompanion(snapshot)) {
        if (deviceId != NoDefaultMicId) store(snapshot);
        emit opened(snapshot);
    }
    // The receivers of opened() have queued the effects by now, so the source is never heard without them.
    for (AudioSources* const sharer : sharersOf(snapshot.strDeviceId)) {
        sharer->applyVolume(snapshot.strDeviceId);
        sharer->applyMonitor(snapshot.strDeviceId);
    }
}

void AudioSources::close(const QString& deviceId)
{
    removeFromSdk(std::exchange(m_records[deviceId].nSourceId, -1), m_links.take(deviceId).original);
}

void AudioSources::removeFromSdk(int sourceId, std::shared_ptr<SdkGraph> original)
{
    if (sourceId < 0) return;
    m_graph->post([sourceId, original = std::move(original)](SdkGraph::QvxGraph& api) {
        if (const QvxResult result = api.removeSource(sourceId); result != SUCCESS)
            UI_LOG(Error) << "removeSource fail, result =" << result;
    });
}

void AudioSources::store(const GraphAudioSourceInfo& record) const
{
    DeviceSettingController& stored = settings(record.strDeviceId);
    stored.setSceneChildType(record.nSourceType);
    stored.setAudioDeviceId(record.strDeviceId);
    stored.setDeviceName(record.strDeviceName);
    stored.setDevicePath(record.strDevicePath);
    stored.setOrder(record.nOrder);
    if (record.nSourceType == GRAPH_SOURCE_DESKTOP_AUDIO)
        stored.setIsAutoSpeaker(record.bIsAutoSpeaker);
    else
        stored.setIsCopySource(record.bIsCopySource);
}

// Copies

// The other graph that holds this device as something else than a copy.
AudioSources* AudioSources::originalOf(const QString& deviceId) const
{
    for (AudioSources* const other : allGraphs())
        if (other != this && other->m_records.contains(deviceId) && !other->m_records[deviceId].bIsCopySource)
            return other;
    return nullptr;
}

// This graph and the others that hold the same source, as its original or as a copy.
QList<AudioSources*> AudioSources::sharersOf(const QString& deviceId)
{
    QList<AudioSources*> sharers;
    for (AudioSources* const graph : allGraphs())
        if (graph->m_records.contains(deviceId)) sharers.append(graph);
    const auto holdsCopy = [&](const AudioSources* graph) {
        return graph->m_records[deviceId].bIsCopySource;
    };
    return std::ranges::any_of(sharers, holdsCopy) ? sharers : QList{this};
}

// Queued, so that graphs that are deleted together do not pass the device on to each other.
void AudioSources::reopenCopies(const QString& deviceId)
{
    for (AudioSources* const sharer : sharersOf(deviceId))
        if (sharer != this)
            QMetaObject::invokeMethod(
                sharer,
                [sharer, deviceId] {
                    if (sharer->m_records.value(deviceId).bIsCopySource) sharer->open(deviceId);
                },
                Qt::QueuedConnection);
}

// The original is about to go. Its copies inherit its effects, and the first of them opens the device.
void AudioSources::handOver(const QString& deviceId)
{
    if (m_records[deviceId].bIsCopySource) return;
    reopenCopies(deviceId);
    if (isCompanion(m_records[deviceId])) return;
    for (AudioSources* const copy : sharersOf(deviceId)) {
        if (copy == this) continue;
        DeviceSettingController& inherited = copy->settings(deviceId);
        const QString name = inherited.getCustomName();
        DeviceSettingController::copySettings(settings(deviceId).getSetting(), inherited.getSetting());
        inherited.setCustomName(name);
        copy->store(copy->m_records[deviceId]);
    }
}

// Settings

bool AudioSources::setOrder(const QString& deviceId, int order)
{
    if (!m_records.contains(deviceId)) return false;
    m_records[deviceId].nOrder = order;
    if (deviceId != NoDefaultMicId) settings(deviceId).setOrder(order);
    return true;
}

bool AudioSources::setLevel(const QString& deviceId, int percent)
{
    return change(deviceId, [=](auto& stored) { stored.setAudioLevel(std::clamp(percent, 0, 100)); });
}

bool AudioSources::setMute(const QString& deviceId, bool mute)
{
    return change(deviceId, [=](auto& stored) { stored.setAudioMute(mute); });
}

bool AudioSources::setMonitor(const QString& deviceId, bool monitor)
{
    if (!change(deviceId, [=](auto& stored) { stored.setAudioMonitor(monitor); })) return false;
    for (AudioSources* const sharer : sharersOf(deviceId)) {
        sharer->applyMonitor(deviceId);
        sharer->applyMonitor(sharer->companionOf(deviceId));
    }
    return true;
}

void AudioSources::setMonitoringAllowed(bool allowed)
{
    if (std::exchange(m_monitoringAllowed, allowed) == allowed) return;
    for (const QString& deviceId : m_records.keys())
        for (AudioSources* const sharer : sharersOf(deviceId)) sharer->applyMonitor(deviceId);
}

bool AudioSources::monitoringEchoes()
{
    const QString output = attachedIdOf(DefaultSpeakerId);
    for (const AudioSources* const graph : allGraphs())
        for (const QString& deviceId : {DefaultSpeakerId, output})
            if (graph->m_records.contains(deviceId) && !graph->settings(deviceId).getAudioMute()) return true;
    return false;
}

bool AudioSources::change(const QString& deviceId, const std::function<void(DeviceSettingController&)>& write)
{
    if (!m_records.contains(deviceId)) return false;
    const QList<AudioSources*> sharers = sharersOf(deviceId);
    for (AudioSources* const sharer : sharers) {
        write(sharer->settings(deviceId));
        sharer->applyVolume(deviceId);
        sharer->applyVolume(sharer->companionOf(deviceId));
    }
    for (AudioSources* const sharer : sharers) emit sharer->settingsChanged(deviceId);
    return true;
}

AudioSdk::Volume AudioSources::volumeOf(const QString& deviceId) const
{
    return {settings(deviceId).getAudioLevel(), settings(deviceId).getAudioMute()};
}

// On the worker, where effects change the same set of processors.
void AudioSources::applyVolume(const QString& deviceId)
{
    const int sourceId = m_records.value(deviceId).nSourceId;
    if (sourceId < 0) return;
    m_graph->post([graph = m_graph.get(), sourceId, volume = volumeOf(deviceId)](SdkGraph::QvxGraph&) {
        AudioSdk::setVolume(*graph, sourceId, volume);
    });
}

void AudioSources::retryMonitors()
{
    for (const QString& deviceId : m_records.keys()) applyMonitor(deviceId);
}

// The original plays for its copies too.
void AudioSources::applyMonitor(const QString& deviceId)
{
    const GraphAudioSourceInfo record = m_records.value(deviceId);
    if (record.nSourceId < 0 || record.bIsCopySource) return;
    const bool on = settings(deviceId).getAudioMonitor() &&
                    std::ranges::any_of(sharersOf(deviceId), &AudioSources::m_monitoringAllowed);
    if (std::exchange(m_links[deviceId].monitored, on) == on) return;
    m_graph->post([graph = m_graph.get(), sourceId = record.nSourceId,
                   on](SdkGraph::QvxGraph&) { return AudioSdk::setMonitor(*graph, sourceId, on); },
                  this,
                  [this, deviceId, sourceId = record.nSourceId](bool done) {
                      if (!done && m_records.value(deviceId).nSourceId == sourceId)
                          m_links[deviceId].monitored = false;
                  });
}

// A card sends on one of its two endpoints at a time, so the louder one stands for both.
void AudioSources::onLevels(int sourceId, QList<double> levels)
{
    const auto found =
        std::ranges::find(std::as_const(m_records), sourceId, &GraphAudioSourceInfo::nSourceId);
    if (found == m_records.cend()) return;
    const QString deviceId = found->strDeviceId;
    if (isCompanion(*found)) {
        m_links[deviceId].levels = levels;
        m_links[deviceId].levelsExpire.setRemainingTime(CompanionLevelLifeMs);
        return;
    }
    if (const Link companion = m_links.value(companionOf(deviceId)); !companion.levelsExpire.hasExpired())
        if (loudest(companion.levels) > loudest(levels)) levels = companion.levels;
    for (AudioSources* const sharer : sharersOf(deviceId)) emit sharer->levelsMeasured(deviceId, levels);
}
