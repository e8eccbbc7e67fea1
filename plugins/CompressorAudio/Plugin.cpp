// Evens out the level of a microphone: it turns down what exceeds a threshold.
#include "Doldraven/Interface/PluginIds.h"
#include "plugins/frame/AudioEffectPlugin.h"

using namespace QVXSDK::Source::Processor::Audio;

namespace {

const EffectValue table[] = {
    {"OnOff", "CompressorOnOff", false, 0, 1, {}, false},
    {"Threshold", "CompressorThreshold", -24, -60, 0, {"LAB_THRESHOLD", "dB"}},
    {"Attack", "CompressorAttack", 1, 1, 500, {"LAB_ATTACK_TIME", "ms"}},
    {"Release", "CompressorRelease", 200, 30, 1000, {"LAB_RELEASE_TIME", "ms"}},
    {"Output", "CompressorOutput", 7, -32, 32, {"LAB_OUTPUT_GAIN", "dB"}},
};

const EffectDescription effect{PluginId::Compressor, "LAB_COMPRESSOR",   "LAB_COMPRESSOR_I",
                               "Compressor",         "CompressorEnable", table};

void configure(AudioEffectPlugin::AudioParam& param, const EffectValues& values)
{
    QvxCompressorAudioProcessor compressor;
    compressor.threshold = values.number("Threshold");
    compressor.attackTime = values.integer("Attack");
    compressor.releaseTime = values.integer("Release");
    compressor.outputGain = values.number("Output");
    AudioEffectPlugin::put(param, compressor, values.isOn());
}

} // namespace

class Plugin : public AudioEffectPlugin {
    Q_OBJECT
    Q_PLUGIN_METADATA(IID IPluginInterface_iid)

public:
    Plugin() : AudioEffectPlugin(effect, configure) {}
};

#include "Plugin.moc"
