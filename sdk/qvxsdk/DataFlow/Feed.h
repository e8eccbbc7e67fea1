// A graph's mixed video or audio, for other graphs. All graphs share one running time, so samples keep their
// timestamps. Reading a feed takes no graph's lock, and a feed may outlive its graph.
#pragma once
#include "qvxsdk/DataFlow/Demand.h"

namespace QVXSDK::DataFlow {

struct Feed {
    // Called on the mixer's thread; must not block. `latency` is the most by which a sample can be late.
    using Samples = Signal<GstSample*, GstClockTime /* latency */>;

    // Publishes every buffer that leaves the pad.
    void publishFrom(GstPad* pad, GstClockTime (*getLatency)(GstPad* pad)) const;

    Demand demand;
    Samples samples;
};

// Reads a feed while there is demand downstream, and passes that demand on to the feed's graph.
class FeedReader {
public:
    FeedReader(const Feed& feed, const Demand& downstream, Feed::Samples::Listener listener);

private:
    Connection mSamples;
    Demand::Claim mClaim;
    Connection mObserver;
};

} // namespace QVXSDK::DataFlow
