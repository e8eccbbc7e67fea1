// Shifts the pitch by semitones and changes the level by tenths of a decibel, under one switch.
#include "Doldraven/Interface/PluginIds.h"
#include "plugins/frame/AudioEffectPlugin.h"

using namespace QVXSDK::Source::Processor::Audio;

namespace {

const EffectValue table[] = {
    {"OnOff", "EffectOnOff", false, 0, 1, {}, true},
    {"Pitch", "EffectPitch", 0, -12, 12, {"LAB_HALF_STEP"}, 0},
    {"Amplify",
     "EffectAmplify",
     0,
     -120,
     120,
     {.labelId = "LAB_AMPLIFICATION", .unit = "dB", .decimals = 1},
     50},
};

const EffectDescription effect{PluginId::VoiceEffects, "LAB_EFFECTS",       "LAB_EFFECTS_I",
                               "VoiceEffect",          "AudioEffectEnable", table};

void configure(AudioEffectPlugin::AudioParam& param, const EffectValues& values)
{
    QvxAudioAmplifyProcessor amplifier;
    amplifier.amplify = values.integer("Amplify");
    AudioEffectPlugin::put(param, amplifier, values.isOn());
    QvxAudioPitchProcessor pitch;
    pitch.semitone = values.integer("Pitch");
    AudioEffectPlugin::put(param, pitch, values.isOn());
}

} // namespace

class Plugin : public AudioEffectPlugin {
    Q_OBJECT
    Q_PLUGIN_METADATA(IID IPluginInterface_iid)

public:
    Plugin() : AudioEffectPlugin(effect, configure) {}
};

#include "Plugin.moc"
