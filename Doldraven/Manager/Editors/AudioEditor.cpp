#include "Doldraven/Manager/Editors/AudioEditor.h"
#include "Doldraven/Manager/Audio/AudioEndpoint.h"
#include "Doldraven/Manager/Audio/AudioSources.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/Util/Settings/DeviceSettingController.h"

namespace {

CSceneManager& scenes()
{
    return *CSceneManager::singleton();
}

} // namespace

QList<AudioEditor> AudioEditor::sourcesOf(const QString& graphId)
{
    QList<OrderedSourceInfo> ordered;
    if (const CGraphManager* const graph = scenes().getAudioGraph(graphId))
        graph->getOrderedAudioInfo(ordered);
    QList<AudioEditor> sources;
    for (const OrderedSourceInfo& source : std::as_const(ordered))
        sources.append({graphId, source.strDeviceId});
    return sources;
}

QList<AudioEditor> AudioEditor::sourcesWith(const QString& deviceId)
{
    QList<AudioEditor> sources;
    for (const QString& graphId : scenes().getAudioDeviceListForWebSocket(deviceId))
        sources.append({graphId, deviceId});
    return sources;
}

QList<AudioRules::Choice> AudioEditor::unusedDevices(const QString& graphId, GRAPH_SOURCE_TYPE type,
                                                     const QString& replacedId)
{
    QStringList used;
    for (const QString& id : {graphId, GraphId::DefaultAudio})
        if (const CGraphManager* const graph = scenes().getAudioGraph(id))
            graph->getAlreadyAddedAudioDeviceList(used);
    used.removeAll(replacedId);

    const DeviceManager* const devices = DeviceManager::singleton();
    if (type == GRAPH_SOURCE_DESKTOP_AUDIO)
        return AudioRules::unusedOutputs(devices->getAudioSinkDeviceList(),
                                         AudioSource::attachedIdOf(DefaultSpeakerId), used);
    QList<AudioRules::Choice> inputs = AudioRules::unusedInputs(devices->getAudioDeviceList(), used);
    inputs.removeIf([&](const AudioRules::Choice& input) {
        return input.deviceId != replacedId && isVrrOnForAudioDevice(input.deviceId);
    });
    return inputs;
}

bool AudioEditor::isVrrOnForAudioDevice(const QString& deviceId)
{
    const auto device = DeviceManager::singleton()->findAudioDevice(deviceId);
    if (!device) return true;
    const auto card = DeviceManager::singleton()->getDeviceInfoController(device->strVideoDeviceId, true);
    if (!card || !card->bVrrToolBar) return false;
    VrrRecordStatus status;
    QMap<QString, int> remainTimes;
    scenes().checkOutputGraphVrrDeviceStatus(status, remainTimes, device->strVideoDeviceId);
    return status.bIsRecording;
}

CGraphManager* AudioEditor::graph() const
{
    return scenes().getAudioGraph(graphId);
}

std::optional<GraphAudioSourceInfo> AudioEditor::record() const
{
    if (!graph() || !graph()->audioSources().contains(deviceId)) return std::nullopt;
    return graph()->audioSources().value(deviceId);
}

const DeviceSettingController& AudioEditor::settings() const
{
    return GraphSettings{{}, graphId}.audio(deviceId);
}

bool AudioEditor::isSpeaker() const
{
    return record().value_or(GraphAudioSourceInfo()).nSourceType == GRAPH_SOURCE_DESKTOP_AUDIO;
}

bool AudioEditor::isDouble() const
{
    return AudioEndpoint::of(deviceId).isDoubleIn(graphId);
}

bool AudioEditor::canBeMuted() const
{
    return !isDouble() || AudioEditor{GraphId::DefaultAudio, deviceId}.record();
}

QString AudioEditor::name() const
{
    const QString custom = settings().getCustomName();
    return custom.isEmpty() ? record().value_or(GraphAudioSourceInfo()).strDeviceName : custom;
}

bool AudioEditor::canBeMonitored() const
{
    return AudioSource::attachedIdOf(deviceId) != AudioSource::attachedIdOf(DefaultSpeakerId);
}

QList<AudioEditor> AudioEditor::duplicatesWith(const QString& newDeviceId) const
{
    if (!isDefault()) return {};
    QList<AudioEditor> duplicates = sourcesWith(newDeviceId);
    duplicates.removeIf([](const AudioEditor& source) { return source.isDefault(); });
    return duplicates;
}

bool AudioEditor::add(GRAPH_SOURCE_TYPE type) const
{
    if (!graph()) return false;
    return type == GRAPH_SOURCE_DESKTOP_AUDIO ? graph()->addAudioSinkDeviceToGraph(deviceId)
                                              : graph()->addAudioDeviceToGraph(deviceId);
}

void AudioEditor::select() const
{
    if (!isDefault() && graphId != scenes().getCurrentAudioGraphId()) return;
    if (const auto source = record()) scenes().setCurrentAudioSourceId(source->nSourceId, isDefault());
}

bool AudioEditor::setLevel(int percent) const
{
    return graph() && graph()->setAudioLevel(deviceId, percent);
}

bool AudioEditor::setMute(bool mute) const
{
    return graph() && graph()->setAudioMute(deviceId, mute);
}

bool AudioEditor::setMonitor(bool monitor) const
{
    return graph() && graph()->setMonitorAudioDevice(deviceId, monitor);
}

bool AudioEditor::rename(const QString& name) const
{
    if (!record()) return false;
    GraphSettings{{}, graphId}.audio(deviceId).setCustomName(name.trimmed());
    emit scenes().updateAudioDeviceList(isDefault());
    return true;
}

bool AudioEditor::move(int steps) const
{
    QList<AudioEditor> sources = sourcesOf(graphId);
    const qsizetype from = sources.indexOf(*this), to = from + steps;
    if (from < 0 || to < 0 || to >= sources.size()) return false;
    sources.move(from, to);
    for (int index = 0; index < sources.size(); ++index)
        graph()->setAudioDeviceOrder(sources[index].deviceId, index + 1);
    emit scenes().updateAudioDeviceList(isDefault());
    return true;
}

bool AudioEditor::remove() const
{
    return graph() && graph()->removeAudioDeviceFromGraph(deviceId, true);
}
