#include "Doldraven/Manager/Audio/DefaultMicrophone.h"
#include "Doldraven/Manager/Audio/AudioEndpoint.h"
#include "Doldraven/Manager/Audio/AudioRules.h"
#include "Doldraven/Manager/Audio/AudioSources.h"
#include "Doldraven/Manager/Graph/InheritedSettings.h"
#include "Doldraven/Manager/Graph/SourceEvents.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"

DefaultMicrophone::DefaultMicrophone(AudioSources& sources, GraphSettings settings)
    : m_sources(sources), m_settings(std::move(settings))
{
    connect(&m_sources, &AudioSources::opened, this, &DefaultMicrophone::onOpened);
    connect(DeviceManager::singleton(), &DeviceManager::signalDeviceChanged, this, [this] {
        if (m_sources.records().contains(NoDefaultMicId)) choose();
    });
}

bool DefaultMicrophone::choose()
{
    m_storedId = GlobalSettingController::getInstance()->getDefaultAudioGraphMicId();
    m_candidates =
        AudioRules::microphoneCandidates(DeviceManager::singleton()->getAudioDeviceList(), m_storedId);
    const bool found = !m_candidates.isEmpty();
    if (found || !m_sources.records().contains(NoDefaultMicId)) openCandidate();
    if (found) m_retrying = m_sources.remove(NoDefaultMicId, true);
    return found;
}

void DefaultMicrophone::openCandidate()
{
    m_sources.add(m_candidates.value(0, NoDefaultMicId), GRAPH_SOURCE_AUDIO_DEVICE);
}

void DefaultMicrophone::onOpened(const GraphAudioSourceInfo& record)
{
    if (m_candidates.isEmpty() || record.strDeviceId != m_candidates.first()) return;
    const bool isStored = record.strDeviceId == m_storedId;
    if (!record.bBuildFail) {
        m_candidates.clear();
        if (m_retrying) emit arrived(record.strDeviceId);
        // Only now, so that the old microphone keeps its settings when no other one works.
        if (!isStored) takePlaceOfStored(record);
        return;
    }
    m_candidates.removeFirst();
    m_sources.remove(record.strDeviceId, !isStored);
    openCandidate();
    if (m_candidates.isEmpty() && !m_retrying) emit SourceEvents::singleton()->defaultMicFailed();
}

void DefaultMicrophone::takePlaceOfStored(const GraphAudioSourceInfo& record)
{
    DeviceSettingController& stored = m_settings.audio(m_storedId);
    AudioEndpoint::of(record.strDeviceId).inherit(m_settings.graphId, InheritedSettings(stored));
    if (m_storedId.isEmpty()) return;
    emit SourceEvents::singleton()->defaultMicMissing(stored.getDeviceName(), record.strDeviceName);
    stored.removeSetting();
}
