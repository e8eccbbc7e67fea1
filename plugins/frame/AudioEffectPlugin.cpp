#include "plugins/frame/AudioEffectPlugin.h"
#include "plugins/frame/ProcessorSwitch.h"

AudioEffectPlugin::AudioEffectPlugin(const EffectDescription& description, Configure configure)
    : EffectPlugin(description, "Audio"), m_configure(std::move(configure))
{
}

void AudioEffectPlugin::put(AudioParam& param, const QVXSDK::Source::Processor::QvxAudioProcessor& processor,
                            bool on)
{
    putProcessor(param, processor, on);
}

void AudioEffectPlugin::setCurrentAudioConfig(int number)
{
    m_configId = QStringLiteral("%1").arg(number, 4, 10, QChar('0'));
    forgetValues();
}

bool AudioEffectPlugin::slotUpdateAudioConfigAllParamters(const QString& configId, const QVariantMap& values)
{
    const auto effect = effectGroup();
    if (!effect || configId.isEmpty() || !isFunctionEnabled()) return false;
    if (effect->children().contains(configId)) return true;
    for (const EffectValue& row : description().table)
        if (values.contains(row.property)) row.write(effect->child(configId), values[row.property]);
    if (configId == m_configId) forgetValues();
    return true;
}

void AudioEffectPlugin::slotDeleteaAudioConfig(const QString& configId)
{
    if (const auto effect = effectGroup(); effect && !configId.isEmpty()) effect->child(configId).clear();
    if (configId == m_configId) forgetValues();
}

void AudioEffectPlugin::apply(const EffectValues& values)
{
    source().editAudio([configure = m_configure, values](AudioParam& param) { configure(param, values); });
}

std::optional<SettingsGroup> AudioEffectPlugin::valueGroup() const
{
    const auto effect = effectGroup();
    return effect ? std::optional(effect->child(m_configId)) : std::nullopt;
}

void AudioEffectPlugin::store(const EffectValue& row, const QVariant& value)
{
    if (departsFromPreset(row, value))
        emit onAudioValueChanged(row.property, value, m_configId);
    else
        EffectPlugin::store(row, value);
}

bool AudioEffectPlugin::departsFromPreset(const EffectValue& row, const QVariant& value) const
{
    return isPresetCurrent() && row.preset.isValid() && value != row.preset;
}
