// Turns a microphone down while its level is below a threshold.
#include "Doldraven/Interface/PluginIds.h"
#include "plugins/frame/AudioEffectPlugin.h"

using namespace QVXSDK::Source::Processor::Audio;

namespace {

const EffectValue table[] = {
    {"EnableNoiseGate", "NoiseGateOnOff", false, 0, 1, {}, true},
    {"VgThreshold", "NoiseGateThreshold", -40, -60, 0, {"LAB_THRESHOLD", "dB"}, -35},
    {"VgRange", "NoiseGateRange", -30, -60, 0, {"LAB_RANGES", "dB"}, -30},
    {"VgRatio", "NoiseGateRatio", 4, 1, 100, {"LAB_SUPPRESSION_LEVEL", ": 1"}, 4},
    {"VgAttack", "NoiseGateAttack", 1.0, 0.1, 100, {"LAB_ATTACK_TIME", "ms", 10, 100}, 1.0},
    {"VgRelease", "NoiseGateRelease", 500, 10, 2000, {"LAB_RELEASE_TIME", "ms", 10}, 500},
};

const EffectDescription effect{PluginId::NoiseGate, "LAB_NOISE_GATE",  "LAB_NOISE_GATE_I",
                               "NoiseGate",         "NoiseGateEnable", table};

void configure(AudioEffectPlugin::AudioParam& param, const EffectValues& values)
{
    QvxNoiseGateAudioProcessor gate;
    gate.threshold = values.number("VgThreshold");
    gate.range = values.number("VgRange");
    gate.ratio = values.number("VgRatio");
    gate.attackTime = values.number("VgAttack");
    gate.releaseTime = values.number("VgRelease");
    AudioEffectPlugin::put(param, gate, values.isOn());
}

} // namespace

class Plugin : public AudioEffectPlugin {
    Q_OBJECT
    Q_PLUGIN_METADATA(IID IPluginInterface_iid)

public:
    Plugin() : AudioEffectPlugin(effect, configure) {}
};

#include "Plugin.moc"
