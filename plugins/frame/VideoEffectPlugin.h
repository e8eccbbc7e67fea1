// The base class of the video effects. A plug-in is a table of values and one function that puts them into
// the SDK's processors; copy plugins/NoiseReductionVideoSetting. Values are stored for each source:
//
//     <root>/<sub>/Video/<device id>/<group>/<key>
//
// An effect that does more than set processors overrides apply() and passes reportResult() to source(). If it
// could not be started, its page shows it as off and says so; the next change tries again.
#pragma once
#include "plugins/frame/EffectPlugin.h"
#include <QSet>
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
    // For a change of the current source, which may be another one when the result arrives.
    SourceBinding::Done reportResult();
    bool hasFailed() const override { return m_failed.contains(source().deviceId); }

private:
    void setFailed(const QString& deviceId, bool failed);

    const Configure m_configure;
    QSet<QString> m_failed; // the cameras on which the effect could not be started
};
