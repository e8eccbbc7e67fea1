// Chooses the brightness that becomes white where the HDR signal of a capture card is shown without HDR.
#include "Doldraven/Interface/PluginIds.h"
#include "Doldraven/Manager/Device/DeviceInfoController.h"
#include "plugins/frame/EffectPanel.h"
#include "plugins/frame/VideoEffectPlugin.h"
#include <qvxsdk/qvxsdk.h>

using namespace QVXSDK;

namespace {

constexpr char OnOff[] = "OnOff", Luminance[] = "HdrToneMapping";

const EffectValue table[] = {
    {OnOff, OnOff, true}, // off stands for the initial luminance; the panel has no control for it
    {Luminance, Luminance, 3000, 100, 10000, {"LAB_HDR_BRIGHTNESS", "nits"}},
};

const EffectDescription effect{PluginId::HdrToneMapping,
                               "LAB_TAB_HDR_TONE_MAPPING",
                               "LAB_HDR_TONE_MAPPING_I",
                               "HdrToneMapping",
                               nullptr,
                               table};

// The camera keeps the value while its signal is not HDR.
QvxResult setLuminance(const SourceBinding::VideoController& camera, int luminance)
{
    QvxFeature<Graph::HDR::QvxHDRToneMapping> toneMapping;
    if (const QvxResult result = camera.getHDR2SDR(toneMapping); result != SUCCESS) return result;
    if (toneMapping.mValue.mMaxLuminance == luminance) return SUCCESS;
    toneMapping.mValue.mMaxLuminance = luminance;
    return toneMapping.mEnabled ? camera.setToneMapping(toneMapping.mValue) : camera.setHDR2SDR(toneMapping);
}

} // namespace

class Plugin : public VideoEffectPlugin {
    Q_OBJECT
    Q_PLUGIN_METADATA(IID IPluginInterface_iid)

public:
    Plugin() : VideoEffectPlugin(effect) {}

    void slotDeviceChanged(const PluginGraph& graph, const QString& devicePath, const QString& deviceId,
                           int sourceId) override
    {
        VideoEffectPlugin::slotDeviceChanged(graph, devicePath, deviceId, sourceId);
        m_isHdr = false; // until the host tells the state of this device
    }
    void slotDeviceInfoChanged(std::shared_ptr<const DeviceInfoController> info) override
    {
        m_device = std::move(info);
    }
    // The host applies only the effects that are available, but this signal can become HDR at any time.
    void slotSourceInfoChange(const QString&, const Device::Controller::QvxDeviceStateInfo& state) override
    {
        m_isHdr = state.dynamicRange == Device::Controller::DYNAMIC_RANGE_HDR;
        if (valueGroup()) apply(values());
    }

    bool isFunctionEnabled() const override { return m_isHdr && isConvertedToSdr(); }
    bool getOnOff() const override { return m_isForcedOn || values().isOn(); }
    bool setForeceOpenModeOnOff(bool on) override
    {
        m_isForcedOn = on;
        return true;
    }

protected:
    void fillPanel(EffectPanel& panel) override
    {
        panel.addSlider(table[1]);
        panel.addNote("LAB_HDR_BRIGHTNESS_I");
    }

    void apply(const EffectValues& values) override
    {
        const int luminance = (getOnOff() ? values : EffectValues(table)).integer(Luminance);
        source().callVideo([luminance](const auto& camera) { return setLuminance(camera, luminance); }, this,
                           [](QvxResult) {});
    }

private:
    // Only 10-bit video is converted here, and not where the scene records HDR. The camera itself cannot tell
    // yet when the host asks, because it follows the signal on the graph's worker.
    bool isConvertedToSdr() const
    {
        const auto graph = source().graph.lock();
        const auto record = source().settings("Video");
        if (!graph || !record || record->get("LastFormat", 0) != VIDEO_FORMAT_P010) return false;
        const bool isHdrScene = graph->api().getGraphFeature().mVideo.mValue.mHDR.mEnabled;
        return !(isHdrScene && m_device && m_device->bSupportHdrRecord);
    }

    std::shared_ptr<const DeviceInfoController> m_device;
    bool m_isHdr = false;
    bool m_isForcedOn = false;
};

#include "Plugin.moc"
