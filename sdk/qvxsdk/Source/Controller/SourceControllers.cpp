// The controllers only take the graph's lock, look up the source by id and forward the call. Each operation
// below is one row.
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Source/Controller/SourceControllerPrivateData.h"
#include "qvxsdk/Source/Processor/Video/ChromaKeyBackground.h"
#include "qvxsdk/Source/SourceOperations.h"
#include "qvxsdk/Source/Video/SourceRecord.h"
#include "qvxsdk/Util/ImageFrame.h"
#include <type_traits>

namespace QVXSDK::Source::Controller {
namespace {

const char logTag[] = "SourceControllerPrivateData";

// `work` gets the interface of the source that it asks for. Blocking work runs without the lock.
template <class Operations, class Work>
QvxResult call(const SourceControllerPrivateData& data, Work work)
{
    std::unique_lock lock(data.graph.getGraphLock());
    auto* const source = dynamic_cast<Operations*>(data.graph.findSource(data.sourceId));
    if (!source) {
        QVX_LOG_AS("getSource", WARNING, "Source is not found");
        return UNKNOWN_SOURCE_ID;
    }
    auto answer = work(*source);
    lock.unlock();
    if constexpr (std::is_same_v<decltype(answer), Unlocked>)
        return answer();
    else
        return answer;
}

// After a callback is changed, wait for a running call of the old one.
QvxResult settle(const SourceControllerPrivateData& data, QvxResult result)
{
    data.graph.getCallbacks().finish({CallbackQueue::SourceCall, data.sourceId});
    return result;
}

} // namespace

QvxSourceController::QvxSourceController(QvxSourceType type, void* data)
    : mType(type), mData(static_cast<SourceControllerPrivateData*>(data))
{
}
QvxSourceController::QvxSourceController(const QvxSourceController& other)
    : mType(other.mType), mData(new SourceControllerPrivateData(*other.mData))
{
}
QvxSourceController& QvxSourceController::operator=(const QvxSourceController&)
{
    return *this;
}
QvxSourceController::~QvxSourceController()
{
    delete mData;
}

#define CONTROLLER(Kind, type)                                                                               \
    Kind::Kind(void* data) : QvxSourceController(type, data) {}
// One argument, passed on to the operation of the same name.
#define PASS(Kind, operation, Operations, Argument)                                                          \
    QvxResult Kind::operation(Argument argument) const                                                       \
    {                                                                                                        \
        return call<Operations>(*mData, [&](auto& source) { return source.operation(argument); });           \
    }
// The same for one that changes a callback.
#define PASS_CALLBACK(Kind, operation, Operations, Argument)                                                 \
    QvxResult Kind::operation(Argument argument) const                                                       \
    {                                                                                                        \
        return settle(*mData,                                                                                \
                      call<Operations>(*mData, [&](auto& source) { return source.operation(argument); }));   \
    }
// A value that the source returns.
#define READ(Kind, operation, Operations, Value)                                                             \
    QvxResult Kind::operation(Value& value) const                                                            \
    {                                                                                                        \
        return call<Operations>(*mData, [&](auto& source) {                                                  \
            value = source.operation();                                                                      \
            return SUCCESS;                                                                                  \
        });                                                                                                  \
    }
#define STOP(Kind, operation, Operations)                                                                    \
    QvxResult Kind::operation() const                                                                        \
    {                                                                                                        \
        return call<Operations>(*mData, [](auto& source) { return source.operation(); });                    \
    }
#define FPS(Kind)                                                                                            \
    READ(Kind, getFPSInfo, VisualSource, QvxFeature<QvxSourceFPS>)                                           \
    PASS_CALLBACK(Kind, setFPSInfo, VisualSource, const QvxFeature<QvxSourceFPS>&)
#define SNAPSHOT(Kind)                                                                                       \
    QvxResult Kind::takeSnapshot(const QvxImageFormat& format, const wchar_t* path) const                    \
    {                                                                                                        \
        return call<VisualSource>(*mData, [&](auto& source) { return source.takeSnapshot(format, path); });  \
    }
#define MONITOR(Kind)                                                                                        \
    READ(Kind, getMonitorState, SoundOperations, bool)                                                       \
    PASS(Kind, setMonitorState, SoundOperations, const bool&)
#define LEVEL(Kind)                                                                                          \
    READ(Kind, getLevelParam, SoundOperations, QvxFeature<QvxSoundLevel>)                                    \
    PASS_CALLBACK(Kind, setLevelParam, SoundOperations, const QvxFeature<QvxSoundLevel>&)
#define VIDEO_EFFECTS(Kind)                                                                                  \
    PASS(Kind, getVideoProcessorParam, VideoEffectOperations, Processor::QvxVideoProcessorParam&)            \
    PASS(Kind, setVideoProcessorParam, VideoEffectOperations, const Processor::QvxVideoProcessorParam&)
#define AUDIO_EFFECTS(Kind)                                                                                  \
    PASS(Kind, getAudioProcessorParam, AudioEffectOperations, Processor::QvxAudioProcessorParam&)            \
    PASS(Kind, setAudioProcessorParam, AudioEffectOperations, const Processor::QvxAudioProcessorParam&)

CONTROLLER(QvxVideoSourceController, SOURCE_TYPE_VIDEO)
FPS(QvxVideoSourceController)
SNAPSHOT(QvxVideoSourceController)
VIDEO_EFFECTS(QvxVideoSourceController)
STOP(QvxVideoSourceController, stopPreview, VideoOperations)
PASS(QvxVideoSourceController, getBufferingTimeMS, VideoOperations, int&)
PASS(QvxVideoSourceController, setBufferingTimeMS, VideoOperations, const int&)
PASS(QvxVideoSourceController, getFaceDetectionParam, VideoOperations, QvxFeature<QvxFaceDetectionFeature>&)
PASS_CALLBACK(QvxVideoSourceController, setFaceDetectionParam, VideoOperations,
              const QvxFeature<QvxFaceDetectionFeature>&)
PASS(QvxVideoSourceController, getFreezeState, VideoOperations, bool&)
PASS(QvxVideoSourceController, setFreezeState, VideoOperations, const bool&)
PASS(QvxVideoSourceController, getHDR2SDR, VideoOperations, QvxFeature<Graph::HDR::QvxHDRToneMapping>&)
PASS(QvxVideoSourceController, setHDR2SDR, VideoOperations, const QvxFeature<Graph::HDR::QvxHDRToneMapping>&)
PASS(QvxVideoSourceController, setToneMapping, VideoOperations, const Graph::HDR::QvxHDRToneMapping&)
PASS(QvxVideoSourceController, getYUVFullToLimitedState, VideoOperations, bool&)
PASS(QvxVideoSourceController, setYUVFullToLimitedState, VideoOperations, const bool&)
PASS(QvxVideoSourceController, saveVideoMattingBackground, VideoOperations, const wchar_t*)
PASS(QvxVideoSourceController, stopSourceRecord, RecordOperations, std::future<QvxResult>&)
READ(QvxVideoSourceController, getSourceRecordState, RecordOperations, bool)
READ(QvxVideoSourceController, getSourceRecordGapState, RecordOperations, bool)
PASS(QvxVideoSourceController, getSourceRecordEncoderStats, RecordOperations, Encoder::QvxEncoderStats&)

QvxResult QvxVideoSourceController::stopSourceRecord() const
{
    std::future<QvxResult> saved;
    const QvxResult result = stopSourceRecord(saved);
    return result == SUCCESS ? saved.get() : result;
}

QvxResult QvxVideoSourceController::startSourceRecord(const Encoder::QvxEncoderParam& encoder,
                                                      const Encoder::QvxAdvancedVideoEncoderParam& advanced,
                                                      const Sink::QvxRecordParam& record,
                                                      bool withAudio) const
{
    return call<RecordOperations>(*mData, [&](auto& source) {
        return source.startSourceRecord({encoder, &advanced, record, withAudio});
    });
}

QvxResult QvxVideoSourceController::startSourceRecord(const Encoder::QvxEncoderParam& encoder,
                                                      const Sink::QvxRecordParam& record,
                                                      bool withAudio) const
{
    return call<RecordOperations>(*mData, [&](auto& source) {
        return source.startSourceRecord({encoder, nullptr, record, withAudio});
    });
}

QvxResult QvxVideoSourceController::updateChromaKeyBackground(
    const wchar_t* background, const wchar_t* plate1, const wchar_t* plate2, float& minHue, float& maxHue,
    float& minSaturation, float& maxSaturation, float& minValue, float& maxValue, bool& plate2Corrected) const
{
    vc::video::KeyPlates plates;
    const QvxResult result = call<VideoOperations>(*mData, [&](auto&) -> Unlocked {
        return
            [&] { return Processor::Video::estimateChromaKeyBackground(background, plate1, plate2, plates); };
    });
    if (result != SUCCESS) return result;
    minHue = plates.range.minHue;
    maxHue = plates.range.maxHue;
    minSaturation = plates.range.minSaturation;
    maxSaturation = plates.range.maxSaturation;
    minValue = plates.range.minValue;
    maxValue = plates.range.maxValue;
    plate2Corrected = plates.corrected;
    return result;
}

QvxResult QvxVideoSourceController::captureFrame(QvxVideoFormat format, QvxImageFrame* frame) const
{
    return call<VideoOperations>(*mData, [&](auto& source) { return source.captureFrame(format, frame); });
}

void QvxVideoSourceController::releaseFrame(QvxImageFrame* frame) const
{
    if (frame) releaseImageFrame(*frame);
}

QvxResult QvxVideoSourceController::startFrameCallback(const QvxResolution& size, const int& intervalMs,
                                                       FrameCallback callback, void* user) const
{
    return call<VideoOperations>(
        *mData, [&](auto& source) { return source.startFrameCallback(size, intervalMs, callback, user); });
}

QvxResult QvxVideoSourceController::stopFrameCallback() const
{
    return settle(*mData,
                  call<VideoOperations>(*mData, [](auto& source) { return source.stopFrameCallback(); }));
}

QvxResult QvxVideoSourceController::showPreview(std::uint64_t windowHandle,
                                                const Graph::QvxFlipMethod& flip) const
{
    return call<VideoOperations>(*mData,
                                 [&](auto& source) { return source.showPreview(windowHandle, flip); });
}

CONTROLLER(QvxAudioSourceController, SOURCE_TYPE_AUDIO)
AUDIO_EFFECTS(QvxAudioSourceController)
LEVEL(QvxAudioSourceController)
MONITOR(QvxAudioSourceController)
PASS(QvxAudioSourceController, getNoiseDetectorParam, AudioOperations, QvxFeature<QvxAudioNoiseDetector>&)
PASS(QvxAudioSourceController, setNoiseDetectorParam, AudioOperations,
     const QvxFeature<QvxAudioNoiseDetector>&)

QvxResult QvxAudioSourceController::startAudioCapturing(QvxAudioFormat format, int sampleRate, int channels,
                                                        AudioCallback callback, void* user) const
{
    return call<AudioOperations>(*mData, [&](auto& source) {
        return source.startAudioCapturing(format, sampleRate, channels, callback, user);
    });
}

void QvxAudioSourceController::stopAudioCapturing() const
{
    std::ignore = settle(*mData, call<AudioOperations>(*mData, [](auto& source) {
        source.stopAudioCapturing();
        return SUCCESS;
    }));
}

CONTROLLER(QvxDesktopAudioSourceController, SOURCE_TYPE_DESKTOP_AUDIO)
AUDIO_EFFECTS(QvxDesktopAudioSourceController)
LEVEL(QvxDesktopAudioSourceController)
MONITOR(QvxDesktopAudioSourceController)

CONTROLLER(QvxImageSourceController, SOURCE_TYPE_IMAGE)
FPS(QvxImageSourceController)
SNAPSHOT(QvxImageSourceController)

CONTROLLER(QvxScreenSourceController, SOURCE_TYPE_SCREEN)
FPS(QvxScreenSourceController)
SNAPSHOT(QvxScreenSourceController)
PASS(QvxScreenSourceController, getCursorState, ScreenOperations, bool&)
PASS(QvxScreenSourceController, setCursorState, ScreenOperations, const bool&)

CONTROLLER(QvxWindowSourceController, SOURCE_TYPE_WINDOW)
FPS(QvxWindowSourceController)
SNAPSHOT(QvxWindowSourceController)

CONTROLLER(QvxTextSourceController, SOURCE_TYPE_TEXT)
SNAPSHOT(QvxTextSourceController)
STOP(QvxTextSourceController, stopPreview, TextOperations)
PASS(QvxTextSourceController, getTextParam, TextOperations, QvxTextParam&)
PASS(QvxTextSourceController, setTextParam, TextOperations, const QvxTextParam&)
PASS(QvxTextSourceController, showPreview, TextOperations, std::uint64_t)

CONTROLLER(QvxGraphSourceController, SOURCE_TYPE_GRAPH)
FPS(QvxGraphSourceController)
SNAPSHOT(QvxGraphSourceController)
MONITOR(QvxGraphSourceController)

CONTROLLER(QvxReferenceSourceController, SOURCE_TYPE_REFERENCE)
FPS(QvxReferenceSourceController)
VIDEO_EFFECTS(QvxReferenceSourceController)

// --- What nothing stands behind --------------------------------------------------------------------------

#define UNSUPPORTED(operation, ...)                                                                          \
    QvxResult QvxVideoSourceController::operation(__VA_ARGS__) const                                         \
    {                                                                                                        \
        return NOT_SUPPORTED;                                                                                \
    }

UNSUPPORTED(detectColorChecker, AI::QvxColorCheckerType, AI::QvxQuad&, AI::QvxColorCheckerInfo&)
UNSUPPORTED(detectDocument, AI::QvxQuad&)
UNSUPPORTED(enableColorChecker)
UNSUPPORTED(disableColorChecker)
UNSUPPORTED(enableDocumentDetector, const wchar_t*)
UNSUPPORTED(disableDocumentDetector)
UNSUPPORTED(enableInference, const AI::QvxInference&)
UNSUPPORTED(disableInference)
UNSUPPORTED(getInferenceState, bool&, AI::QvxInference**)
UNSUPPORTED(getHumanDetectionParam, QvxFeature<QvxHumanDetectionFeature>&)
UNSUPPORTED(setHumanDetectionParam, const QvxFeature<QvxHumanDetectionFeature>&)
UNSUPPORTED(getInferenceFPSInfo, QvxFeature<QvxSourceFPS>&)
UNSUPPORTED(setInferenceFPSInfo, const QvxFeature<QvxSourceFPS>&)
void QvxVideoSourceController::destroyInference(AI::QvxInference*) const {}

} // namespace QVXSDK::Source::Controller
