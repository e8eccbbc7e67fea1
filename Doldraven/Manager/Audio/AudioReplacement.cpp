#include "Doldraven/Manager/Audio/AudioReplacement.h"
#include "Doldraven/Manager/Audio/AudioEndpoint.h"
#include "Doldraven/Manager/Audio/AudioSources.h"
#include "Doldraven/Manager/Graph/InheritedSettings.h"

AudioReplacement::AudioReplacement(AudioSources& sources) : m_sources(sources)
{
    connect(&m_sources, &AudioSources::opened, this, &AudioReplacement::onOpened);
    connect(&m_sources, &AudioSources::removed, this, &AudioReplacement::onRemoved);
}

bool AudioReplacement::start(const QString& oldDeviceId, const QString& newDeviceId, Done done)
{
    const GraphAudioSourceInfo old = m_sources.records().value(oldDeviceId);
    if (old.strDeviceId.isEmpty() || std::ranges::count(m_pending, oldDeviceId, &Pending::oldDeviceId))
        return false;
    if (m_sources.records().contains(newDeviceId)) return false;
    if (!m_sources.add(newDeviceId, old.nSourceType, old.nOrder)) return false;
    m_pending.insert(newDeviceId, {oldDeviceId, std::move(done)});
    return true;
}

void AudioReplacement::onOpened(const GraphAudioSourceInfo& record)
{
    const auto [oldDeviceId, done] = m_pending.take(record.strDeviceId);
    if (oldDeviceId.isEmpty()) return;
    AudioEndpoint::of(record.strDeviceId)
        .inherit(m_sources.graphId(), InheritedSettings(m_sources.settings(oldDeviceId)));
    m_sources.remove(record.bBuildFail ? record.strDeviceId : oldDeviceId, true);
    if (done) done(!record.bBuildFail);
}

// The new source may be removed while it is being opened.
void AudioReplacement::onRemoved(const GraphAudioSourceInfo& record)
{
    if (const Done done = m_pending.take(record.strDeviceId).done) done(false);
}
