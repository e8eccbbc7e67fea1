// Controls a running source. Get the controller of a source id from QvxGraph::getSourceController and cast it
// to the kind that its mType names:
//
//     auto* camera = static_cast<const QvxVideoSourceController*>(graph.getSourceController(id));
//     QvxVideoProcessorParam effects;
//     camera->getVideoProcessorParam(effects);
//
// A controller belongs to its graph. A copy controls the same source and must be deleted by its owner. Every
// operation takes the graph's lock. It returns UNKNOWN_SOURCE_ID when the source is gone and NOT_SUPPORTED
// where this SDK lacks the feature.
#pragma once
#include <cstdint>
#include <future>
#include <qvxsdk/AI/QvxInference.h>
#include <qvxsdk/Encoder/QvxEncoderParam.h>
#include <qvxsdk/Graph/HDR/QvxHDRParam.h>
#include <qvxsdk/Graph/QvxGraphicsAPI.h>
#include <qvxsdk/QvxImage.h>
#include <qvxsdk/QvxImageFrame.h>
#include <qvxsdk/QvxResult.h>
#include <qvxsdk/Sink/QvxRecordParam.h>
#include <qvxsdk/Source/QvxCaptureSourceProperty.h>

namespace QVXSDK::Source::Controller {

struct SourceControllerPrivateData;

class QVXSDK_API QvxSourceController {
public:
    QvxSourceController(const QvxSourceController& other);
    QvxSourceController& operator=(const QvxSourceController&); // changes nothing
    virtual ~QvxSourceController();

    const QvxSourceType mType;

protected:
    QvxSourceController(QvxSourceType type, void* data);
    SourceControllerPrivateData* mData;
};

class QVXSDK_API QvxVideoSourceController : public QvxSourceController {
public:
    using FrameCallback = void (*)(QvxVideoFormat format, QvxResolution size, const std::uint8_t* bytes,
                                   std::uint64_t length, void* user);
    explicit QvxVideoSourceController(void* data);

    // Single frames. A captured frame stays valid until releaseFrame. Blocks for up to 1 s (5 s to write a
    // file).
    QvxResult captureFrame(QvxVideoFormat format, QvxImageFrame* frame) const;
    void releaseFrame(QvxImageFrame* frame) const;
    QvxResult takeSnapshot(const QvxImageFormat& format, const wchar_t* path) const;
    // Delivers the newest frame, scaled to `size`, on its own thread; at most one per `intervalMs`, or all
    // for 0.
    QvxResult startFrameCallback(const QvxResolution& size, const int& intervalMs, FrameCallback callback,
                                 void* user) const;
    QvxResult stopFrameCallback() const;

    // A preview of this source alone, in a native window.
    QvxResult showPreview(std::uint64_t windowHandle, const Graph::QvxFlipMethod& flip) const;
    QvxResult stopPreview() const;

    QvxResult getBufferingTimeMS(int& milliseconds) const;
    QvxResult setBufferingTimeMS(const int& milliseconds) const;
    QvxResult getFPSInfo(QvxFeature<QvxSourceFPS>& info) const;
    QvxResult setFPSInfo(const QvxFeature<QvxSourceFPS>& info) const;
    QvxResult getFaceDetectionParam(QvxFeature<QvxFaceDetectionFeature>& param) const;
    QvxResult setFaceDetectionParam(const QvxFeature<QvxFaceDetectionFeature>& param) const;
    QvxResult getFreezeState(bool& frozen) const;
    QvxResult setFreezeState(const bool& frozen) const;
    QvxResult getHDR2SDR(QvxFeature<Graph::HDR::QvxHDRToneMapping>& toneMapping) const;
    QvxResult setHDR2SDR(const QvxFeature<Graph::HDR::QvxHDRToneMapping>& toneMapping) const;
    QvxResult setToneMapping(const Graph::HDR::QvxHDRToneMapping& toneMapping) const;
    QvxResult getYUVFullToLimitedState(bool& enabled) const;
    QvxResult setYUVFullToLimitedState(const bool& enabled) const;

