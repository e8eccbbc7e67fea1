// The feature that a graph is constructed with. It is fixed for the life of the graph.
#pragma once
#include <qvxsdk/Graph/HDR/QvxHDRParam.h>
#include <qvxsdk/Graph/Mixer/QvxMixerParam.h>
#include <qvxsdk/Graph/QvxGraphicsAPI.h>

namespace QVXSDK::Graph {

struct QVXSDK_API QvxPreviewProperty {
    unsigned int mWindowId = 0; // the native window to draw into; 0 none
    bool mVsync = false;
};

struct QVXSDK_API QvxAudioGraphFeature {
    QvxFeature<Mixer::QvxAudioMixerProperty> mMixer;
};

struct QVXSDK_API QvxVideoGraphFeature {
    QvxGraphicsAPI mGraphicsAPI = GRAPHICS_API_D3D11;
    QvxFeature<Mixer::QvxVideoMixerProperty> mMixer;
    QvxFeature<QvxPreviewProperty> mPreview;
    QvxFeature<HDR::QvxHDRProperty> mHDR;
};

struct QVXSDK_API QvxGraphFeature {
    QvxFeature<QvxAudioGraphFeature> mAudio;
    QvxFeature<QvxVideoGraphFeature> mVideo;
};

} // namespace QVXSDK::Graph
