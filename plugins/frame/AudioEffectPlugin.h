// The base class of the audio effects. A plug-in is a table of values and one function that puts them into
// the SDK's processors; copy plugins/CompressorAudio. Values are stored for each source and audio
// configuration:
//
//     <root>/<sub>/Audio/<device id>/<group>/<configuration id>/<key>
#pragma once
#include "plugins/frame/EffectPlugin.h"
#include <qvxsdk/Source/Processor/Audio/QvxAudioProcessorParam.h>

class VC_API AudioEffectPlugin : public EffectPlugin {
    Q_OBJECT

public:
    using AudioParam = SourceBinding::AudioParam;
    // Sets the plug-in's own processors and leaves the others alone. It runs on a worker thread.
    using Configure = std::function<void(AudioParam&, const EffectValues&)>;

    // Enables the processor with these values, or disables it.
    static void put(AudioParam& param, const QVXSDK::Source::Processor::QvxAudioProcessor& processor,
                    bool on);

    int getPluginType() const override { return Audio; }
    void setCurrentAudioConfig(int number) override;
    bool slotUpdateAudioConfigAllParamters(const QString& configId, const QVariantMap& values) override;
    void slotDeleteaAudioConfig(const QString& configId) override;

protected:
    AudioEffectPlugin(const EffectDescription& description, Configure configure);

    void apply(const EffectValues& values) override;
    std::optional<SettingsGroup> valueGroup() const override;
    // A departure from a preset is reported to the host instead.
    void store(const EffectValue& row, const QVariant& value) override;
    // Whether the current configuration is a preset, and `value` is not what the preset holds.
    virtual bool departsFromPreset(const EffectValue& row, const QVariant& value) const;
    bool canRestoreDefaults() const override { return !isPresetCurrent(); }

    const QString& configId() const { return m_configId; }
    bool isPresetCurrent() const { return m_configId == u"0001" || m_configId == u"0002"; }

private:
    const Configure m_configure;
    QString m_configId = QStringLiteral("0000");
};