    // Effects: read the set, enable, update or disable one processor in it, write it back.
    QvxResult getVideoProcessorParam(Processor::QvxVideoProcessorParam& param) const;
    QvxResult setVideoProcessorParam(const Processor::QvxVideoProcessorParam& param) const;
    QvxResult saveVideoMattingBackground(const wchar_t* path) const;
    QvxResult updateChromaKeyBackground(const wchar_t* background, const wchar_t* plate1,
                                        const wchar_t* plate2, float& minHue, float& maxHue,
                                        float& minSaturation, float& maxSaturation, float& minValue,
                                        float& maxValue, bool& plate2Corrected) const;

    // A recording of this source alone, before its effects, with an encoder of its own and the audio inputs
    // of the same physical device. Starting and stopping are not for a GUI thread; removing the source
    // completes the file too. Once the file has ended by itself (a full disk), the statistics and the stop
    // return OPERATION_FAILED.
    QvxResult startSourceRecord(const Encoder::QvxEncoderParam& encoder,
                                const Encoder::QvxAdvancedVideoEncoderParam& advanced,
                                const Sink::QvxRecordParam& record, bool withAudio) const;
    QvxResult startSourceRecord(const Encoder::QvxEncoderParam& encoder, const Sink::QvxRecordParam& record,
                                bool withAudio) const;
    QvxResult stopSourceRecord() const;
    // The same without the wait for the disk: after SUCCESS, `saved` gets the result.
    QvxResult stopSourceRecord(std::future<QvxResult>& saved) const;
    QvxResult getSourceRecordState(bool& recording) const;
    // Whether data is missing already, because the disk is too slow.
    QvxResult getSourceRecordGapState(bool& hasGap) const;
    QvxResult getSourceRecordEncoderStats(Encoder::QvxEncoderStats& stats) const;

    // Modules that this SDK does not include: each returns NOT_SUPPORTED and changes nothing.
    void destroyInference(AI::QvxInference* inference) const;
    QvxResult detectColorChecker(AI::QvxColorCheckerType type, AI::QvxQuad& quad,
                                 AI::QvxColorCheckerInfo& info) const;
    QvxResult detectDocument(AI::QvxQuad& quad) const;
    QvxResult enableColorChecker() const;
    QvxResult disableColorChecker() const;
    QvxResult enableDocumentDetector(const wchar_t* path) const;
    QvxResult disableDocumentDetector() const;
    QvxResult enableInference(const AI::QvxInference& inference) const;
    QvxResult disableInference() const;
    QvxResult getInferenceState(bool& enabled, AI::QvxInference** inference) const;
    QvxResult getHumanDetectionParam(QvxFeature<QvxHumanDetectionFeature>& param) const;
    QvxResult setHumanDetectionParam(const QvxFeature<QvxHumanDetectionFeature>& param) const;
    QvxResult getInferenceFPSInfo(QvxFeature<QvxSourceFPS>& info) const;
    QvxResult setInferenceFPSInfo(const QvxFeature<QvxSourceFPS>& info) const;
};

class QVXSDK_API QvxAudioSourceController : public QvxSourceController {
public:
    // Interleaved audio: format, sample rate, channels, data, length and timestamp (ns).
    using AudioCallback = void (*)(QvxAudioFormat format, int sampleRate, int channels,
                                   const std::uint8_t* bytes, std::uint64_t length, std::uint64_t timestamp,
                                   void* user);
    explicit QvxAudioSourceController(void* data);

