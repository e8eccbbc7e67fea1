// A graph's outputs to the virtual camera and the virtual microphone.
//
//     video tee ! queue ! d3d11sharedsink                                   each client scales for itself
//     audio tee ! queue ! audioconvert ! audioresample ! qvxvirtualaudiosink
//
// A slow or failing sink affects nothing else. Sinks added before the graph runs start with it. Operations
// require the graph's lock.
#pragma once
#include "qvxsdk/Pipeline/Chain.h"
#include <functional>
#include <map>
#include <qvxsdk/QvxResult.h>

namespace QVXSDK::Graph {

class GraphImpl;

class GraphVirtualSinks {
public:
    enum Kind { Video, Audio };

    // `nextSinkId` is shared with the graph's other sinks.
    GraphVirtualSinks(const GraphImpl& graph, int& nextSinkId) : mGraph(graph), mNextSinkId(nextSinkId) {}

    QvxResult addVideo(const char* deviceId, int& sinkId);
    QvxResult addAudio(const char* deviceId, int& sinkId);
    // When this returns, the device is free for another graph.
    QvxResult remove(Kind kind, int sinkId);
    void release(); // before the pipeline is destroyed

private:
    struct Branch {
        Kind kind;
        GstElement* bin;
    };
    // `build` adds the elements and returns the sink, or null.
    QvxResult add(Kind kind, const std::function<GstElement*(Chain&)>& build, int& sinkId);

    const GraphImpl& mGraph;
    int& mNextSinkId;
    std::map<int, Branch> mBranches;
};

} // namespace QVXSDK::Graph
