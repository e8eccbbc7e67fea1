// What stands behind QvxGraph: one main pipeline that mixes, and a pipeline of its own for each source and
// each output, joined to it by "proxysink" and "proxysrc". All of them run on the main pipeline's clock and
// base time.
//
//     background, sources -> video mixer -> mVideoTee -> preview; outputs
//     silence,    sources -> audio mixer -> mAudioTee -> fakesink; outputs
//
// Every operation is called with the graph's lock held, on the caller's thread, unless it says otherwise.
// No operation takes the lock of its own graph a second time, and none calls the host: the host's functions
// are called by mCallbacks, without any lock. Results are QvxResult values.
//
// The implementation is split by topic: GraphImpl (making, run cycle), GraphValidation, GraphMixers,
// GraphSources, GraphOverlay, GraphSettings, GraphPreview, GraphSinks (for other graphs), GraphLinks (what
// several graphs share). The class GraphOutputs owns the encoders, recordings and streams.
#pragma once
#include "qvxsdk/DataFlow/FPSMonitor.h"
#include "qvxsdk/Graph/GraphAccess.h"
#include "qvxsdk/Graph/GraphOutputs.h"
#include "qvxsdk/Source/BaseSource.h"
#include <condition_variable>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <qvxsdk/Graph/QvxGraph.h>
#include <qvxsdk/Source/Controller/QvxSourceController.h>
#include <utility>
#include <vector>

namespace QVXSDK {
class Chain;
}
namespace QVXSDK::Sink {
class GraphSink;
} // namespace QVXSDK::Sink

namespace QVXSDK::Graph {

class ReferenceGate;

struct SourceEntry {
    std::unique_ptr<Source::BaseSource> source;
    std::optional<Mixer::QvxVideoOverlayInfo> overlay; // in graphs with a video mixer
    GraphImpl* shownGraph = nullptr;                   // of a graph source
    // What brings it into the main pipeline, from the "proxysrc" on, while the graph runs.
    std::vector<GstElement*> videoElements;
    std::vector<GstElement*> audioElements;
    GstPad* mixerPad = nullptr; // our references to the mixers' pads
    GstPad* audioMixerPad = nullptr;
};

// One per output. Deleting it ends and deletes the output's pipeline; what feeds it in other pipelines is
// taken away by whoever removes the output.
struct SinkInfo {
    virtual ~SinkInfo() = default;
    std::unique_ptr<BasePipeline> sink; // null for a preview
};

struct VirtualVideoSinkInfo : SinkInfo {
    GstElement* proxySink = nullptr; // in the main pipeline, or in the video tee graph
};

struct VirtualAudioSinkInfo : SinkInfo {
    GstElement* proxySink = nullptr;
};

struct GraphSinkInfo : SinkInfo { // another graph reads this one
    bool isVideo = false;
    GstElement* proxySink = nullptr; // in the main pipeline
};

struct PreviewSinkInfo : SinkInfo {
    GstElement* bin = nullptr; // in the main pipeline
};

class GraphImpl final : public BasePipeline, public GraphAccess {
public:
    GraphImpl(const std::string& name, const QvxGraphFeature& feature);
    ~GraphImpl() override;

    // --- Life cycle: NOT_RUNNING in a state that the step does not start from -------------------------
    int createGraph();
    int runGraph(); // a failed run takes everything back; the graph can be run again
    int destroyGraph();

    // --- What the graph is ------------------------------------------------------------------------------
    const QvxGraphFeature& getGraphFeature() const { return mFeature; } // without the lock
    bool hasVideoMixer() const;      // a standing mixer, also without sources
    bool isPassThroughMixer() const; // a mixer that is made for the one source
    bool hasAudioMixer() const;
    bool isTransparent() const; // the standing mixer's background
    bool isRunning() const { return getState() == Running; }
    QvxVideoFormat getVideoFormat() const { return mVideoFormat; } // of what mVideoTee carries
    GstElement* getVideoTee() const { return mVideoTee; }          // null while there is none
    GstElement* getAudioTee() const { return mAudioTee; }
    // Whether an output with this encoder gets a picture, or sound.
    bool needVideo(Encoder::QvxVideoEncoder encoder) const;
    bool needAudio(Encoder::QvxAudioEncoder encoder) const;
    // What the graph delivers to encoders. What has no source stays unchanged.
    void getOutputFormat(QvxResolution& size, QvxFrameRate& rate, int& sampleRate) const;
    Source::BaseSource* findFirstSource(Source::QvxSourceType type) const; // by id, or null
    Source::BaseSource* findPictureSource() const; // the one that a graph without a standing mixer shows

