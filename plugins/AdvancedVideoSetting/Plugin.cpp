// The exposure, colour and lens controls of a camera. Its field of view belongs to the AI framing while that
// is on.
#include "Doldraven/Interface/PluginIds.h"
#include "plugins/camera/CameraSettingsPlugin.h"

using namespace QVXSDK::Device::Controller;

namespace {

const QList<CameraControl> controls{
    {.setting = DEVICE_SETTING_POWER_LINE_FREQUENCY,
     .labelId = "LAB_ADJUST_POWERLIGHT",
     .levelKey = "PowerLineFrequencyLevel",
     .property = "PowerLineFrequencyCurrentIndex",
     .entryIds = {"LAB_POWERLIGHT_OFF", "50Hz", "60Hz"}},
    {.setting = DEVICE_SETTING_ZOOM,
     .labelId = "LAB_ADJUST_ZOOM",
     .levelKey = "ZoomLevel",
     .automaticKey = "AutoZoomOnOff",
     .property = "EnableAutoZoom",
     .scale = CameraControl::FieldOfView,
     .lockedTextId = "LAB_ZOOM_TIP",
     .enablesPage = false},
    {.setting = DEVICE_SETTING_BACKLIGHT_COMPENSATION,
     .labelId = "LAB_ADJUST_BACKLIGHT_BALANCE",
     .levelKey = "BacklightLevel",
     .automaticKey = "AutoBacklightOnOff",
     .property = "EnableBacklight",
     .scale = CameraControl::Raw},
    {.setting = DEVICE_SETTING_EXPOSURE,
     .labelId = "LAB_ADJUST_EXPOSURE",
     .levelKey = "ExposureLevel",
     .automaticKey = "AutoExposureOnOff",
     .property = "EnableAutoExposure"},
    {.setting = DEVICE_SETTING_WHITE_BALANCE,
     .labelId = "LAB_ADJUST_WHITE_BALANCE",
     .levelKey = "WhiteBalanceLevel",
     .automaticKey = "AutoWhiteBalanceOnOff",
     .property = "EnableAutoWhiteBalance"},
    {.setting = DEVICE_SETTING_GAMMA,
     .labelId = "LAB_ADJUST_GAMMA",
     .levelKey = "GammaLevel",
     .automaticKey = "AutoGammaOnOff",
     .property = "EnableAutoGamma"},
};
const QList<EffectValue> table = CameraSettingsPlugin::tableOf(controls);

const EffectDescription page{
    PluginId::AdvancedControls, "LAB_ADJUST_ADVANCED", nullptr, "PluginAdvancedVideoSetting", nullptr, table};

} // namespace

class Plugin : public CameraSettingsPlugin {
    Q_OBJECT
    Q_PLUGIN_METADATA(IID IPluginInterface_iid)

public:
    Plugin() : CameraSettingsPlugin(page, controls) {}

    void slotConflictProperty(const QString& property, bool on) override
    {
        if (property != "AutoFraming") return;
        m_isFraming = on;
        showValues();
    }

protected:
    void connectTo(const QVXSDK::Device::QvxVideoSourceDevice* device) override
    {
        m_isFraming = false; // until the host reports otherwise of this camera
        CameraSettingsPlugin::connectTo(device);
    }

    bool isLocked(const CameraControl& control) const override
    {
        return m_isFraming && control.setting == DEVICE_SETTING_ZOOM;
    }

    QString deviceName() const override
    {
        const auto record = source().settings("Video");
        return record ? record->get("CustomName", QString()) : QString();
    }

private:
    bool m_isFraming = false;
};

#include "Plugin.moc"
