// Removes noise from a camera's video. Background removal has a switch for the same, and the host keeps the
// two in step.
#include "Doldraven/Interface/PluginIds.h"
#include "plugins/frame/EffectPanel.h"
#include "plugins/frame/VideoEffectPlugin.h"

using namespace QVXSDK::Source::Processor;

namespace {

constexpr char onOff[] = "NoiceReductionOnOff"; // the spelling in stored settings
constexpr int spatial = 1;                      // of "NRType"; everything else is temporal

const EffectValue table[] = {
    {onOff, "Denoise", false},
    // No control changes these; they are kept for settings that already hold them.
    {"NRType", "NRType", 0, 0, 1, {}, {}, 0},
    {"SharpnessLevel", "SharpnessLevel", 50, 0, 1000},
};

const EffectDescription effect{
    PluginId::VideoDetails, "LAB_VIDEO_DETAILS", nullptr, "PluginNoiseReduceVideoSetting", nullptr, table};

void configure(VideoEffectPlugin::VideoParam& param, const EffectValues& values)
{
    const bool isSpatial = values.integer("NRType") == spatial;
    VideoEffectPlugin::put(param, Video::QvxVideoNL2DNRProcessor(), values.isOn() && isSpatial);
    VideoEffectPlugin::put(param, Video::QvxVideoATANRProcessor(), values.isOn() && !isSpatial);
}

} // namespace

class Plugin : public VideoEffectPlugin {
    Q_OBJECT
    Q_PLUGIN_METADATA(IID IPluginInterface_iid)

public:
    Plugin() : VideoEffectPlugin(effect, configure) {}

    bool isDeferredOnSceneSwitch() const override { return true; }

    void slotStateChange(const QString& dllId, bool on) override
    {
        if (dllId == QLatin1String(PluginId::BackgroundRemoval) && on != getOnOff()) setOnOff(on);
    }

protected:
    void fillPanel(EffectPanel& panel) override
    {
        panel.addSwitch(table[0], "LAB_DENOISE");
        panel.hideRestoreButton();
    }

    void onValueEdited(const char* key, const QVariant& value) override
    {
        VideoEffectPlugin::onValueEdited(key, value);
        emit onValueChanged(getPluginGuid(), "Denoise", value.toBool());
    }
};

#include "Plugin.moc"
