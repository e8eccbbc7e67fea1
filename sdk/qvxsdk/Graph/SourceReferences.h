// The capture sources of one graph, as sources in any graph may use them.
//
// Two graphs may reference each other's cameras, and each caller holds its own graph's lock, so nothing here
// waits for this graph's lock. Lookups use a table with a short lock of its own; changes to a source are made
// shortly afterwards on the graph's callback thread. Unknown source ids are ignored.
#pragma once
#include "platform/gst/ptr.h"
#include "qvxsdk/Pipeline/AppSrc.h"
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <qvxsdk/Source/QvxSourceProperty.h>
#include <vector>

namespace QVXSDK::Source {
class BaseSource;
}

namespace QVXSDK::Graph {

class GraphAccess;

class SourceReferences {
public:
    struct Description {
        Source::QvxSourceType type;
        GstPtr<GstCaps> caps; // may be null
    };

    explicit SourceReferences(GraphAccess& graph) : mGraph(graph) {}

    // For the graph: a source is published while it runs.
    void publish(int sourceId, const Source::BaseSource& source);
    void withdraw(int sourceId);
    std::optional<Description> find(int sourceId) const;

    // Feed a source to a reference source; `reference` is the key for releasing it.
    void addProxy(int sourceId, const void* reference, GstElement* proxysrc);
    void addSampleCallback(int sourceId, const void* reference, SampleCallback callback, void* user);
    // No callback runs after this returns.
    void release(int sourceId, const void* reference);

    // Feed an audio source to the video source of the same device.
    void attachAppSink(int sourceId, SampleCallback callback, void* user);
    void releaseAppSink(int sourceId);

private:
    class Gate;
    using Task = std::function<void(Source::BaseSource&)>;

    void post(int sourceId, Task task);
    Gate* addGate(int sourceId, const void* reference, SampleCallback callback, void* user);
    void closeGate(int sourceId, const void* reference, Task release);

    GraphAccess& mGraph;
    mutable std::mutex mLock; // taken last, and only for the tables
    std::map<int, Description> mPublished;
    std::map<std::pair<int, const void*>, std::shared_ptr<Gate>> mGates;
    std::vector<std::shared_ptr<Gate>> mClosedGates; // until their sources have stopped calling them
};

} // namespace QVXSDK::Graph
