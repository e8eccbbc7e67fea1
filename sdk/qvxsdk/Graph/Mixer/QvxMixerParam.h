// The two mixers of a graph, and the placement of a source in the mixed video.
#pragma once
#include <qvxsdk/Graph/QvxGraphicsAPI.h>
#include <qvxsdk/QvxBackground.h>
#include <qvxsdk/QvxFeature.h>
#include <qvxsdk/QvxFrameRate.h>
#include <qvxsdk/QvxResolution.h>
#include <qvxsdk/Source/QvxSourceFeature.h>

namespace QVXSDK::Graph::Mixer {

struct QVXSDK_API QvxVideoMixerProperty {
    QvxResolution mResolution;
    QvxFrameRate mFrameRate;
    QvxBackground mBackground;
    int mLatency = 0; // ms
    // The graph mixes nothing: it shows its one capture source at that source's rate.
    bool mPassThrough = false;

    static void getLatencyRange(QvxSettingRange<int>& range);
};

struct QVXSDK_API QvxAudioMixerProperty {
    int mSampleRate = 48000; // Hz
    int mChannels = 2;       // 1, 2 or 6
    int mLatency = 0;        // ms

    static void getSampleRateRange(QvxSettingRange<int>& range);
    static void getChannelRange(QvxSettingRange<int>& range);
    static void getLatencyRange(QvxSettingRange<int>& range);
};

// The settings that can change while the graph runs.
struct QVXSDK_API QvxVideoMixerParam {
    QvxBackground mBackground;
    int mLatency = 0; // ms
    QvxFeature<Source::QvxSourceFPS> mFpsInfo;
};

struct QVXSDK_API QvxAudioMixerParam {
    int mLatency = 0; // ms
};

struct QVXSDK_API QvxVideoOverlayInfo {
    int mX = 0;
    int mY = 0;
    QvxResolution mSize;
    int mZOrder = 0;
    int mAlpha = 100; // percent
    QvxFlipMethod mFlip = FLIP_METHOD_NONE;
    int mCropLeft = 0; // pixels of the source's own frame
    int mCropTop = 0;
    int mCropRight = 0;
    int mCropBottom = 0;

    bool operator==(const QvxVideoOverlayInfo&) const = default;
};

} // namespace QVXSDK::Graph::Mixer