    QvxResult getAudioProcessorParam(Processor::QvxAudioProcessorParam& param) const;
    QvxResult setAudioProcessorParam(const Processor::QvxAudioProcessorParam& param) const;
    QvxResult getLevelParam(QvxFeature<QvxSoundLevel>& level) const;
    QvxResult setLevelParam(const QvxFeature<QvxSoundLevel>& level) const;
    QvxResult getMonitorState(bool& on) const;
    QvxResult setMonitorState(const bool& on) const;
    QvxResult getNoiseDetectorParam(QvxFeature<QvxAudioNoiseDetector>& param) const;
    QvxResult setNoiseDetectorParam(const QvxFeature<QvxAudioNoiseDetector>& param) const;
    QvxResult startAudioCapturing(QvxAudioFormat format, int sampleRate, int channels, AudioCallback callback,
                                  void* user) const;
    void stopAudioCapturing() const;
};

class QVXSDK_API QvxDesktopAudioSourceController : public QvxSourceController {
public:
    explicit QvxDesktopAudioSourceController(void* data);
    QvxResult getAudioProcessorParam(Processor::QvxAudioProcessorParam& param) const;
    QvxResult setAudioProcessorParam(const Processor::QvxAudioProcessorParam& param) const;
    QvxResult getLevelParam(QvxFeature<QvxSoundLevel>& level) const;
    QvxResult setLevelParam(const QvxFeature<QvxSoundLevel>& level) const;
    QvxResult getMonitorState(bool& on) const;
    QvxResult setMonitorState(const bool& on) const;
};

class QVXSDK_API QvxImageSourceController : public QvxSourceController {
public:
    explicit QvxImageSourceController(void* data);
    QvxResult getFPSInfo(QvxFeature<QvxSourceFPS>& info) const;
    QvxResult setFPSInfo(const QvxFeature<QvxSourceFPS>& info) const;
    QvxResult takeSnapshot(const QvxImageFormat& format, const wchar_t* path) const;
};

class QVXSDK_API QvxScreenSourceController : public QvxSourceController {
public:
    explicit QvxScreenSourceController(void* data);
    QvxResult getFPSInfo(QvxFeature<QvxSourceFPS>& info) const;
    QvxResult setFPSInfo(const QvxFeature<QvxSourceFPS>& info) const;
    QvxResult takeSnapshot(const QvxImageFormat& format, const wchar_t* path) const;
    QvxResult getCursorState(bool& shown) const;
    QvxResult setCursorState(const bool& shown) const;
};

class QVXSDK_API QvxWindowSourceController : public QvxSourceController {
public:
    explicit QvxWindowSourceController(void* data);
    QvxResult getFPSInfo(QvxFeature<QvxSourceFPS>& info) const;
    QvxResult setFPSInfo(const QvxFeature<QvxSourceFPS>& info) const;
    QvxResult takeSnapshot(const QvxImageFormat& format, const wchar_t* path) const;
};

class QVXSDK_API QvxTextSourceController : public QvxSourceController {
public:
    explicit QvxTextSourceController(void* data);
    QvxResult getTextParam(QvxTextParam& param) const;
    QvxResult setTextParam(const QvxTextParam& param) const;
    QvxResult showPreview(std::uint64_t windowHandle) const;
    QvxResult stopPreview() const;
    QvxResult takeSnapshot(const QvxImageFormat& format, const wchar_t* path) const;
};

class QVXSDK_API QvxGraphSourceController : public QvxSourceController {
public:
    explicit QvxGraphSourceController(void* data);
    QvxResult getFPSInfo(QvxFeature<QvxSourceFPS>& info) const;
    QvxResult setFPSInfo(const QvxFeature<QvxSourceFPS>& info) const;
    QvxResult takeSnapshot(const QvxImageFormat& format, const wchar_t* path) const;
    QvxResult getMonitorState(bool& on) const;
    QvxResult setMonitorState(const bool& on) const;
};

class QVXSDK_API QvxReferenceSourceController : public QvxSourceController {
public:
    explicit QvxReferenceSourceController(void* data);
    QvxResult getFPSInfo(QvxFeature<QvxSourceFPS>& info) const;
    QvxResult setFPSInfo(const QvxFeature<QvxSourceFPS>& info) const;
    QvxResult getVideoProcessorParam(Processor::QvxVideoProcessorParam& param) const;
    QvxResult setVideoProcessorParam(const Processor::QvxVideoProcessorParam& param) const;
};

} // namespace QVXSDK::Source::Controller
