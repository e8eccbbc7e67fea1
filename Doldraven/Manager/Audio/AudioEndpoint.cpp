#include "Doldraven/Manager/Audio/AudioEndpoint.h"
#include "Doldraven/Manager/Audio/AudioSource.h"
#include <map>

AudioEndpoint& AudioEndpoint::of(const QString& deviceId)
{
    static std::map<QString, AudioEndpoint> endpoints;
    return endpoints.try_emplace(deviceId, AudioEndpoint(deviceId)).first->second;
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

AudioSource* AudioEndpoint::openIn(const QString& graphId) const
{
    const auto found = std::ranges::find_if(m_sources, [&](const AudioSource* source) {
        return source->graphId() == graphId && source->record().nSourceId >= 0;
    });
    return found == m_sources.end() ? nullptr : *found;
}

const AudioEndpoint* AudioEndpoint::twin() const
{
    const QString speaker = AudioSource::attachedIdOf(DefaultSpeakerId);
    if (speaker.isEmpty()) return nullptr;
    if (m_deviceId == DefaultSpeakerId) return &of(speaker);
    return m_deviceId == speaker ? &of(DefaultSpeakerId) : nullptr;
}

bool AudioEndpoint::isDoubleIn(const QString& graphId) const
{
    const bool isScene = graphId != GraphId::DefaultAudio;
    if (isScene && openIn(GraphId::DefaultAudio)) return true;
    const AudioEndpoint* const other = twin();
    if (!other) return false;
    const AudioSource* source = isScene ? other->openIn(GraphId::DefaultAudio) : nullptr;
    if (!source && m_deviceId != DefaultSpeakerId) source = other->openIn(graphId);
    return source && !source->settings().getAudioMute();
}

void AudioEndpoint::updateVolumes() const
{
    AudioSource* const main = openIn(GraphId::DefaultAudio);
    const auto isMuted = [](const AudioSource* source) { return source->settings().getAudioMute(); };
    if (main && !isMuted(main) && std::ranges::any_of(m_sources, isMuted))
        main->changeVolume([](auto& stored) { stored.setAudioMute(true); });
    applyVolumes();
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

bool AudioEndpoint::isHeard() const
{
    return std::ranges::any_of(m_sources,
                               [](const AudioSource* source) { return !source->settings().getAudioMute(); });
}

void AudioEndpoint::setCapturedVolume(int percent)
{
    if (std::exchange(m_capturedVolume, percent) == percent) return;
    for (AudioSource* const source : capturers()) emit source->settingsChanged(source->record().strDeviceId);
}
