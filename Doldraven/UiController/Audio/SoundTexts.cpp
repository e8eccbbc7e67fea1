#include "Doldraven/UiController/Audio/SoundTexts.h"
#include "Doldraven/Util/Settings/DeviceSettingController.h"
#include "ui/Texts.h"

QString SoundTexts::nameOf(const AudioEditor& source)
{
    if (source.deviceId == NoDefaultMicId) return uiText("LAB_NO_MICROPHONE_FOUND");
    const bool isRenamed = !source.settings().getCustomName().isEmpty();
    return isRenamed ? source.name() : nameOf(AudioRules::Choice{source.deviceId, source.name()});
}

QString SoundTexts::rowTextOf(const AudioEditor& source)
{
    const QString name = nameOf(source);
    const bool hasFailed = source.record().value_or(GraphAudioSourceInfo()).bBuildFail;
    if (source.isDouble()) return uiText("LAB_SOUND_DOUBLE").arg(name);
    if (hasFailed && source.deviceId != NoDefaultMicId) return uiText("LAB_SOUND_UNAVAILABLE").arg(name);
    return name;
}

QString SoundTexts::nameOf(const AudioRules::Choice& device)
{
    return device.deviceId == DefaultSpeakerId ? uiText("LAB_DEFAULT_AUDIO_OUTPUT") : device.name;
}

QString SoundTexts::decibels(int percent)
{
    return uiText("LAB_VOLUME_IN_DB")
        .arg(percent > 0 ? QString::number(AudioRules::appliedDb(percent)) : "-Inf");
}
