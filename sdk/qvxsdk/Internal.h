// What the graph and its sources know of each other, and nothing more: a graph creates, links and
// removes any source through BaseSource; a source reaches its own graph and others through GraphAccess.
// Neither includes the other's headers.
//
// Unless said otherwise, the graph calls a source with its graph lock held, and a source calls
// GraphAccess on the thread that the graph called it on. Locks of two graphs are taken in one order
// only: the receiving graph first, then the one it reads.
#pragma once
#include "qvxsdk/BasePipeline.h"
#include "qvxsdk/CallbackQueue.h"
#include <chrono>
#include <functional>
#include <gst/gst.h>
#include <mutex>
#include <qvxsdk/Graph/QvxGraphParam.h>
#include <qvxsdk/QvxFormat.h>
#include <qvxsdk/QvxImage.h>
#include <qvxsdk/QvxMediaInfo.h>
#include <qvxsdk/QvxResult.h>
#include <qvxsdk/Source/QvxSourceProperty.h>
#include <string>

namespace QVXSDK::Graph {
class QvxGraph;
}
namespace QVXSDK::Source::Controller {
class QvxSourceController;
}

namespace QVXSDK {

// Called on streaming threads. The sample stays the caller's.
using SampleCallback = void (*)(GstSample* sample, void* user);

namespace Source {
class BaseSource;
}

namespace Graph {

class GraphAccess {
public:
    // The implementation behind a graph that a property names; null when that graph no longer exists.
    static GraphAccess* of(const QvxGraph* graph);
    static bool isGraphAlive(const QvxGraph* graph);
    // An audio capture source of this device that runs in some graph and must not be opened twice.
    static bool findNotToUseAudioSource(const std::string& deviceId, GraphAccess*& graph, int& sourceId);

    virtual std::string getGraphName() const = 0;
    virtual std::mutex& getGraphLock() = 0;
    virtual const QvxVideoGraphFeature& getVideoFeature() const = 0;
    virtual CallbackQueue& getCallbacks() = 0;
    virtual void addHDRMetadataToCaps(GstCaps* caps) = 0;

    // The source behind an id, or null. Only with the graph's lock held.
    virtual Source::BaseSource* findSource(int sourceId) = 0;

    // The mixed output for another graph. These take this graph's own lock. -10 where the two graphs
    // would show each other.
    virtual int addGraphVideoSink(QvxVideoFormat format, QvxResolution& size, QvxFrameRate& rate,
                                  SampleCallback callback, void* user, int& sinkId) = 0;
    virtual int addGraphAudioSink(GstElement* appsrc, int& sinkId) = 0;
    virtual int removeGraphVideoSink(int sinkId) = 0;
    virtual int removeGraphAudioSink(int sinkId) = 0;

    // One capture source of this graph for a reference in another (or this) graph; unknown ids do nothing.
    // `reference` is the key under which it is released.
    virtual void addReferenceProxy(int sourceId, const void* reference, GstElement* proxysrc) = 0;
    virtual void addReferenceSampleCallback(int sourceId, const void* reference, SampleCallback callback,
                                            void* user) = 0;
    virtual void releaseReferenceSource(int sourceId, const void* reference) = 0;

    // The sound of an audio source for a video source of the same device.
    virtual void attachSourceAppSink(int sourceId, SampleCallback callback, void* user) = 0;
    virtual void releaseSourceAppSink(int sourceId) = 0;

protected:
    ~GraphAccess() = default;
};

} // namespace Graph

namespace Source {

// Handlers of an appsrc's "need-data" and "enough-data" for whoever feeds one; `user` is a bool*.
void onAppSrcNeedData(GstElement* appsrc, guint length, gpointer user);
void onAppSrcEnoughData(GstElement* appsrc, gpointer user);

// The rest of an operation that takes longer than a lock may be held: call it without the graph's lock. It
// needs neither the source nor the graph.
using Unlocked = std::function<int()>;

// A source with a picture: frame-rate reports and snapshots.
class VisualSource {
public:
    virtual QvxFeature<QvxSourceFPS> getFPSInfo() const = 0;
    virtual int setFPSInfo(const QvxFeature<QvxSourceFPS>& info) = 0;
    virtual Unlocked takeSnapshot(const QvxImageFormat& format, const wchar_t* path) = 0;

protected:
    ~VisualSource() = default;
};

// A source is a pipeline of its own that ends in a "proxysink"; the graph reads it through a "proxysrc".
class BaseSource : public BasePipeline {
public:
    using BasePipeline::BasePipeline;

    virtual int getSourceId() const = 0;
    // The source's own copy, with every change that was made since it was added: what a rebuild starts from.
    virtual const QvxSourceProperty& getProperty() const = 0;
    QvxSourceType getSourceType() const { return getProperty().mType; }

