// The common base of all sources. A kind of source is a class in a file of its own:
//
//     class ImageSource : public SourceOf<QvxImageSourceProperty, VideoOnlySource> {
//     public:
//         explicit ImageSource(const SourceArguments& arguments) : SourceOf(arguments) {}
//         ~ImageSource() override { endPipeline(); }
//     private:
//         QvxResult implementPipeline() override; // Chain … addTexture(chain) … return finishVideo(chain)
//     };
//     BaseSource* makeImageSource(const SourceArguments& arguments) { return new ImageSource(arguments); }
//
// Start with its type and its property in QvxSourceProperty.h: the compiler then names the places that lack
// it. To copy from, there are Video/ImageSource.cpp for a still picture and ReferenceSource.cpp for moving
// ones. What a controller offers beyond the common operations are the interfaces of SourceOperations.h that
// the class implements.
#pragma once
#include "platform/gst/ptr.h"
#include "qvxsdk/DataFlow/FPSMonitor.h"
#include "qvxsdk/Pipeline/Chain.h"
#include "qvxsdk/Source/SourceOperations.h"
#include <map>
#include <qvxsdk/QvxResult.h>

namespace QVXSDK::Source {

// The factories that SourceTable.cpp lists. They return null for unusable arguments.
BaseSource* makeVideoSource(const SourceArguments& arguments);
BaseSource* makeAudioSource(const SourceArguments& arguments);
BaseSource* makeDesktopAudioSource(const SourceArguments& arguments);
BaseSource* makeImageSource(const SourceArguments& arguments);
BaseSource* makeScreenSource(const SourceArguments& arguments);
BaseSource* makeWindowSource(const SourceArguments& arguments);
BaseSource* makeTextSource(const SourceArguments& arguments);
BaseSource* makeGraphSource(const SourceArguments& arguments);
BaseSource* makeReferenceSource(const SourceArguments& arguments);

class ProxiedSource : public BaseSource {
public:
    int getSourceId() const override { return mSourceId; }
    void attachProxySrc(GstElement* proxysrc) override;
    void addReferenceProxyBranch(const void* reference, GstElement* proxysrc) override;
    void removeReference(const void* reference) override;
    void endReferences() override;

protected:
    explicit ProxiedSource(const SourceArguments& arguments, bool waitForRunning = true);

    // Ends the chain with the "proxysink" that the graph reads.
    QvxResult finishOutput(Chain& chain);
    // For capture sources, in implementPipeline: each reference source gets a branch of this tee.
    void offerReferences(GstElement* tee);

    // Queues an event for the host; callable from any thread. The message is copied.
    void postEvent(QvxSourceEvent event, const Event::QvxSourceEventMessage* message = nullptr);
    // For onBusMessage: the first ERROR since the pipeline was built becomes SOURCE_EVENT_ERROR.
    void postFirstError(GstMessage* message);

    // Calls to the host go through this queue, with this owner: the graph cancels them with the source.
    CallbackQueue& callbacks() const { return mGraph.getCallbacks(); }
    CallbackQueue::Owner callbackOwner() const { return {CallbackQueue::SourceCall, mSourceId}; }

    Graph::GraphAccess& mGraph; // the owning graph
    const int mSourceId;
    const Graph::QvxGraphicsAPI mApi;
    const bool mHDRGraph;
    GstElement* mOutputSink = nullptr; // the "proxysink"; null until the pipeline is built

private:
    GstElement* mReferenceTee = nullptr;
    std::map<const void*, GstElement*> mReferences; // the branch of each
    bool mErrorPosted = false;
};

// A source with video and no audio.
class VideoOnlySource : public ProxiedSource, public VisualSource {
public:
    bool hasVideo() const override { return true; }
    bool hasAudio() const override { return false; }

    QvxFeature<QvxSourceFPS> getFPSInfo() const override { return mFPS; }
    QvxResult setFPSInfo(const QvxFeature<QvxSourceFPS>& info) override;
    Unlocked takeSnapshot(const QvxImageFormat& format, const wchar_t* path) override;

protected:
    explicit VideoOnlySource(const SourceArguments& arguments, bool waitForRunning = true);

    // Converts once to the graph's memory type and pixel format, so that the mixer and all branches need no
    // conversion.
    void addTexture(Chain& chain, bool tenBit = false);
    void addGraphFormat(Chain& chain, bool tenBit); // the part of addTexture after the upload
    // Ends implementPipeline. SDR video in an HDR graph is converted to HDR.
    QvxResult finishVideo(Chain& chain, bool isHDR = false);
    // Overrides the pad used for FPS counting and snapshots. Call it after finishVideo.
    void watch(GstElement* element, const char* pad);

    QvxResult postdestroyPipeline() override; // call it when you override it

private:
    QvxFeature<QvxSourceFPS> mFPS;
    DataFlow::FPSMonitor mFPSMonitor;
    GstPtr<GstPad> mWatched;
};

// Stores the source's property and passes its common fields to the base class.
template <class Property, class Base>
class SourceOf : public Base {
public:
    const QvxSourceProperty& getProperty() const final { return mProperty; }

protected:
    template <class... More>
    explicit SourceOf(const SourceArguments& arguments, More... more)
        : Base(arguments, more...), mProperty(static_cast<const Property&>(*arguments.property))
    {
        if constexpr (requires { mProperty.mFpsInfo; })
            std::ignore = Base::setFPSInfo(mProperty.mFpsInfo); // cannot fail
    }

    Property mProperty; // changed by the setters, so that a rebuilt source starts from what is set now
};

} // namespace QVXSDK::Source
