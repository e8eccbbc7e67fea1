// The view that a source has of its own graph and of other graphs. Sources include this, never GraphImpl.h.
//
// Unless noted otherwise, a source calls it on the thread that the graph called the source on, with the
// graph's lock held. Nothing takes the locks of two graphs at once.
#pragma once
#include "qvxsdk/DataFlow/Feed.h"
#include "qvxsdk/Graph/SourceReferences.h"
#include "qvxsdk/Pipeline/CallbackQueue.h"
#include <gst/gst.h>
#include <mutex>
#include <qvxsdk/Graph/QvxGraphParam.h>
#include <qvxsdk/QvxFormat.h>
#include <string>

namespace QVXSDK::Source {
class BaseSource;
}

namespace QVXSDK::Graph {

class QvxGraph;

class GraphAccess {
public:
    // Returns the implementation of a graph, or null when that graph no longer exists.
    static GraphAccess* of(const QvxGraph* graph);
    static bool isGraphAlive(const QvxGraph* graph);
    // Looks for an audio capture source of this device that some graph has and that must not be opened twice.
    // `use` may call operations of that graph's references; the graph cannot be destroyed meanwhile.
    using UseSource = std::function<void(SourceReferences& references, int sourceId)>;
    static bool findNotToUseAudioSource(const std::string& deviceId, const UseSource& use);

    virtual std::mutex& getGraphLock() = 0;
    virtual const QvxVideoGraphFeature& getVideoFeature() const = 0;
    virtual CallbackQueue& getCallbacks() = 0;
    virtual void addHDRMetadataToCaps(GstCaps* caps) = 0;

    // Returns null for an unknown id. Requires the graph's lock.
    virtual Source::BaseSource* findSource(int sourceId) = 0;

    // The mixed output and the demand for it. These need no lock.
    virtual const DataFlow::Feed& getVideoFeed() const = 0;
    virtual const DataFlow::Feed& getAudioFeed() const = 0;

    // The capture sources of this graph, for sources in any graph. Needs no lock.
    virtual SourceReferences& getReferences() = 0;

protected:
    ~GraphAccess() = default;
};

} // namespace QVXSDK::Graph
