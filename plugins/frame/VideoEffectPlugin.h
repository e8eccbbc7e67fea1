// The base class of the video effects. A plug-in is a table of values and one function that puts them into
// the SDK's processors; copy plugins/NoiseReductionVideoSetting. Values are stored for each source:
//
//     <root>/<sub>/Video/<device id>/<group>/<key>
//
// An effect that does more than set processors overrides apply() and uses source().callVideo().
#pragma once
#include "plugins/frame/EffectPlugin.h"
#include <qvxsdk/Source/Processor/Video/QvxVideoProcessorParam.h>

class VC_API VideoEffectPlugin : public EffectPlugin {
    Q_OBJECT

public:
    using VideoParam = SourceBinding::VideoParam;
    // Sets the plug-in's own processors and leaves the others alone. It runs on a worker thread.
    using Configure = std::function<void(VideoParam&, const EffectValues&)>;

    // Enables the processor with these values, or disables it.
    static void put(VideoParam& param, const QVXSDK::Source::Processor::QvxVideoProcessor& processor,
                    bool on);

    int getPluginType() const override { return Video; }
    // Stores, shows and applies the switch, and emits nothing.
    void setOnOff(bool on) override;

protected:
    explicit VideoEffectPlugin(const EffectDescription& description, Configure configure = {});

    void apply(const EffectValues& values) override;

private:
    const Configure m_configure;
};
