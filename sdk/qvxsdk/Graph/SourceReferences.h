// The capture sources of one graph, as sources in any graph may use them.
//
// Two graphs may reference each other's cameras, and each caller holds its own graph's lock, so nothing here
// waits for this graph's lock. Lookups use a table with a short lock of its own; changes to a source are made
// shortly afterwards on the graph's callback thread. Unknown source ids are ignored.
#pragma once
#include "platform/gst/ptr.h"
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <qvxsdk/Source/QvxSourceProperty.h>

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
    std::optional<Description> findNewestAudio() const;

    // Feed a source to a reference source; `reference` is the key for releasing it.
    void addProxy(int sourceId, const void* reference, GstElement* proxysrc);
    void release(int sourceId, const void* reference);

private:
    using Task = std::function<void(Source::BaseSource&)>;

    void post(int sourceId, Task task);

    GraphAccess& mGraph;
    mutable std::mutex mLock; // taken last, and only for the table
    std::map<int, Description> mPublished;
};

} // namespace QVXSDK::Graph
