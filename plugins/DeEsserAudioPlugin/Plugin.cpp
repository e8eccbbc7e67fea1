// Softens sharp "s" sounds. Unlike the other switches, this one is stored as a number.
#include "Doldraven/Interface/PluginIds.h"
#include "plugins/frame/AudioEffectPlugin.h"

using namespace QVXSDK::Source::Processor::Audio;

namespace {

const EffectValue table[] = {
    {"Enable", "DeEsserOnOff", 0, 0, 1, {}, 1},
    {"DeThreshold", "DeEsserThreshold", -20, -60, 0, {"LAB_THRESHOLD", "dB"}, -20},
    {"DeRange", "DeEsserRange", -16, -60, 0, {"LAB_RANGES", "dB"}, -16},
    {"DeFrequency", "DeEsserFreq", 3500, 2000, 16000, {"LAB_FREQUENCY", "Hz"}, 3500},
};

const EffectDescription effect{PluginId::DeEsser, "LAB_DE_ESSER", "LAB_DE_ESSER_I", "DeesserPlugin",
                               "DeEsserEnable",   table,          "1.0.1.0"};

void configure(AudioEffectPlugin::AudioParam& param, const EffectValues& values)
{
    QvxAudioDeEsserProcessor deEsser;
    deEsser.threshold = values.number("DeThreshold");
    deEsser.range = values.number("DeRange");
    deEsser.frequency = values.number("DeFrequency");
    AudioEffectPlugin::put(param, deEsser, values.isOn());
}

} // namespace

class Plugin : public AudioEffectPlugin {
    Q_OBJECT
    Q_PLUGIN_METADATA(IID IPluginInterface_iid)

public:
    Plugin() : AudioEffectPlugin(effect, configure) {}
};

#include "Plugin.moc"
