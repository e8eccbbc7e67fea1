// The implementation of QvxGraph: a main pipeline that mixes, and a pipeline of its own for each source and
// each output. All pipelines of all graphs share one clock and base time.
//
//     GraphSources -> VideoStage -> GraphPreviews, GraphEncodedSinks, GraphVirtualSinks, other graphs
//                  -> AudioStage -> GraphEncodedSinks, GraphVirtualSinks, other graphs
//
// This class owns the feature, the lock and the life cycle; each part owns its own state. The stages work
// only while there is demand (DataFlow/Demand.h), and every branch of their tees counts as demand.
//
// Operations require the graph's lock unless they say otherwise. None calls the host: callbacks go through
// getCallbacks(), without any lock.
#pragma once
#include "qvxsdk/Graph/GraphEncodedSinks.h"
#include "qvxsdk/Graph/GraphFeature.h"
#include "qvxsdk/Graph/GraphPreviews.h"
#include "qvxsdk/Graph/GraphSources.h"
#include "qvxsdk/Graph/GraphVirtualSinks.h"
#include <qvxsdk/Graph/QvxGraph.h>
#include <qvxsdk/QvxResult.h>
#include <utility>

namespace QVXSDK::Graph {

class GraphImpl final : public BasePipeline, public GraphAccess {
public:
    GraphImpl(const std::string& name, const QvxGraphFeature& feature);
    ~GraphImpl() override;
    static GraphImpl* of(const QvxGraph* graph); // null if it no longer exists

    // --- Life cycle; each step returns NOT_RUNNING in a state that it does not start from ---------------
    QvxResult createGraph();
    QvxResult runGraph(); // a failed run is rolled back and can be repeated
    QvxResult destroyGraph(GraphSources::Lock& lock);

    // --- Parts ------------------------------------------------------------------------------------------
    GraphSources& getSources() { return mSources; }
    const GraphSources& getSources() const { return mSources; }
    GraphPreviews& getPreviews() { return mPreviews; }
    GraphEncodedSinks& getEncodedSinks() { return mEncodedSinks; }
    GraphVirtualSinks& getVirtualSinks() { return mVirtualSinks; }
    // Null unless the graph is created with that kind of media.
    GstElement* getVideoTee() const { return mVideo.getTee(); }
    GstElement* getAudioTee() const { return mAudio.getTee(); }

    // --- Queries ----------------------------------------------------------------------------------------
    const QvxGraphFeature& getGraphFeature() const { return mFeature; } // needs no lock
    bool isRunning() const { return getState() == Running; }            // needs no lock
    bool isTransparent() const;                                         // the standing mixer's background
    // Whether an output with this encoder gets video, or audio.
    bool needVideo(Encoder::QvxVideoEncoder encoder) const;
    bool needAudio(Encoder::QvxAudioEncoder encoder) const;
    // The format that encoders receive. Values without a source stay unchanged.
    void getOutputFormat(QvxResolution& size, QvxFrameRate& rate, int& channels) const;

    // --- Settings, previews and snapshots (GraphImplSettings.cpp) ---------------------------------------
    QvxResult setVideoMixerInfo(const Mixer::QvxVideoMixerParam& param);
    QvxResult getVideoMixerInfo(Mixer::QvxVideoMixerParam& param) const;
    QvxResult setAudioMixerInfo(const Mixer::QvxAudioMixerParam& param);
    QvxResult getAudioMixerInfo(Mixer::QvxAudioMixerParam& param) const;
    QvxResult setHDRToneMapping(const HDR::QvxHDRToneMapping& toneMapping);
    QvxResult getHDRToneMapping(HDR::QvxHDRToneMapping& toneMapping) const;
    QvxResult startPreview();
    QvxResult addPreview(std::uint64_t windowHandle, int& previewId);
    // Call this without the lock. It waits at most 5 s for a frame.
    QvxResult takeSnapshot(const QvxImageFormat& format, const wchar_t* path);

    // --- GraphAccess ------------------------------------------------------------------------------------
    std::mutex& getGraphLock() override { return mLock; }
    const QvxVideoGraphFeature& getVideoFeature() const override { return mFeature.mVideo.mValue; }
    CallbackQueue& getCallbacks() override { return mCallbacks; }
    void addHDRMetadataToCaps(GstCaps* caps) override { Graph::addHDRMetadataToCaps(mFeature, caps); }
    Source::BaseSource* findSource(int sourceId) override { return mSources.find(sourceId); }
    const DataFlow::Feed& getVideoFeed() const override { return mVideo.getFeed(); }
    const DataFlow::Feed& getAudioFeed() const override { return mAudio.getFeed(); }
    SourceReferences& getReferences() override { return mReferences; }

private:
    QvxResult implementPipeline() override;
    QvxResult prerunPipeline() override;
    QvxResult postrunPipeline() override;
    QvxResult predestroyPipeline() override;
    QvxResult postdestroyPipeline() override;
    void onBusMessage(GstMessage* message) override;
    void releaseStages();

    std::mutex mLock;
    QvxGraphFeature mFeature;
    int mNextSinkId = 0; // for previews and outputs; ids are never reused, not even after destroyGraph
    CallbackQueue mCallbacks;

    VideoStage mVideo{mFeature, mCallbacks};
    AudioStage mAudio{mFeature};
    SourceReferences mReferences{*this};
    GraphSources mSources{*this, mVideo, mAudio};
    GraphPreviews mPreviews{*this, mVideo, mNextSinkId};
    GraphEncodedSinks mEncodedSinks{*this, mLock, mCallbacks, mNextSinkId};
    GraphVirtualSinks mVirtualSinks{*this, mNextSinkId};
};

} // namespace QVXSDK::Graph
