// Sources that capture from a device, and references to such sources of another graph.
#pragma once
#include <qvxsdk/Device/QvxDevice.h>
#include <qvxsdk/Graph/HDR/QvxHDRParam.h>
#include <qvxsdk/Source/Processor/Audio/QvxAudioProcessorParam.h>
#include <qvxsdk/Source/Processor/Video/QvxVideoProcessorParam.h>
#include <qvxsdk/Source/QvxSourceProperty.h>

namespace QVXSDK::Source {

class QVXSDK_API QvxVideoSourceProperty : public QvxSourceProperty {
public:
    QvxVideoSourceProperty() : QvxSourceProperty(SOURCE_TYPE_VIDEO) {}

    Device::QvxDevice mDevice;
    // The capture mode: one of the device's capabilities.
    QvxVideoFormat mFormat = VIDEO_FORMAT_UNKNOWN;
    QvxResolution mResolution;
    QvxFrameRate mFrameRate;
    bool mHDRGraph = false;   // pass the device's HDR video through in 10 bits
    bool mLockDevice = false; // hold the device alone
    bool mFreeze = false;     // start with the video frozen
    QvxFeature<QvxFaceDetectionFeature> mFaceDetection;
    QvxFeature<QvxHumanDetectionFeature> mHumanDetection;
    Processor::QvxVideoProcessorParam mProcessorParam;
    bool mYuvFullToLimited = false;
    QvxFeature<Graph::HDR::QvxHDRToneMapping> mHDR2SDR;
    QvxFeature<QvxSourceFPS> mFpsInfo;
    int mBufferingTimeMS = 0;

    static void getBufferingTimeRange(QvxSettingRange<int>& range);
};

class QVXSDK_API QvxAudioSourceProperty : public QvxSourceProperty {
public:
    QvxAudioSourceProperty() : QvxSourceProperty(SOURCE_TYPE_AUDIO) {}

    Device::QvxDevice mDevice;
    QvxAudioFormat mFormat = AUDIO_FORMAT_UNKNOWN;
    int mSampleRate = 0; // Hz
    int mChannels = 0;
    bool mMonitor = false; // play it on the audio output too
    Processor::QvxAudioProcessorParam mProcessorParam;
    QvxFeature<QvxSoundLevel> mLevel;
    QvxFeature<QvxAudioNoiseDetector> mNoiseDetector;
};

// The audio that the computer plays.
class QVXSDK_API QvxDesktopAudioSourceProperty : public QvxSourceProperty {
public:
    QvxDesktopAudioSourceProperty() : QvxSourceProperty(SOURCE_TYPE_DESKTOP_AUDIO) {}

    Device::QvxDevice mDevice;
    QvxAudioFormat mFormat = AUDIO_FORMAT_UNKNOWN;
    int mSampleRate = 0; // Hz
    int mChannels = 0;
    bool mMonitor = false;
    Processor::QvxAudioProcessorParam mProcessorParam;
    QvxFeature<QvxSoundLevel> mLevel;
};

class QVXSDK_API QvxReferenceSourceProperty : public QvxSourceProperty {
public:
    QvxReferenceSourceProperty() : QvxSourceProperty(SOURCE_TYPE_REFERENCE) {}

    Graph::QvxGraph* mGraph = nullptr; // the graph that holds the source
    int mSourceId = -1;
    Processor::QvxVideoProcessorParam mProcessorParam;
    QvxFeature<QvxSourceFPS> mFpsInfo;
};

} // namespace QVXSDK::Source
