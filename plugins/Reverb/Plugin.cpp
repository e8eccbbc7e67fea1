// Adds the sound of a room. Its values are stored in hundredths.
#include "Doldraven/Interface/PluginIds.h"
#include "plugins/frame/AudioEffectPlugin.h"

using namespace QVXSDK::Source::Processor::Audio;

namespace {

const EffectValue table[] = {
    {"OnOff", "ReverbOnOff", false, 0, 1, {}, false},
    {"RoomSize", "RoomSize", 50, 0, 100, {.labelId = "LAB_ROOM_SIZE", .decimals = 2}},
    {"Damp", "Damp", 20, 0, 100, {.labelId = "LAB_DAMP", .decimals = 2}},
    {"Wet", "Wet", 50, 0, 100, {.labelId = "LAB_WET", .decimals = 2}},
    {"Dry", "Dry", 50, 0, 100, {.labelId = "LAB_DRY", .decimals = 2}},
};

const EffectDescription effect{PluginId::Reverb, "LAB_REVERB",   "LAB_REVERB_I",
                               "Reverb",         "ReverbEnable", table};

void configure(AudioEffectPlugin::AudioParam& param, const EffectValues& values)
{
    QvxAudioReverbProcessor reverb;
    reverb.roomSize = values.number("RoomSize") / 100;
    reverb.damp = values.number("Damp") / 100;
    reverb.wet = values.number("Wet") / 100;
    reverb.dry = values.number("Dry") / 100;
    AudioEffectPlugin::put(param, reverb, values.isOn());
}

} // namespace

class Plugin : public AudioEffectPlugin {
    Q_OBJECT
    Q_PLUGIN_METADATA(IID IPluginInterface_iid)

public:
    Plugin() : AudioEffectPlugin(effect, configure) {}
};

#include "Plugin.moc"
