#include "Doldraven/Manager/Audio/AudioEndpoint.h"
#include "Doldraven/Manager/Audio/AudioSource.h"
#include "Doldraven/Manager/Graph/InheritedSettings.h"
#include <map>

namespace {

std::map<QString, AudioEndpoint> endpoints;
QString sceneOnAir;

} // namespace

AudioEndpoint& AudioEndpoint::of(const QString& deviceId)
{
    return endpoints.try_emplace(deviceId, AudioEndpoint(deviceId)).first->second;
}

void AudioEndpoint::setSceneOnAir(const QString& graphId)
{
    if (std::exchange(sceneOnAir, graphId) == graphId) return;
    for (const auto& [deviceId, endpoint] : endpoints) endpoint.applyVolumes();
}

AudioSource* AudioEndpoint::originalFor(const AudioSource& reader) const
{
    for (AudioSource* const source : m_sources)
        if (source != &reader && !source->record().bIsCopySource) return source;
    return nullptr;
}

QList<AudioSource*> AudioEndpoint::sharersOf(AudioSource& source) const
{
    const auto isCopy = [](const AudioSource* other) { return other->record().bIsCopySource; };
    return std::ranges::any_of(m_sources, isCopy) ? m_sources : QList{&source};
}

void AudioEndpoint::reopenCopies(AudioSource& original) const
{
    for (AudioSource* const sharer : sharersOf(original))
        if (sharer != &original)
            QMetaObject::invokeMethod(
                sharer,
                [sharer] {
                    if (sharer->record().bIsCopySource) sharer->open();
                },
                Qt::QueuedConnection);
}

void AudioEndpoint::bequeath(AudioSource& source) const
{
    if (source.record().bIsCopySource) return;
    reopenCopies(source);
    if (source.isCompanion()) return;
    for (AudioSource* const copy : sharersOf(source))
        if (copy != &source) copy->inheritSettings(source);
}

void AudioEndpoint::inherit(const QString& graphId, const InheritedSettings& inherited) const
{
    const auto source = std::ranges::find(m_sources, graphId, &AudioSource::graphId);
    if (source != m_sources.end() && !(*source)->record().bIsCopySource)
        inherited.commit((*source)->settings());
}

const AudioEndpoint* AudioEndpoint::twin() const
{
    const QString speaker = AudioSource::attachedIdOf(DefaultSpeakerId);
    if (speaker.isEmpty()) return nullptr;
    if (m_deviceId == DefaultSpeakerId) return &of(speaker);
    return m_deviceId == speaker ? &of(DefaultSpeakerId) : nullptr;
}

bool AudioEndpoint::isCoveredBy(const AudioSource& source, const QString& graphId) const
{
    const bool isTwin = source.record().strDeviceId != m_deviceId;
    const bool isInAllScenes = source.graphId() == GraphId::DefaultAudio && graphId != GraphId::DefaultAudio;
    const bool isDefaultOutput = isTwin && m_deviceId != DefaultSpeakerId && source.graphId() == graphId;
    return source.record().nSourceId >= 0 && (isInAllScenes || isDefaultOutput) &&
           !(isTwin && source.settings().getAudioMute());
}

bool AudioEndpoint::isDoubleIn(const QString& graphId) const
{
    return std::ranges::any_of(capturers(),
                               [&](const AudioSource* source) { return isCoveredBy(*source, graphId); });
}

void AudioEndpoint::setMute(AudioSource& source, bool mute) const
{
    // A muted default output covers its speaker no longer.
    if (const AudioEndpoint* const other = mute ? twin() : nullptr) other->muteCovered(source);
    source.changeVolume([=](DeviceSettingController& stored) { stored.setAudioMute(mute); });
}

bool AudioEndpoint::isMuted(const AudioSource& source) const
{
    return std::ranges::any_of(m_sources, [&](const AudioSource* each) {
        const bool isOnAir = source.graphId() == GraphId::DefaultAudio && each->graphId() == sceneOnAir;
        return (each == &source || isOnAir) && each->settings().getAudioMute();
    });
}

void AudioEndpoint::muteCovered(const AudioSource& source) const
{
    for (AudioSource* const other : m_sources)
        if (isCoveredBy(source, other->graphId()))
            other->changeVolume([](DeviceSettingController& stored) { stored.setAudioMute(true); });
}

QList<AudioSource*> AudioEndpoint::capturers() const
{
    const AudioEndpoint* const other = twin();
    return other ? m_sources + other->m_sources : m_sources;
}

void AudioEndpoint::applyVolumes() const
{
    for (AudioSource* const source : capturers()) source->applyVolume();
}

bool AudioEndpoint::isHeardWith(const QString& graphId) const
{
    return std::ranges::any_of(m_sources, [&](const AudioSource* source) {
        const bool isTogether = source->graphId() == graphId || source->graphId() == GraphId::DefaultAudio ||
                                graphId == GraphId::DefaultAudio;
        return isTogether && !source->settings().getAudioMute();
    });
}
