// Enlarges a camera's frames to the size of the canvas and sharpens their edges.
#include "Doldraven/Interface/PluginIds.h"
#include "Doldraven/Manager/Device/DeviceInfoController.h"
#include "platform/sysinfo/engines.h"
#include "plugins/SuperResolutionVideo/SuperResolutionPanel.h"
#include "plugins/frame/VideoEffectPlugin.h"
#include <qvxsdk/qvxsdk.h>

using QVXSDK::Source::Processor::Video::QvxSuperResolutionVideoProcessor;
using namespace SuperResolution;

namespace {

const bool needsRtx = !vc::sysinfo::hasBuiltIn(vc::sysinfo::Engine::SuperResolution);

const EffectDescription effect{PluginId::SuperResolution,
                               needsRtx ? "LAB_RTX_VSR" : "LAB_SUPER_RESOLUTION",
                               "LAB_SUPER_RESOLUTION_I",
                               "PluginSuperResVideo",
                               nullptr,
                               SuperResolution::table,
                               "1.0.0.1"};

} // namespace

class Plugin : public VideoEffectPlugin {
    Q_OBJECT
    Q_PLUGIN_METADATA(IID IPluginInterface_iid)

public:
    Plugin() : VideoEffectPlugin(effect)
    {
        if (!needsRtx) return;
        m_rtx.emplace();
        connect(&*m_rtx, &RtxCapabilityChecker::detailedCheckCompleted, this, [this] { showValues(); });
        m_rtx->videoCheckDetailedAsync();
    }

    bool isDeferredOnSceneSwitch() const override { return true; }

    void slotDeviceInfoChanged(std::shared_ptr<const DeviceInfoController> info) override
    {
        m_isDeviceSupported = info && info->flag("SupportRtxSuperRes");
    }

    bool setSourceResolution(int width, int height) override
    {
        if (width <= 0 || height <= 0) return false;
        m_frame = {width, height};
        return true;
    }

protected:
    void fillPanel(EffectPanel& panel) override
    {
        SuperResolution::fillPanel(panel, m_rtx ? &*m_rtx : nullptr, [this] {
            return State{support(), isUpscaled(m_frame, canvas())};
        });
    }

    // Unlike in the other effects, this switches off.
    void restoreDefaults() override { change(EffectValues(SuperResolution::table)); }

    void apply(const EffectValues& values) override
    {
        QvxSuperResolutionVideoProcessor processor;
        processor.qualityLevel = values.integer(Level);
        // With the camera's own aspect ratio, or whatever shows the camera by itself would distort it.
        const QSize size = m_frame.scaled(canvas(), Qt::KeepAspectRatio);
        processor.outputWidth = size.width();
        processor.outputHeight = size.height();
        const bool on = values.isOn() && isUpscaled(m_frame, canvas());
        const auto isSwitched = std::make_shared<bool>();
        source().editVideo(
            [=](VideoParam& param) {
                *isSwitched = param.isProcessorEnabled(processor.type) != on;
                put(param, processor, on);
            },
            this,
            [=, this, report = reportResult()](QVXSDK::QvxResult result) {
                report(result);
                // The host takes this as a notice that the size of the camera's frames has changed.
                if (result == QVXSDK::SUCCESS && *isSwitched) emit onStateChanged(getPluginGuid(), true);
            });
    }

private:
    Support support() const
    {
        if (!m_isDeviceSupported) return Support::NoDevice;
        return m_rtx ? supportOf(m_rtx->lastDetailedResult()) : Support::Usable;
    }

    // Empty without a graph.
    QSize canvas() const
    {
        const auto graph = source().graph.lock();
        if (!graph) return {};
        const auto& mixer = graph->api().getGraphFeature().mVideo.mValue.mMixer.mValue;
        return {mixer.mResolution.mWidth, mixer.mResolution.mHeight};
    }

    std::optional<RtxCapabilityChecker> m_rtx; // only for NVIDIA's engine
    bool m_isDeviceSupported = false;
    QSize m_frame;
};

#include "Plugin.moc"