    // --- Settings ---------------------------------------------------------------------------------------
    int setVideoMixerInfo(const Mixer::QvxVideoMixerParam& param);
    int getVideoMixerInfo(Mixer::QvxVideoMixerParam& param) const;
    int setVideoMixerFPSInfo(const QvxFeature<Source::QvxSourceFPS>& info);
    int setAudioMixerInfo(const Mixer::QvxAudioMixerParam& param);
    int getAudioMixerInfo(Mixer::QvxAudioMixerParam& param) const;
    int setHDRToneMapping(const HDR::QvxHDRToneMapping& toneMapping);
    int getHDRToneMapping(HDR::QvxHDRToneMapping& toneMapping) const;
    int startPreview();
    int stopPreview();
    int renderPreview(bool on);
    // Without the lock: takes it only to find the place. At most 5 s.
    int takeSnapshot(const QvxImageFormat& format, const wchar_t* path);

    // --- Sources ----------------------------------------------------------------------------------------
    // `other` is the graph that the property names, or null. While a device is opened, which may take a
    // second, the lock is free.
    int addSource(const Source::QvxSourceProperty& property, GraphImpl* other,
                  const Mixer::QvxVideoOverlayInfo* overlay, int& sourceId);
    int removeSource(int sourceId);
    int getSourceController(int sourceId, const Source::Controller::QvxSourceController*& controller) const;
    int getMediaInfo(int sourceId, QvxMediaInfo& info) const;
    int setVideoOverlayInfo(int sourceId, const Mixer::QvxVideoOverlayInfo& overlay);
    int getVideoOverlayInfo(int sourceId, Mixer::QvxVideoOverlayInfo& overlay) const;

    // --- Previews ---------------------------------------------------------------------------------------
    int addPreview(std::uint64_t windowHandle, int& previewId);
    int removePreview(int previewId);

    // --- Encoders, recordings, streams and virtual devices ----------------------------------------------
    GraphOutputs& getOutputs() { return mOutputs; }

    int addVirtualVideoSink(const char* deviceId, int& sinkId);
    int removeVirtualVideoSink(int sinkId);
    int addVirtualAudioSink(const char* deviceId, int& sinkId);
    int removeVirtualAudioSink(int sinkId);

    // --- GraphAccess: what sources use ------------------------------------------------------------------
    static GraphImpl* of(const QvxGraph* graph); // null when it no longer exists
    std::string getGraphName() const override { return getName(); }
    std::mutex& getGraphLock() override { return mLock; }
    const QvxVideoGraphFeature& getVideoFeature() const override { return mFeature.mVideo.mValue; }
    CallbackQueue& getCallbacks() override { return mCallbacks; }
    void addHDRMetadataToCaps(GstCaps* caps) override;
    Source::BaseSource* findSource(int sourceId) override;

    int addGraphVideoSink(QvxVideoFormat format, QvxResolution& size, QvxFrameRate& rate,
                          SampleCallback callback, void* user, int& sinkId) override;
    int addGraphAudioSink(GstElement* appsrc, int& sinkId) override;
    int removeGraphVideoSink(int sinkId) override;
    int removeGraphAudioSink(int sinkId) override;

    void addReferenceProxy(int sourceId, const void* reference, GstElement* proxysrc) override;
    void addReferenceSampleCallback(int sourceId, const void* reference, SampleCallback callback,
                                    void* user) override;
    void releaseReferenceSource(int sourceId, const void* reference) override;
    void attachSourceAppSink(int sourceId, SampleCallback callback, void* user) override;
    void releaseSourceAppSink(int sourceId) override;

private:
    // Hooks of the pipeline.
    int implementPipeline() override;
    int prerunPipeline() override;
    int postrunPipeline() override;
    int predestroyPipeline() override;
    int postdestroyPipeline() override;
    void onBusMessage(GstMessage* message) override;
    void rollBackRun();

    // Validation.
    bool isGraphFeatureValid() const;
    bool isHDRPropertyValid(const HDR::QvxHDRToneMapping& toneMapping) const;
    bool isVideoMixerParamValid(const Mixer::QvxVideoMixerParam& param) const;
    bool isAudioMixerParamValid(const Mixer::QvxAudioMixerParam& param) const;
    bool isVideoOverlayInfoValid(const Mixer::QvxVideoOverlayInfo& overlay) const;
    bool isSourceValid(Source::QvxSourceType type) const;

    // Mixers and previews.
    int createVideoMixerGraph();
    int createAudioMixerGraph();
    int createPreviewBranch(Chain& chain);
    bool addPreviewSink(Chain& chain, bool shown, std::uint64_t windowHandle) const;
    void connectHDREvent();
    void showHDRPreview(bool displayShowsHDR);

