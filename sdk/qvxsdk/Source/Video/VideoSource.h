// A camera or capture card:
//
//     capture ! caps ! [decoder] ! colours ! [stabilizer] ! [freeze]
//       ! queue ! [faces] ! upload ! convert ! [HDR to SDR] ! graph format
//       ! tee ! queue ! effects ! tee ! proxysink
//
// The first tee feeds the source recording.
// The second feeds everything that shows the processed source: the preview, the frame callback, and
// references in other graphs. Everything after the first queue runs only while one of these or the graph
// needs frames.
//
// VideoSource.cpp builds it, VideoSettings.cpp changes it while it runs.
#pragma once
#include "qvxsdk/Source/Processor/Video/VideoProcessorChain.h"
#include "qvxsdk/Source/ProxiedSource.h"
#include "qvxsdk/Source/Video/FaceDetection.h"
#include "qvxsdk/Source/Video/FrameReader.h"
#include <memory>
#include <qvxsdk/QvxResult.h>

namespace QVXSDK::Source {

class SourceRecord;

class VideoSource final : public SourceOf<QvxVideoSourceProperty, VideoOnlySource>,
                          public VideoEffectOperations,
                          public VideoOperations,
                          public RecordOperations {
public:
    explicit VideoSource(const SourceArguments& arguments);
    ~VideoSource() override;

    QvxResult openDevice() override;

    QvxResolution getResolution() const override { return mProperty.mResolution; }
    QvxFrameRate getFrameRate() const override { return mProperty.mFrameRate; }
    GstCaps* getReferenceCaps() const override;
    void setFlipMethod(Graph::QvxFlipMethod flip) override;
    void setPreviewMaxLuminance(int nits) override;

    QvxResult getVideoProcessorParam(Processor::QvxVideoProcessorParam& param) const override;
    QvxResult setVideoProcessorParam(const Processor::QvxVideoProcessorParam& param) override;

    Unlocked captureFrame(QvxVideoFormat format, QvxImageFrame* frame) override;
    QvxResult startFrameCallback(const QvxResolution& size, const int& intervalMs, FrameCallback callback,
                                 void* user) override;
    QvxResult stopFrameCallback() override;
    QvxResult showPreview(std::uint64_t windowHandle, const Graph::QvxFlipMethod& flip) override;
    QvxResult stopPreview() override;

    QvxResult getBufferingTimeMS(int& milliseconds) const override;
    QvxResult setBufferingTimeMS(const int& milliseconds) override;
    QvxResult getFaceDetectionParam(FaceDetectionParam& param) const override;
    QvxResult setFaceDetectionParam(const FaceDetectionParam& param) override;
    QvxResult getFreezeState(bool& frozen) const override;
    QvxResult setFreezeState(const bool& frozen) override;
    QvxResult getHDR2SDR(ToneMapping& toneMapping) const override;
    QvxResult setHDR2SDR(const ToneMapping& toneMapping) override;
    QvxResult setToneMapping(const Graph::HDR::QvxHDRToneMapping& toneMapping) override;
    QvxResult getYUVFullToLimitedState(bool& enabled) const override;
    QvxResult setYUVFullToLimitedState(const bool& enabled) override;
    Unlocked saveVideoMattingBackground(const wchar_t* path) override;

    Unlocked startSourceRecord(const SourceRecordParam& param) override;
    Unlocked stopSourceRecord(std::future<QvxResult>& saved) override;
    bool getSourceRecordState() const override;
    bool getSourceRecordGapState() const override;
    QvxResult getSourceRecordEncoderStats(Encoder::QvxEncoderStats& stats) const override;

private:
    // An element that can be inserted and removed while the source runs. If its factory is missing, that is
    // logged and the source runs without it.
    struct Option {
        const char* factory;
        GstElement* element = nullptr; // of the pipeline
    };

    QvxResult implementPipeline() override;
    QvxResult prerunPipeline() override;
    QvxResult predestroyPipeline() override;
    QvxResult postdestroyPipeline() override;
    void onBusMessage(GstMessage* message) override;
    QvxResult addCapture(Chain& chain);
    QvxResult addCaptureFormat(Chain& chain);
    void addDecoder(Chain& chain);
    GstCaps* createCaptureCaps() const;
    void applyColours();
    void followDemand();

    void addOption(Chain& chain, Option& option);
    bool insertOption(GstElement* anchor, Option& option);
    void removeOption(Option& option);
    void applyBuffering();
    void switchToneMapping(bool on);
    void applyToneMapping();
    void updatePreviewToneMapping();
    // `mHDRGraph` passes an HDR signal through in 10 bits; `mHDR2SDR` maps it to SDR. Either can be set
    // alone.
    bool isHDRSignal() const { return mProperty.mHDRGraph || mProperty.mHDR2SDR.mEnabled; }
    bool isHDROutput() const { return mProperty.mHDRGraph && !mHDRToSDR.element; }

    const int mModel; // the maker's number for the device, or 0
    std::string mNode;
    std::optional<std::string> mVirtualNode; // of another program's virtual camera, in place of mNode
    std::shared_ptr<void> mReservation;      // of the camera, as long as there is a pipeline
    int mPreviewLuminance;
    Graph::QvxFlipMethod mFlip = Graph::FLIP_METHOD_NONE;

    // Elements of the pipeline, null until it is built.
    GstElement* mCamera = nullptr;
    GstElement* mColours = nullptr;
    GstElement* mQueue = nullptr;    // holds frames back while nobody needs them
    GstElement* mUploaded = nullptr; // the tone mapper is inserted after this element
    GstElement* mRecordTee = nullptr;
    GstElement* mOutputTee = nullptr;
    GstElement* mPreview = nullptr;
    GstElement* mPreviewQueue = nullptr;
    Option mPreviewHDRToSDR{"qvxd3d11hdr2sdr"}; // present while the source's output is HDR
    Option mStabilizer{"qvxvideostabilizer"};
    Option mFreeze{"qvximagefreeze"};
    Option mFaces{"qvxfacelandmark"};
    Option mTenBits{"d3d11colorconvert"}; // precedes mHDRToSDR, which takes only 10 bits
    Option mHDRToSDR{"qvxd3d11hdr2sdr"};

    const DataFlow::Demand mDemand; // for processed frames
    Processor::Video::VideoProcessorChain mEffects;
    FaceDetection mFaceDetection;
    FrameReader mFrameReader;
    std::shared_ptr<SourceRecord> mRecord; // the current or last one

    DataFlow::Demand::Claim mGraphClaim{mDemand, DataFlow::Demand::Idle};
    DataFlow::Demand::Claim mFrameReaderClaim{mDemand, DataFlow::Demand::Idle};
    DataFlow::Connection mGate, mGraphObserver;
};

} // namespace QVXSDK::Source
