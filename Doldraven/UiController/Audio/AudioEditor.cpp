#include "Doldraven/UiController/Audio/AudioEditor.h"
#include "Doldraven/Manager/Audio/AudioSources.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/UiController/Audio/DialogAddAudioSourceWindow.h"
#include "Doldraven/Util/Settings/Constants.h"
#include "ui/Texts.h"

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
        graphId == GraphId::DefaultAudio ? graph->getDefaultOrderedAudioInfo(ordered)
                                         : graph->getOrderedAudioInfo(ordered);
    QList<AudioEditor> sources;
    for (const OrderedSourceInfo& source : std::as_const(ordered))
        sources.append({graphId, source.strDeviceId});
    return sources;
}

QList<AudioChoice> AudioEditor::unusedDevices(const QString& graphId, GRAPH_SOURCE_TYPE type,
                                              const QString& replacedId)
{
    QStringList used;
    for (const QString& id : {graphId, GraphId::DefaultAudio})
        if (const CGraphManager* const graph = scenes().getAudioGraph(id))
            graph->getAlreadyAddedAudioDeviceList(used);
    used.removeOne(replacedId);

    const DeviceManager* const devices = DeviceManager::singleton();
    QList<AudioChoice> choices;
    if (type == GRAPH_SOURCE_DESKTOP_AUDIO) {
        // One output under both of its names would be in the mix twice.
        const QString defaultOutput = AudioSource::attachedIdOf(DefaultSpeakerId);
        if (used.contains(DefaultSpeakerId) || used.contains(defaultOutput))
            used << DefaultSpeakerId << defaultOutput;
        if (!defaultOutput.isEmpty()) choices.append({DefaultSpeakerId, uiText("LAB_DEFAULT_AUDIO_OUTPUT")});
        for (const AudioDeviceInfo& output : devices->getAudioSinkDeviceList())
            if (AudioRules::isOffered(output.strName)) choices.append({output.strId, output.strName});
    } else {
        for (const AudioDeviceInfo& input : devices->getAudioDeviceList())
            if (AudioRules::isOffered(input.strName) &&
                (input.strId == replacedId ||
                 !DialogAddAudioSourceWindow::isVrrOnForAudioDevice(input.strId)))
                choices.append({input.strId, AudioRules::displayName(input.strName)});
    }
    choices.removeIf([&](const AudioChoice& choice) { return used.contains(choice.deviceId); });
    return choices;
}

QString AudioEditor::decibelText(int percent)
{
    return uiText("LAB_VOLUME_IN_DB")
        .arg(percent > 0 ? QString::number(AudioRules::appliedDb(percent)) : "-Inf");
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

QString AudioEditor::name() const
{
    if (deviceId == NoDefaultMicId) return uiText("LAB_NO_MICROPHONE_FOUND");
    if (const QString custom = settings().getCustomName(); !custom.isEmpty()) return custom;
    if (deviceId == DefaultSpeakerId)
        return uiText("LAB_DEFAULT_AUDIO_OUTPUT"); // remote clients see it in English
    return record().value_or(GraphAudioSourceInfo()).strDeviceName;
}

void AudioEditor::select() const
{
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
