// Plays the sound of a source on the default output, so that the user hears what a microphone hears.
//
//     AudioMonitorSink monitor(name, channels, true, true);
//     monitor.createPipeline();  monitor.followClock(source);  monitor.runPipeline();
//     monitor.pushBuffer(buffer);   // from any thread; never waits
//
// With `appsrcMode` false its input is a "proxysink" in place of pushBuffer.
#pragma once
#include "qvxsdk/Pipeline/BasePipeline.h"

namespace QVXSDK::Sink {

class AudioMonitorSink : public BasePipeline {
public:
    // The sound is 32-bit float at 48000 Hz.
    AudioMonitorSink(const std::string& name, int channels, bool interleaved, bool appsrcMode);
    ~AudioMonitorSink() override { destroyPipeline(); }

    void setProxySink(GstElement* proxysink); // once the pipeline is created
    void pushBuffer(GstBuffer* buffer);       // stays the caller's

private:
    int implementPipeline() override;
    GstCaps* createInputCaps() const;

    const int mChannels;
    const bool mInterleaved;
    const bool mAppsrcMode;
    GstElement* mInput = nullptr;
};

} // namespace QVXSDK::Sink
