#include "Doldraven/Manager/Audio/DefaultMicrophone.h"
#include "Doldraven/Manager/Audio/AudioReplacement.h"
#include "Doldraven/Manager/Audio/AudioRules.h"
#include "Doldraven/Manager/Audio/AudioSources.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"

namespace {

GlobalSettingController& store()
{
    return *GlobalSettingController::getInstance();
}

} // namespace

DefaultMicrophone::DefaultMicrophone(AudioSources& sources, AudioReplacement& replacement,
                                     GraphSettings settings)
    : m_sources(sources), m_replacement(replacement), m_settings(std::move(settings))
{
    connect(&m_sources, &AudioSources::opened, this, &DefaultMicrophone::onOpened);
    connect(&m_replacement, &AudioReplacement::finished, this, &DefaultMicrophone::onReplaced);
    connect(DeviceManager::singleton(), &DeviceManager::signalDeviceChanged, this,
            &DefaultMicrophone::onDevicesChanged);
}

bool DefaultMicrophone::choose()
{
    m_storedId = store().getDefaultAudioGraphMicId();
    const DeviceManager* const devices = DeviceManager::singleton();
    const QString chosen = store().getMissingMicId();
    m_candidates = AudioRules::microphoneCandidates(devices->getAudioDeviceList(),
                                                    devices->findAudioDevice(chosen) ? chosen : m_storedId);
    const bool found = !m_candidates.isEmpty();
    if (found || !m_sources.records().contains(NoDefaultMicId)) openCandidate();
    if (found) m_retrying = m_sources.remove(NoDefaultMicId, true);
    return found;
}

void DefaultMicrophone::openCandidate()
{
    const QString id = m_candidates.value(0, NoDefaultMicId);
    if (id != NoDefaultMicId && id != m_storedId) m_settings.audio(id).restoreEffects();
    m_sources.add(id, GRAPH_SOURCE_AUDIO_DEVICE);
}

void DefaultMicrophone::onOpened(const GraphAudioSourceInfo& record)
{
    if (m_candidates.isEmpty() || record.strDeviceId != m_candidates.first()) return;
    const bool isStored = record.strDeviceId == m_storedId;
    if (!record.bBuildFail) {
        m_candidates.clear();
        if (m_retrying) emit arrived(record.strDeviceId);
        // Only now, so that the old microphone keeps its settings when no other one works.
        if (!isStored && !m_storedId.isEmpty()) takePlaceOfStored(record);
        onDevicesChanged(); // the chosen one may have arrived meanwhile
        return;
    }
    m_candidates.removeFirst();
    if (!isStored) m_settings.audio(record.strDeviceId).keepEffects();
    m_sources.remove(record.strDeviceId, !isStored);
    openCandidate();
    if (m_candidates.isEmpty() && !m_retrying) emit failed();
}

void DefaultMicrophone::takePlaceOfStored(const GraphAudioSourceInfo& record)
{
    m_sources.handOver(m_storedId, record.strDeviceId);
    DeviceSettingController& stored = m_settings.audio(m_storedId);
    if (record.strDeviceId == store().getMissingMicId()) {
        store().setMissingMicId({});
    } else if (store().getMissingMicId().isEmpty()) {
        store().setMissingMicId(m_storedId);
        emit missing(stored.getDeviceName(), record.strDeviceName);
    }
    stored.removeSetting();
}

// Either the chosen microphone is back, or the user has chosen another one or the one that takes its place.
void DefaultMicrophone::onReplaced(const QString&, const QString& newId, bool success)
{
    if (!success || m_sources.records().value(newId).nSourceType != GRAPH_SOURCE_AUDIO_DEVICE) return;
    if (store().getMissingMicId().isEmpty()) return;
    store().setMissingMicId({});
    emit arrived(newId);
}

void DefaultMicrophone::onDevicesChanged()
{
    if (m_sources.records().contains(NoDefaultMicId)) {
        choose();
    } else if (const QString chosen = store().getMissingMicId();
               m_candidates.isEmpty() && DeviceManager::singleton()->findAudioDevice(chosen)) {
        m_replacement.start(store().getDefaultAudioGraphMicId(), chosen);
    }
}