    virtual void attachProxySrc(GstElement* proxysrc) = 0; // for a graph source: its video
    virtual void attachAudioProxySrc(GstElement* proxysrc) {}
    // Whether this one carries picture and sound; graph and reference sources decide when they are made.
    virtual bool hasVideo() const = 0;
    virtual bool hasAudio() const = 0;
    // What it delivers: size and rate of the picture, rate and channels of the sound.
    virtual QvxResolution getResolution() const { return {}; }
    virtual QvxFrameRate getFrameRate() const { return {}; }
    virtual int getSampleRate() const { return 48000; }
    virtual int getChannels() const { return 2; }

    virtual VisualSource* getVisualSource() { return nullptr; }
    virtual void setReferenceClockElement(GstElement* element) {} // the mixer's live background
    virtual void attachToMixer(GstPad* mixerPad) {}               // a text draws into the pad itself
    virtual void setFlipMethod(Graph::QvxFlipMethod flip) {}      // how the mixer turns the picture
    virtual void setPreviewMaxLuminance(int nits) {}

    // For references to this source, and for a video source that needs this one's sound.
    virtual GstCaps* getReferenceCaps() const { return nullptr; } // a new reference
    virtual void addReferenceProxyBranch(const void* reference, GstElement* proxysrc) {}
    virtual void addReferenceSampleCallback(const void* reference, SampleCallback callback, void* user) {}
    virtual void removeReference(const void* reference) {}
    virtual void addAppSinkBranch(SampleCallback callback, void* user) {}
    virtual void removeAppSinkBranch() {}
};

// All that a source may be made from; each kind takes what it needs.
struct SourceArguments {
    Graph::GraphAccess* graph = nullptr; // the graph it belongs to
    std::string pipelineName;
    int sourceId = -1;
    const QvxSourceProperty* property = nullptr; // copied
    QvxMediaInfo media;                          // of an image
    QvxFrameRate mixerFrameRate;
    int mixerSampleRate = 48000;
    int mixerChannels = 2;
    Graph::QvxGraphicsAPI api = Graph::GRAPHICS_API_D3D11;
    bool hdr = false;
    int maxLuminance = 3000;
    // Graph and reference sources.
    Graph::GraphAccess* otherGraph = nullptr;
    bool takeVideo = false;
    bool takeAudio = false;
    GstCaps* referenceCaps = nullptr; // taken over
};

// Null for a kind that this SDK has no source for. Builds no pipeline yet.
BaseSource* createSource(const SourceArguments& arguments);
// The controller that the graph hands out; it finds the source by id on every call.
Controller::QvxSourceController* createController(QvxSourceType type, Graph::GraphAccess& graph,
                                                  int sourceId);

namespace SourceHelper {
bool isSourcePropertyValid(const QvxSourceProperty& property);
// Channels and positions of the default audio output; false, and both 0, when there is none.
bool getDefaultRenderChannels(int& channels, std::uint64_t& channelMask);
} // namespace SourceHelper

namespace MediaInfoParser {
int parse(const wchar_t* path, QvxMediaInfo& info);
}

// What QvxCore::init and uninit start and stop.
void buildFontList();
void releaseSourceCaches();

} // namespace Source

namespace DataFlow {

// Counts the buffers at a pad and reports them once a second through the graph's queue.
class FPSMonitor {
public:
    FPSMonitor(CallbackQueue& queue, CallbackQueue::Owner owner);
    ~FPSMonitor();
    // Disabled: no more reports begin; CallbackQueue::finish waits for a running one.
    void setCallback(const QvxFeature<Source::QvxSourceFPS>& info, int sourceId);
    void attach(GstPad* pad);
    void detach();
    bool isAttached() const;

private:
    struct State;
    State* mState;
};

// The next picture that passes a pad; null when none comes in time.
GstSample* waitForFrame(GstPad* pad, std::chrono::milliseconds limit);

// One picture from a pad or sample into a file. The waiting and encoding need no lock.
class Snapshot {
public:
    // JPEG and PNG; INVALID_PARAMETER for others. At most 5 s for the frame and 5 s for the file.
    // `onBlack`: a texture that is transparent somewhere is shown on black.
    static int fromPad(const std::string& name, GstPad* pad, const QvxImageFormat& format,
                       const wchar_t* path, int maxLuminance, bool onBlack = false);
    static int fromSample(const std::string& name, GstSample* sample, const QvxImageFormat& format,
                          const wchar_t* path, int maxLuminance, bool onBlack = false);
};

} // namespace DataFlow
} // namespace QVXSDK
