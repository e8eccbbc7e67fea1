// The basic picture controls of a camera.
#include "Doldraven/Interface/PluginIds.h"
#include "plugins/camera/CameraSettingsPlugin.h"

using namespace QVXSDK::Device::Controller;

namespace {

CameraControl row(QvxDeviceSetting setting, const char* labelId, const char* key)
{
    // Without brightness the page is not offered.
    return {.setting = setting,
            .labelId = labelId,
            .levelKey = key,
            .enablesPage = setting == DEVICE_SETTING_BRIGHTNESS};
}

const QList<CameraControl> controls{
    row(DEVICE_SETTING_BRIGHTNESS, "LAB_ADJUST_BRIGHTNESS", "Brightness"),
    row(DEVICE_SETTING_CONTRAST, "LAB_ADJUST_CONTRAST", "Contrast"),
    row(DEVICE_SETTING_HUE, "LAB_ADJUST_HUE", "Hue"),
    row(DEVICE_SETTING_SATURATION, "LAB_ADJUST_SATURATION", "Saturation"),
    row(DEVICE_SETTING_SHARPNESS, "LAB_ADJUST_SHARPNESS", "Sharpness"),
};
const QList<EffectValue> table = CameraSettingsPlugin::tableOf(controls);

const EffectDescription page{
    PluginId::BasicControls, "LAB_ADJUST_BASIC", nullptr, "PluginNormalVideoSetting", nullptr, table};

} // namespace

class Plugin : public CameraSettingsPlugin {
    Q_OBJECT
    Q_PLUGIN_METADATA(IID IPluginInterface_iid)

public:
    Plugin() : CameraSettingsPlugin(page, controls) {}
};

#include "Plugin.moc"
