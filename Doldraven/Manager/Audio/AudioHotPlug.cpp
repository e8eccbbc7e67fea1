#include "Doldraven/Manager/Audio/AudioHotPlug.h"
#include "Doldraven/Manager/Audio/AudioEndpoint.h"
#include "Doldraven/Manager/Audio/AudioSources.h"
#include "Doldraven/Manager/Graph/SourceCallbacks.h"
#include "ui/AutoLogger.h"

using namespace std::chrono_literals;
using namespace QVXSDK::Device;

namespace {

constexpr auto SiblingTimeout = 3s;
constexpr auto RetryInterval = 3s;

void endRelinking(const GraphAudioSourceInfo& record)
{
    if (!record.bIsCopySource) DeviceManager::singleton()->setAudioRelinkDevice(record.strDeviceId, {});
}

} // namespace

AudioHotPlug::AudioHotPlug(AudioSources& sources, const SourceCallbacks& callbacks)
    : m_sources(sources), m_defaultSpeaker(AudioSource::attachedIdOf(DefaultSpeakerId))
{
    const DeviceManager* const devices = DeviceManager::singleton();
    connect(devices, &DeviceManager::deviceChange_AfterDeviceControllerInit, this,
            &AudioHotPlug::onDeviceChanged);
    connect(devices, &DeviceManager::signalDeviceChanged, this, &AudioHotPlug::followDefaultSpeaker);
    connect(devices, &DeviceManager::sourceStateChange, this, &AudioHotPlug::followInputSignal);
    connect(&callbacks, &SourceCallbacks::sourceLost, this, &AudioHotPlug::onSourceLost,
            Qt::QueuedConnection);
    connect(&m_sources, &AudioSources::opened, this, &AudioHotPlug::onOpened);
    connect(&m_sources, &AudioSources::removed, this, endRelinking);
    m_retryTimer.callOnTimeout(this, &AudioHotPlug::retryFailedSources);
    m_retryTimer.callOnTimeout(&m_sources, &AudioSources::retryMonitors);
    m_retryTimer.start(RetryInterval);
}

AudioHotPlug::~AudioHotPlug()
{
    std::ranges::for_each(m_sources.records(), endRelinking);
}

void AudioHotPlug::onNeedUpdateAudioSpeaker(const QString& deviceId)
{
    m_sources.reopen(deviceId);
    if (deviceId == m_defaultSpeaker) m_sources.reopen(DefaultSpeakerId);
}

void AudioHotPlug::onDeviceChanged(bool insert, QvxDeviceType type, const QString& id)
{
    if (type == DEVICE_TYPE_VIDEO_SOURCE) return;
    const auto device = DeviceManager::singleton()->findAudioDevice(id);
    if (insert && device) return onArrived(*device);
    m_siblingTimeouts.erase(id);
    m_sources.markFailed(id);
    if (id == m_defaultSpeaker) m_sources.markFailed(DefaultSpeakerId);
}

// A source that works is left alone: it was opened after the device had arrived.
void AudioHotPlug::onArrived(const AudioDeviceInfo& device)
{
    const auto revive = [this](const QString& id) {
        if (m_sources.records().value(id).nSourceId < 0) m_sources.reopen(id);
    };
    if (device.strId == m_defaultSpeaker) revive(DefaultSpeakerId);
    if (needWaitAudioDeviceReady(device)) return;
    const auto sibling = AudioRules::siblingOf(DeviceManager::singleton()->getAudioDeviceList(), device);
    if (sibling && AudioRules::isBitstreamEndpoint(device.strName)) {
        m_siblingTimeouts.erase(sibling->strId);
        if (m_sources.records().value(sibling->strId).nSourceId < 0)
            m_sources.reopen(sibling->strId);
        else if (!m_sources.reopen(device.strId))
            m_sources.updateCompanion(sibling->strId);
    } else if (!m_ignoreAudioInsert) {
        revive(device.strId);
    }
}

// The two endpoints of a Dolby card arrive separately, in either order, and are opened together. The card may
// also return with Dolby switched off, so the regular endpoint does not wait for ever.
bool AudioHotPlug::needWaitAudioDeviceReady(const AudioDeviceInfo& device)
{
    if (AudioRules::siblingOf(DeviceManager::singleton()->getAudioDeviceList(), device)) return false;
    if (AudioRules::isBitstreamEndpoint(device.strName)) return true;
    const GraphAudioSourceInfo record = m_sources.records().value(device.strId);
    if (!record.bDolbyActive || !record.bBuildFail) return false;
    const auto [entry, isNew] = m_siblingTimeouts.try_emplace(device.strId);
    QTimer& timeout = entry->second;
    timeout.setSingleShot(true);
    if (isNew) timeout.callOnTimeout(this, [this, id = device.strId] { m_sources.reopen(id); });
    timeout.start(SiblingTimeout);
    return true;
}

void AudioHotPlug::onOpened(const GraphAudioSourceInfo& record)
{
    DeviceManager* const devices = DeviceManager::singleton();
    const auto device = devices->findAudioDevice(record.strDeviceId);
    // A card's input may have changed while it was opening.
    if (device && !device->strVideoDeviceId.isEmpty()) followInputSignal(device->strVideoDeviceId);
    if (!device || record.bIsCopySource || record.nSourceType != GRAPH_SOURCE_AUDIO_DEVICE ||
        !device->bRelinksWithVideo)
        return;
    devices->setAudioRelinkDevice(record.strDeviceId, record.strContainerId);
    if (const QString video = devices->relinkVideoDeviceOf(record.strContainerId);
        !video.isEmpty() && !record.bBuildFail)
        devices->receiveForeceRebuildRelinkDevice(video);
}

void AudioHotPlug::onSourceLost(int sourceId)
{
    const auto records = m_sources.records();
    const auto lost = std::ranges::find(records, sourceId, &GraphAudioSourceInfo::nSourceId);
    if (lost == records.cend()) return;
    UI_LOG(Warning) << "The audio source" << lost->strDeviceName << "has stopped";
    m_sources.markFailed(lost->strDeviceId);
}

void AudioHotPlug::followDefaultSpeaker()
{
    const QString current = AudioSource::attachedIdOf(DefaultSpeakerId);
    const QString previous = std::exchange(m_defaultSpeaker, current);
    if (previous == current) return;
    m_sources.reopen(DefaultSpeakerId);
    AudioEndpoint::of(previous).applyVolumes(); // its own sources are heard again
}

// Compares with the format that would be chosen, not with the signal, which the device may not offer.
void AudioHotPlug::followInputSignal(const QString& videoDeviceId)
{
    for (const AudioDeviceInfo& device : DeviceManager::singleton()->getAudioDeviceList()) {
        const GraphAudioSourceInfo record = m_sources.records().value(device.strId);
        if (device.strVideoDeviceId != videoDeviceId || record.nSourceId < 0 || record.bIsCopySource)
            continue;
        const auto wanted = AudioSdk::microphoneFormat(device.strId);
        if (wanted && (wanted->sampleRate != record.nSampleRate || wanted->channels != record.nChannel))
            m_sources.reopen(device.strId);
    }
}

void AudioHotPlug::retryFailedSources()
{
    const auto isWaiting = [this](const QString& id) {
        const auto timeout = m_siblingTimeouts.find(id);
        return timeout != m_siblingTimeouts.end() && timeout->second.isActive();
    };
    for (const QString& id : m_sources.records().keys())
        if (m_sources.records().value(id).bBuildFail && !isWaiting(id) &&
            DeviceManager::singleton()->findAudioDevice(AudioSource::attachedIdOf(id)))
            m_sources.reopen(id);
}
