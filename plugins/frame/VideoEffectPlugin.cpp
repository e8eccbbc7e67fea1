#include "plugins/frame/VideoEffectPlugin.h"
#include "plugins/frame/ProcessorSwitch.h"

VideoEffectPlugin::VideoEffectPlugin(const EffectDescription& description, Configure configure)
    : EffectPlugin(description, "Video"), m_configure(std::move(configure))
{
}

void VideoEffectPlugin::put(VideoParam& param, const QVXSDK::Source::Processor::QvxVideoProcessor& processor,
                            bool on)
{
    putProcessor(param, processor, on);
}

void VideoEffectPlugin::setOnOff(bool on)
{
    EffectValues next = values();
    next.set(description().table.front().key, on);
    change(next);
}

void VideoEffectPlugin::apply(const EffectValues& values)
{
    if (m_configure)
        source().editVideo([configure = m_configure, values](VideoParam& param) { configure(param, values); },
                           this, reportResult());
}

SourceBinding::Done VideoEffectPlugin::reportResult()
{
    const QString id = source().deviceId;
    setFailed(id, false);
    return [this, id, on = values().isOn()](QVXSDK::QvxResult result) {
        setFailed(id, on && result != QVXSDK::SUCCESS);
    };
}

void VideoEffectPlugin::setFailed(const QString& deviceId, bool failed)
{
    if (failed == m_failed.contains(deviceId)) return;
    if (failed)
        m_failed.insert(deviceId);
    else
        m_failed.remove(deviceId);
    showValues();
}
