// The view that a graph has of any source: it creates, links and removes sources through this interface,
// with its lock held, and includes no header of a particular kind. Implementations derive from ProxiedSource.
#pragma once
#include "qvxsdk/Graph/GraphAccess.h"
#include "qvxsdk/Pipeline/BasePipeline.h"
#include <functional>
#include <qvxsdk/QvxImage.h>
#include <qvxsdk/QvxMediaInfo.h>
#include <qvxsdk/QvxResult.h>
#include <qvxsdk/Source/QvxSourceProperty.h>

namespace QVXSDK::Source {

namespace Controller {
class QvxSourceController;
}

// The slow remainder of an operation. Call it without the graph's lock; it may outlive source and graph.
using Unlocked = std::function<QvxResult()>;

// Frame-rate reports and snapshots of a source that has video.
class VisualSource {
public:
    virtual QvxFeature<QvxSourceFPS> getFPSInfo() const = 0;
    virtual QvxResult setFPSInfo(const QvxFeature<QvxSourceFPS>& info) = 0;
    virtual Unlocked takeSnapshot(const QvxImageFormat& format, const wchar_t* path) = 0;

protected:
    ~VisualSource() = default;
};

// A source is a pipeline of its own that ends in a "proxysink"; the graph reads it through a "proxysrc".
class BaseSource : public BasePipeline {
public:
    using BasePipeline::BasePipeline;

    virtual int getSourceId() const = 0;
    // The source's own copy, including every change since it was added.
    virtual const QvxSourceProperty& getProperty() const = 0;
    QvxSourceType getSourceType() const { return getProperty().mType; }

    // Talks to the device, which can take a second. A running graph calls this without its lock, before
    // createPipeline(), which does the same where it has not been called.
    virtual QvxResult openDevice() { return SUCCESS; }

    // A graph source has no "proxysink"; it receives the "appsrc" through which its video enters the graph.
    virtual void attachProxySrc(GstElement* proxysrc) = 0;
    // Graph and reference sources decide these when they are created.
    virtual bool hasVideo() const = 0;
    virtual bool hasAudio() const = 0;
    // The format that the source delivers.
    virtual QvxResolution getResolution() const { return {}; }
    virtual QvxFrameRate getFrameRate() const { return {}; }
    virtual int getSampleRate() const { return 48000; }
    virtual int getChannels() const { return 2; }

    virtual void attachToMixer(GstPad* mixerPad) {}          // a text source draws into the pad itself
    virtual void setFlipMethod(Graph::QvxFlipMethod flip) {} // the flip that the mixer applies
    virtual void setPreviewMaxLuminance(int nits) {}

    // Branches for reference sources.
    virtual GstCaps* getReferenceCaps() const { return nullptr; } // the caller takes ownership
    virtual void addReferenceProxyBranch(const void* reference, GstElement* proxysrc) {}
    virtual void removeReference(const void* reference) {}
    virtual void endReferences() {} // sends EOS to all of them, before the source is destroyed
};

// Everything that a source may be created from; each kind uses what it needs.
struct SourceArguments {
    Graph::GraphAccess* graph = nullptr; // the owning graph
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
    GstCaps* referenceCaps = nullptr; // of a source that is used directly; the new source takes ownership
};

// Returns null for an unsupported kind. The pipeline is not built yet.
BaseSource* createSource(const SourceArguments& arguments);
// The controller that the graph hands out; it looks the source up by id on every call.
Controller::QvxSourceController* createController(QvxSourceType type, Graph::GraphAccess& graph,
                                                  int sourceId);
// Whether this kind is only available in a graph that mixes video.
bool needsVideoMixer(QvxSourceType type);

} // namespace QVXSDK::Source
