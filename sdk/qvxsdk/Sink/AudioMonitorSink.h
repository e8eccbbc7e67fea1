// Plays a source's audio on the default output, so that the user can monitor it.
//
//     AudioMonitorSink monitor(name, channels, true, true);
//     monitor.createPipeline();  monitor.followClock(source);  monitor.runPipeline();
//     monitor.pushBuffer(buffer);   // from any thread; never waits
//
// With `appsrcMode` false its input is a "proxysink" in place of pushBuffer.
#pragma once
#include "qvxsdk/Pipeline/BasePipeline.h"
#include <qvxsdk/QvxResult.h>

namespace QVXSDK::Sink {

class AudioMonitorSink : public BasePipeline {
public:
    // The audio is 32-bit float at 48000 Hz.
    AudioMonitorSink(const std::string& name, int channels, bool interleaved, bool appsrcMode);
    ~AudioMonitorSink() override { endPipeline(); }

    void setProxySink(GstElement* proxysink); // once the pipeline is created
    void pushBuffer(GstBuffer* buffer);       // the caller keeps ownership

private:
    QvxResult implementPipeline() override;
    GstCaps* createInputCaps() const;

    const int mChannels;
    const bool mInterleaved;
    const bool mAppsrcMode;
    GstElement* mInput = nullptr;
};

} // namespace QVXSDK::Sink
