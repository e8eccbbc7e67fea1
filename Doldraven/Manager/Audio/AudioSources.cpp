#include "Doldraven/Manager/Audio/AudioSources.h"
#include "Doldraven/Manager/Audio/AudioEndpoint.h"
#include "Doldraven/Manager/Graph/SdkGraph.h"
#include "Doldraven/Manager/Graph/SourceCallbacks.h"
#include "Doldraven/Util/Settings/Constants.h"

AudioSources::AudioSources(std::shared_ptr<SdkGraph> graph, GraphSettings settings)
    : m_graph(std::move(graph)), m_settings(std::move(settings))
{
    connect(&m_graph->callbacks(), &SourceCallbacks::levelsMeasured, this, &AudioSources::onLevels,
            Qt::QueuedConnection);
}

AudioSources::~AudioSources()
{
    setMonitoringAllowed(false);
    for (const auto& [id, source] : m_sources) source->abandon();
}

AudioSource* AudioSources::find(const QString& deviceId) const
{
    for (const auto& [id, source] : m_sources) {
        if (id == deviceId) return source.get();
        AudioSource* const companion = source->companion();
        if (companion && companion->record().strDeviceId == deviceId) return companion;
    }
    return nullptr;
}

QMap<QString, GraphAudioSourceInfo> AudioSources::records() const
{
    QMap<QString, GraphAudioSourceInfo> records;
    for (const auto& [id, source] : m_sources)
        for (const AudioSource* const one : {source.get(), source->companion()})
            if (one) records.insert(one->record().strDeviceId, one->record());
    return records;
}

QList<OrderedSourceInfo> AudioSources::ordered() const
{
    QList<OrderedSourceInfo> sources;
    for (const auto& [id, source] : m_sources) {
        const GraphAudioSourceInfo& record = source->record();
        sources.append(
            {{.mZOrder = record.nOrder}, record.strDeviceName, record.nSourceId, id, record.nSourceType});
    }
    std::ranges::stable_sort(sources, {}, [](const auto& source) { return source.overlayInfo.mZOrder; });
    return sources;
}

DeviceSettingController& AudioSources::settings(const QString& deviceId) const
{
    const AudioSource* const source = find(deviceId);
    return source ? source->settings() : m_settings.audio(deviceId);
}

// Adding and removing

bool AudioSources::add(const QString& deviceId, GRAPH_SOURCE_TYPE type, int order)
{
    if (const AudioSource* const source = find(deviceId))
        return source->record().bBuildFail && reopen(deviceId);
    if (deviceId.isEmpty()) return false;
    DeviceSettingController& stored = m_settings.audio(deviceId);
    const auto device = DeviceManager::singleton()->findAudioDevice(deviceId);
    // A player wants to hear the game, but not at the price of an echo in the recording.
    if (stored.getOrder() < 0 && device && type == GRAPH_SOURCE_AUDIO_DEVICE)
        stored.setAudioMonitor(device->bIsCaptureCard && !monitoringEchoes(m_settings.graphId));

    GraphAudioSourceInfo record;
    record.strDeviceId = deviceId;
    record.nSourceType = type;
    record.bIsAutoSpeaker = deviceId == DefaultSpeakerId;
    record.strDeviceName = record.bIsAutoSpeaker ? DEFAULT_AUDIO_OUTPUT_NAME : stored.getDeviceName();
    record.strDevicePath = stored.getDevicePath();
    record.strContainerId = stored.getAudioContainerId();
    record.nOrder = order >= 0 ? order : stored.getOrder();
    if (record.nOrder < 0) record.nOrder = m_sources.empty() ? 1 : ordered().last().overlayInfo.mZOrder + 1;

    auto source = std::make_unique<AudioSource>(m_graph, m_settings, record, m_monitoringAllowed);
    connect(source.get(), &AudioSource::opened, this, &AudioSources::opened);
    m_sources.emplace(deviceId, std::move(source));
    return reopen(deviceId);
}

bool AudioSources::remove(const QString& deviceId, bool deleteSetting)
{
    const auto source = m_sources.extract(deviceId);
    if (!source) return false;
    source.mapped()->remove();
    if (deleteSetting) {
        m_settings.audio(deviceId).removeSetting();
        int order = 0;
        for (const OrderedSourceInfo& later : ordered()) setOrder(later.strDeviceId, ++order);
    }
    emit removed(source.mapped()->record());
    return true;
}

bool AudioSources::restoreOneOf(const QStringList& storedIds)
{
    for (const QString& deviceId : storedIds) {
        const int type = m_settings.audio(deviceId).getSceneChildType();
        const bool isAudio = type == GRAPH_SOURCE_AUDIO_DEVICE || type == GRAPH_SOURCE_DESKTOP_AUDIO;
        if (isAudio && !find(deviceId) && add(deviceId, GRAPH_SOURCE_TYPE(type))) return true;
    }
    return false;
}

bool AudioSources::reopen(const QString& deviceId)
{
    AudioSource* const source = find(deviceId);
    if (!source) return false;
    source->open();
    if (AudioSource* const companion = source->companion()) companion->open();
    updateCompanion(deviceId);
    return true;
}

void AudioSources::markFailed(const QString& deviceId)
{
    if (AudioSource* const source = find(deviceId)) source->markFailed();
}

void AudioSources::updateCompanion(const QString& deviceId)
{
    const DeviceManager* const devices = DeviceManager::singleton();
    const auto device = devices->findAudioDevice(deviceId);
    AudioSource* const source = find(deviceId);
    if (!device || !source || source->record().nSourceType != GRAPH_SOURCE_AUDIO_DEVICE ||
        AudioRules::isBitstreamEndpoint(device->strName))
        return;
    const auto bitstream = AudioRules::siblingOf(devices->getAudioDeviceList(), *device);
    if (bitstream && m_sources.contains(bitstream->strId)) return; // the user has added it by itself
    source->setCompanion(bitstream ? bitstream->strId : QString());
}

// Settings

bool AudioSources::setOrder(const QString& deviceId, int order)
{
    AudioSource* const source = find(deviceId);
    if (source) source->setOrder(order);
    return source;
}

bool AudioSources::setLevel(const QString& deviceId, int percent)
{
    AudioSource* const source = find(deviceId);
    if (source)
        source->changeVolume([=](auto& stored) { stored.setAudioLevel(std::clamp(percent, 0, 100)); });
    return source;
}

bool AudioSources::setMute(const QString& deviceId, bool mute)
{
    AudioSource* const source = find(deviceId);
    if (source) AudioEndpoint::of(source->record().strDeviceId).setMute(*source, mute);
    return source;
}

bool AudioSources::setMonitor(const QString& deviceId, bool monitor)
{
    AudioSource* const source = find(deviceId);
    if (source) source->setMonitor(monitor);
    return source;
}

void AudioSources::setMonitoringAllowed(bool allowed)
{
    if (std::exchange(m_monitoringAllowed, allowed) == allowed) return;
    for (const auto& [id, source] : m_sources) source->setMonitoringAllowed(allowed);
}

bool AudioSources::monitoringEchoes(const QString& graphId)
{
    return AudioEndpoint::of(DefaultSpeakerId).isHeardWith(graphId) ||
           AudioEndpoint::of(AudioSource::attachedIdOf(DefaultSpeakerId)).isHeardWith(graphId);
}

void AudioSources::retryMonitors()
{
    for (const auto& [id, source] : m_sources) source->applyMonitor();
}

void AudioSources::onLevels(int sourceId, const QList<double>& levels)
{
    for (const auto& [id, source] : m_sources)
        if (source->takeLevels(sourceId, levels)) return;
}
