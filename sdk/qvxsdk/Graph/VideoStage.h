// The video part of a graph's main pipeline, up to the tee that all consumers branch from:
//
//     sources ! qvxlivecompositor ! tee         with a standing mixer
//     source ! [d3d11compositor] ! tee          otherwise; the compositor in pass-through mode
//
// The tee outlives the sources. The standing mixer follows the demand for the graph's video: every frame, a
// few frames a second for thumbnails, or none. Operations require the graph's lock.
#pragma once
#include "platform/gst/ptr.h"
#include "qvxsdk/DataFlow/FPSMonitor.h"
#include "qvxsdk/DataFlow/Feed.h"
#include "qvxsdk/Pipeline/Chain.h"
#include <qvxsdk/Graph/QvxGraphParam.h>
#include <qvxsdk/QvxResult.h>

namespace QVXSDK::Graph {

class VideoStage {
public:
    VideoStage(const QvxGraphFeature& feature, CallbackQueue& callbacks);

    QvxResult create(GstElement* pipeline);
    void release(); // before the pipeline is destroyed

    GstElement* getTee() const { return mTee; } // null unless created
    const DataFlow::Feed& getFeed() const { return mFeed; }
    // Returns caps in the graph's memory and pixel format, with further fields such as ", framerate=60/1".
    GstCaps* createCaps(const QvxResolution& size, const std::string& fields) const;

    // Links the end of a source's chain. With any mixer, `mixerPad` receives the pad that places the source.
    QvxResult link(Chain& chain, GstPtr<GstPad>& mixerPad);
    // Call this before the chain is dropped.
    void unlink(GstPtr<GstPad> mixerPad);

    // Apply a value that has changed in the feature to a running mixer.
    void applyBackground();
    void applyLatency();
    const QvxFeature<Source::QvxSourceFPS>& getFPSInfo() const { return mFPSInfo; }
    void setFPSInfo(const QvxFeature<Source::QvxSourceFPS>& info);

    // Whether any mixer of the process has recently been late. Callable from any thread.
    static bool isOverloaded();

private:
    void followDemand();
    void setMixer(GstElement* mixer);

    const QvxGraphFeature& mFeature;
    const DataFlow::Feed mFeed;
    GstElement* mMixer = nullptr;
    GstElement* mTee = nullptr;
    DataFlow::Connection mDemandObserver;
    QvxFeature<Source::QvxSourceFPS> mFPSInfo;
    DataFlow::FPSMonitor mFPSMonitor;
};

} // namespace QVXSDK::Graph
