// One graph's picture and sound for another graph. Each is a pipeline of its own behind a "proxysink" of the
// graph that is read; nothing that the reading graph does can hold that one up.
#pragma once
#include "qvxsdk/Pipeline/AppSrc.h"
#include "qvxsdk/Pipeline/BasePipeline.h"
#include "qvxsdk/Pipeline/GstHelper.h"
#include <qvxsdk/QvxResult.h>

namespace QVXSDK {
class Chain;
}

namespace QVXSDK::Sink {

class GraphSink : public BasePipeline {
public:
    // Once the pipeline is created.
    void setProxySink(GstElement* proxysink) { g_object_set(mInput, "proxysink", proxysink, nullptr); }

protected:
    explicit GraphSink(const std::string& name) : BasePipeline(name, false, false) {}
    GstElement* addAppSink(Chain& chain); // its samples go to deliver()
    virtual void deliver(GstSample* sample) = 0;

    GstElement* mInput = nullptr;
};

// Hands every picture to a callback, in the format, size and rate that the reader wants, as a texture.
class GraphVideoSink : public GraphSink {
public:
    struct Format {
        QvxVideoFormat format;
        QvxResolution size;
        QvxFrameRate rate;
        Graph::QvxGraphicsAPI api;
        QvxVideoFormat input; // of the graph
        bool onBlack;         // the graph's background is transparent, and the format knows no alpha
        bool ignoreAlpha;
    };
    GraphVideoSink(const std::string& name, const Format& format, SampleCallback callback, void* user);
    ~GraphVideoSink() override { destroyPipeline(); }

private:
    int implementPipeline() override;
    void deliver(GstSample* sample) override;

    const Format mFormat;
    const SampleCallback mCallback;
    void* const mUser;
};

// Pushes the sound into an "appsrc" of the reader, which stamps it on arrival and knows its caps from the
// start.
class GraphAudioSink : public GraphSink {
public:
    GraphAudioSink(const std::string& name, int sampleRate, int channels, GstElement* appsrc);
    ~GraphAudioSink() override;

private:
    int implementPipeline() override;
    void deliver(GstSample* sample) override;

    const int mSampleRate;
    const int mChannels;
    GstElement* const mTarget; // our reference
};

} // namespace QVXSDK::Sink