    // Sources.
    Source::SourceArguments getSourceArguments(int sourceId, const Source::QvxSourceProperty& property) const;
    int createSource(int sourceId, const Source::QvxSourceProperty& property, GraphImpl* other,
                     SourceEntry& entry);
    int addImageInfo(Source::SourceArguments& arguments) const;
    int addShownGraph(Source::SourceArguments& arguments, GraphImpl* other);
    int addReferencedSource(Source::SourceArguments& arguments, GraphImpl* other);
    int connectSource(int sourceId, SourceEntry& entry);
    int connectVideo(SourceEntry& entry);
    int createSingleSourceGraph(Chain& chain, SourceEntry& entry);
    int connectAudio(SourceEntry& entry);
    int runSource(int sourceId, SourceEntry& entry);
    int runSourceUnlocked(int sourceId, SourceEntry& entry);
    void closeSourceUnlocked(SourceEntry& entry);
    void waitForBusySources(); // those that are opened or closed without the lock
    void disconnectSource(int sourceId, SourceEntry& entry);
    void releaseSource(int sourceId, SourceEntry& entry);
    int setOverlayInfo(SourceEntry& entry, Mixer::QvxVideoOverlayInfo overlay, bool initial);

    // What other graphs may refer to, readable without this graph's lock.
    struct Referable {
        Source::QvxSourceType type;
        GstCaps* caps;
    };
    void publishSource(int sourceId, const Source::BaseSource& source);
    void withdrawSource(int sourceId);
    bool findReferable(int sourceId, Source::QvxSourceType& type, GstCaps*& caps) const;
    void withSource(int sourceId,
                    std::function<void(Source::BaseSource&)> work); // soon, on the graph's thread

    std::shared_ptr<ReferenceGate> addGate(int sourceId, const void* reference, SampleCallback callback,
                                           void* user);
    void closeGate(int sourceId, const void* reference, std::function<void(Source::BaseSource&)> release);

    int addGraphSink(std::unique_ptr<Sink::GraphSink> sink, bool isVideo, int& sinkId);
    int removeGraphSink(int sinkId, bool isVideo);

    // The output behind an id when it is one of this kind, else null.
    template <class Info>
    Info* findSink(int sinkId) const
    {
        const auto found = mSinks.find(sinkId);
        return found == mSinks.end() ? nullptr : dynamic_cast<Info*>(found->second.get());
    }
    int registerSink(std::unique_ptr<SinkInfo> info) // answers the new id
    {
        mSinks.emplace(mNextSinkId, std::move(info));
        return mNextSinkId++;
    }

    std::mutex mLock;
    QvxGraphFeature mFeature;
    const std::string mVideoFormatName;
    const QvxVideoFormat mVideoFormat;

    // Elements of the main pipeline, null while it has none.
    GstElement* mBackgroundSource = nullptr;
    GstElement* mVideoMixer = nullptr;
    GstElement* mVideoTee = nullptr;
    GstElement* mVideoOutput = nullptr; // the preview's sink, or what stands in for it
    GstElement* mHDRQueue = nullptr;    // on HDR graphs: the preview's branch up to mSDRTee
    GstElement* mHDRToSDR = nullptr;
    GstElement* mSDRTee = nullptr;
    GstElement* mAudioMixer = nullptr;
    GstElement* mAudioTee = nullptr;

    bool mPreviewRendering = false;
    QvxFeature<Source::QvxSourceFPS> mMixerFPS;

    // Ids only grow and are never given twice, also not after destroyGraph.
    int mNextSourceId = 0;
    std::map<int, SourceEntry> mSources;
    int mBusySources = 0; // not among them yet, or any more: being opened or closed without the lock
    std::condition_variable mSourceDone;
    std::map<int, std::unique_ptr<Source::Controller::QvxSourceController>> mControllers;
    int mNextSinkId = 0;
    std::map<int, std::unique_ptr<SinkInfo>> mSinks;

    mutable std::mutex mReferencesLock; // taken last, and held for a look into these tables only
    std::map<int, Referable> mReferables;
    std::map<std::pair<int, const void*>, std::shared_ptr<ReferenceGate>> mGates;
    std::vector<std::shared_ptr<ReferenceGate>> mClosedGates; // until their sources know

    static constexpr CallbackQueue::Owner mixerCalls{CallbackQueue::MixerCall, 0};
    CallbackQueue mCallbacks;
    DataFlow::FPSMonitor mFPSMonitor;
    GraphOutputs mOutputs{*this, mLock, mCallbacks, mNextSinkId};
};

} // namespace QVXSDK::Graph
