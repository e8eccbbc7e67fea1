// The view that a source has of its own graph and of other graphs. Sources include this, never GraphImpl.h.
//
// Unless noted otherwise, a source calls it on the thread that the graph called the source on, with the
// graph's lock held. The locks of two graphs are taken in one order only: the receiving graph first, then
// the one that it reads.
#pragma once
#include "qvxsdk/Pipeline/AppSrc.h"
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
    // Finds an audio capture source of this device that runs in some graph and must not be opened twice.
    static bool findNotToUseAudioSource(const std::string& deviceId, GraphAccess*& graph, int& sourceId);

    virtual std::string getGraphName() const = 0;
    virtual std::mutex& getGraphLock() = 0;
    virtual const QvxVideoGraphFeature& getVideoFeature() const = 0;
    virtual CallbackQueue& getCallbacks() = 0;
    virtual void addHDRMetadataToCaps(GstCaps* caps) = 0;

    // Returns null for an unknown id. Requires the graph's lock.
    virtual Source::BaseSource* findSource(int sourceId) = 0;

    // Feed the mixed output to another graph. These take this graph's own lock and return
    // INVALID_PARAMETER if the two graphs would form a cycle.
    virtual int addGraphVideoSink(QvxVideoFormat format, QvxResolution& size, QvxFrameRate& rate,
                                  SampleCallback callback, void* user, int& sinkId) = 0;
    virtual int addGraphAudioSink(GstElement* appsrc, int& sinkId) = 0;
    virtual int removeGraphVideoSink(int sinkId) = 0;
    virtual int removeGraphAudioSink(int sinkId) = 0;

    // Feed one capture source to a reference source in any graph. Unknown ids are ignored; `reference` is
    // the key for releasing it.
    virtual void addReferenceProxy(int sourceId, const void* reference, GstElement* proxysrc) = 0;
    virtual void addReferenceSampleCallback(int sourceId, const void* reference, SampleCallback callback,
                                            void* user) = 0;
    virtual void releaseReferenceSource(int sourceId, const void* reference) = 0;

    // Feed an audio source to the video source of the same device.
    virtual void attachSourceAppSink(int sourceId, SampleCallback callback, void* user) = 0;
    virtual void releaseSourceAppSink(int sourceId) = 0;

protected:
    ~GraphAccess() = default;
};

} // namespace QVXSDK::Graph
