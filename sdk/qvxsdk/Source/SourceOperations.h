// The operations that a controller can invoke on a running source, grouped by topic. A source implements
// those that apply to it.
//
// Each is called with the graph's lock held and must be quick. Slow work (waiting for a frame, a file, or a
// running callback) is returned as `Unlocked`: the controller calls it after releasing the lock, when the
// source may already be gone.
#pragma once
#include "qvxsdk/Source/BaseSource.h"
#include "qvxsdk/Source/Event/SourceEventMessages.h"
#include <qvxsdk/QvxResult.h>
#include <qvxsdk/Source/Controller/QvxSourceController.h>

namespace QVXSDK::Source {

// Video effects: cameras and references to them.
class VideoEffectOperations {
public:
    virtual QvxResult getVideoProcessorParam(Processor::QvxVideoProcessorParam& param) const = 0;
    virtual QvxResult setVideoProcessorParam(const Processor::QvxVideoProcessorParam& param) = 0;

protected:
    ~VideoEffectOperations() = default;
};

// Cameras.
class VideoOperations {
public:
    using FrameCallback = Controller::QvxVideoSourceController::FrameCallback;
    using FaceDetectionParam = QvxFeature<QvxFaceDetectionFeature>;
    using ToneMapping = QvxFeature<Graph::HDR::QvxHDRToneMapping>;

    virtual Unlocked captureFrame(QvxVideoFormat format, QvxImageFrame* frame) = 0;
    virtual QvxResult startFrameCallback(const QvxResolution& size, const int& intervalMs,
                                         FrameCallback callback, void* user) = 0;
    virtual QvxResult stopFrameCallback() = 0;
    virtual QvxResult showPreview(std::uint64_t windowHandle, const Graph::QvxFlipMethod& flip) = 0;
    virtual QvxResult stopPreview() = 0;

    virtual QvxResult getBufferingTimeMS(int& milliseconds) const = 0;
    virtual QvxResult setBufferingTimeMS(const int& milliseconds) = 0;
    virtual QvxResult getFaceDetectionParam(FaceDetectionParam& param) const = 0;
    virtual QvxResult setFaceDetectionParam(const FaceDetectionParam& param) = 0;
    virtual QvxResult getFreezeState(bool& frozen) const = 0;
    virtual QvxResult setFreezeState(const bool& frozen) = 0;
    virtual QvxResult getHDR2SDR(ToneMapping& toneMapping) const = 0;
    virtual QvxResult setHDR2SDR(const ToneMapping& toneMapping) = 0;
    virtual QvxResult setToneMapping(const Graph::HDR::QvxHDRToneMapping& toneMapping) = 0;
    virtual QvxResult getYUVFullToLimitedState(bool& enabled) const = 0;
    virtual QvxResult setYUVFullToLimitedState(const bool& enabled) = 0;
    virtual Unlocked saveVideoMattingBackground(const wchar_t* path) = 0;

protected:
    ~VideoOperations() = default;
};

struct SourceRecordParam;

// A recording of one camera by itself.
class RecordOperations {
public:
    virtual Unlocked startSourceRecord(const SourceRecordParam& param) = 0;
    virtual Unlocked stopSourceRecord(std::future<QvxResult>& saved) = 0;
    virtual bool getSourceRecordState() const = 0;
    virtual bool getSourceRecordGapState() const = 0;
    virtual QvxResult getSourceRecordEncoderStats(Encoder::QvxEncoderStats& stats) const = 0;

protected:
    ~RecordOperations() = default;
};

// Audio effects: microphones and desktop audio.
class AudioEffectOperations {
public:
    virtual QvxResult getAudioProcessorParam(Processor::QvxAudioProcessorParam& param) const = 0;
    virtual QvxResult setAudioProcessorParam(const Processor::QvxAudioProcessorParam& param) = 0;

protected:
    ~AudioEffectOperations() = default;
};

// Every source with audio: the level meter and the monitor output.
class SoundOperations {
public:
    virtual QvxFeature<QvxSoundLevel> getLevelParam() const = 0;
    virtual QvxResult setLevelParam(const QvxFeature<QvxSoundLevel>& level) = 0;
    virtual bool getMonitorState() const = 0;
    virtual QvxResult setMonitorState(bool on) = 0;

protected:
    ~SoundOperations() = default;
};

// Microphones.
class AudioOperations {
public:
    using AudioCallback = Controller::QvxAudioSourceController::AudioCallback;

    virtual QvxResult getNoiseDetectorParam(QvxFeature<QvxAudioNoiseDetector>& param) const = 0;
    virtual QvxResult setNoiseDetectorParam(const QvxFeature<QvxAudioNoiseDetector>& param) = 0;
    virtual QvxResult startAudioCapturing(QvxAudioFormat format, int sampleRate, int channels,
                                          AudioCallback callback, void* user) = 0;
    virtual void stopAudioCapturing() = 0;

protected:
    ~AudioOperations() = default;
};

class ScreenOperations {
public:
    virtual QvxResult getCursorState(bool& shown) const = 0;
    virtual QvxResult setCursorState(const bool& shown) = 0;

protected:
    ~ScreenOperations() = default;
};

class TextOperations {
public:
    virtual QvxResult getTextParam(QvxTextParam& param) const = 0;
    virtual QvxResult setTextParam(const QvxTextParam& param) = 0;
    virtual QvxResult showPreview(std::uint64_t windowHandle) = 0;
    virtual QvxResult stopPreview() = 0;

protected:
    ~TextOperations() = default;
};

} // namespace QVXSDK::Source
