// The "appsrc" elements through which a graph reads another graph. An input outlives its graph source, so
// that a host can switch scenes by removing one source and adding the next, and outputs see one unbroken
// stream.
//
// Operations require the graph's lock. Attach a feed only while the appsrc is playing.
#pragma once
#include "platform/gst/ptr.h"
#include "platform/tasks/queue.h"
#include "qvxsdk/DataFlow/Feed.h"
#include <deque>
#include <optional>

namespace QVXSDK::Graph {

class GraphVideoInput {
public:
    // `demand` is that of the receiving graph. With `repeat`, the input repeats the last frame whenever there
    // is no feed or the feed stalls; the repeats carry GST_BUFFER_FLAG_DROPPABLE. A mixer needs none.
    GraphVideoInput(GstElement* appsrc, const DataFlow::Demand& demand, bool repeat);

    void attach(const DataFlow::Feed& feed);
    void detach();

private:
    void onSample(GstSample* sample, GstClockTime latency);
    void onDemand(DataFlow::Demand::Level level);
    void watchForStall();
    void repeatUntil(GstClockTime time);

    GstElement* const mAppSrc;
    const DataFlow::Demand mDemand;

    std::mutex mLock; // guards the members up to mWorker
    GstPtr<GstSample> mLast;
    GstClockTime mNextTime = 0; // the end of the last frame that was pushed
    GstClockTime mLastArrival = 0;
    bool mSwitching = false; // from detach until the next feed delivers
    bool mWatching = false;

    vc::tasks::Queue mWorker;
    DataFlow::Connection mDemandObserver;
    std::optional<DataFlow::FeedReader> mReader;
};

// A feed that was idle has no audio from before it is attached. A detached feed therefore keeps playing for a
// moment, and the input fades from one to the next when both have audio. Two scenes capture the same device
// up to a millisecond apart, so a cut would click.
class GraphAudioInput {
public:
    GraphAudioInput(GstElement* appsrc, const DataFlow::Demand& demand, int sampleRate, int channels);

    bool accepts(int sampleRate, int channels) const { return sampleRate == mRate && channels == mChannels; }
    void attach(const DataFlow::Feed& feed);
    void detach();

private:
    // What one feed contributes.
    struct Take {
        GstClockTime start = GST_CLOCK_TIME_NONE;
        std::deque<GstPtr<GstSample>> pending;
    };
    void onSample(Take& take, GstSample* sample, GstClockTime latency);
    void playTakes();
    void push(GstSample* sample);
    bool fade(GstBuffer* buffer, GstCaps* caps);

    GstElement* const mAppSrc;
    const DataFlow::Demand mDemand;
    const int mRate, mChannels;

    std::mutex mLock;                         // guards the members up to mWorker
    std::deque<std::shared_ptr<Take>> mTakes; // the first one is playing
    GstClockTime mNextTime = 0;               // the end of the last buffer that was pushed
    GstPtr<GstSample> mFading;                // what the previous feed has after that buffer
    std::size_t mFaded = 0;                   // how many of its samples have been mixed in

    vc::tasks::Queue mWorker; // its tasks own the readers of detached feeds
    std::shared_ptr<Take> mAttachedTake;
    std::shared_ptr<DataFlow::FeedReader> mReader;
};

} // namespace QVXSDK::Graph
