// The audio part of a graph's main pipeline, up to the tee that all consumers branch from:
//
//     silence, (source ! convert ! valve)… ! audiomixer ! tee ! fakesink      with a mixer
//     source ! valve ! tee ! fakesink                                         otherwise; the newest source
//
// The tee outlives the sources. Silence and mixer wake up a hundred times a second, so they exist only while
// there is demand for the graph's audio. A claim therefore starts or joins threads: never change one, or
// request or release a branch of the tee, on a streaming thread of the graph.
//
// Operations require the graph's lock; demand changes from any thread without it.
#pragma once
#include "platform/gst/ptr.h"
#include "qvxsdk/DataFlow/Feed.h"
#include "qvxsdk/Pipeline/Chain.h"
#include <qvxsdk/Graph/QvxGraphParam.h>
#include <qvxsdk/QvxResult.h>

namespace QVXSDK::Graph {

class AudioStage {
public:
    explicit AudioStage(const QvxGraphFeature& feature);

    QvxResult create(GstElement* pipeline);
    void setRunning(bool running); // true only while the pipeline is playing
    void release();                // before the pipeline is destroyed

    GstElement* getTee() const { return mTee; } // null unless created
    const DataFlow::Feed& getFeed() const { return mFeed; }

    // Completes a source's chain, whose last element then identifies the input.
    QvxResult link(Chain& chain, int channels);
    // Call this before the chain is dropped. An unknown input is ignored.
    void unlink(GstElement* input);

    // Applies the feature's latency after it has changed.
    void applyLatency();

private:
    GstCaps* createCaps() const;
    void update();
    bool startMixer();
    void stopMixer();
    void setSilenceBlock(bool hasInputs);
    void connect(GstElement* input);
    void disconnect(GstElement* input);

    const QvxGraphFeature& mFeature;
    const DataFlow::Feed mFeed;
    GstElement* mTee = nullptr;

    std::mutex mLock; // guards what follows
    GstElement* mPipeline = nullptr;
    GstClockTime mLatency = 0;
    bool mRunning = false, mDemanded = false;
    std::vector<GstElement*> mInputs; // the valves
    std::vector<GstElement*> mMixerElements;
    GstElement* mMixer = nullptr;
    // In samples. The streaming thread of the silence reads it.
    const std::shared_ptr<std::atomic<int>> mSilenceBlock = std::make_shared<std::atomic<int>>();

    const DataFlow::Connection mDemandObserver; // last: it is called at once
};

} // namespace QVXSDK::Graph
