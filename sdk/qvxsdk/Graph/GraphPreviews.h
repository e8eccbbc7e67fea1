// A graph's video in native windows of the host: the graph's own preview, and those that are added later.
//
//     video tee ! queue ! [HDR to SDR ! tee ! queue] ! own sink      added previews branch from the last tee
//
// The graph's own preview is a thumbnail while its window is small: it then shows, and demands, only a few
// frames a second. All previews reduce their frame rate while a mixer is overloaded, and a failing preview
// affects nothing else. Operations require the graph's lock.
#pragma once
#include "platform/tasks/queue.h"
#include "qvxsdk/Graph/GraphAccess.h"
#include "qvxsdk/Graph/VideoStage.h"
#include <map>
#include <qvxsdk/QvxResult.h>

namespace QVXSDK::Graph {

class GraphPreviews {
public:
    // `nextSinkId` is shared with the graph's other sinks.
    GraphPreviews(GraphAccess& graph, VideoStage& video, int& nextSinkId);

    // Adds the own preview's branch to the video tee. Every later branch counts as demand.
    QvxResult create(GstElement* pipeline);
    void release(); // before the pipeline is destroyed

    QvxResult setRendering(bool on); // of the own preview; kept across release and create
    QvxResult add(std::uint64_t windowHandle, int& previewId);
    QvxResult remove(int previewId);
    void setMaxLuminance(int nits);

private:
    class Throttle;

    GstElement* addSink(Chain& chain, std::uint64_t windowHandle) const;
    GstElement* createToneMapper() const;
    void followDisplayHDR();
    void setDisplayHDR(bool hdr);

    GraphAccess& mGraph;
    VideoStage& mVideo;
    int& mNextSinkId;
    bool mRendering = false;

    // Null unless created.
    GstElement* mPipeline = nullptr;
    GstElement* mOwnSink = nullptr;
    std::shared_ptr<Throttle> mOwnThrottle;
    GstElement* mHDRQueue = nullptr; // these three on HDR graphs only
    GstElement* mToneMapper = nullptr;
    GstElement* mSDRTee = nullptr;

    struct Preview {
        GstElement* bin;
        GstElement* sink;
    };
    std::map<int, Preview> mPreviews;
    std::unique_ptr<vc::tasks::Queue> mDisposal; // stopping a window sink takes up to 80 ms
};

} // namespace QVXSDK::Graph
