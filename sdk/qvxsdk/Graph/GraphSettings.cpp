// What can change while the graph runs. Every setting is also kept for the next time that the graph is
// created.
#include "qvxsdk/DataFlow/Snapshot.h"
#include "qvxsdk/Graph/GraphImpl.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Pipeline/GstHelper.h"

namespace QVXSDK::Graph {
namespace {

const char logTag[] = "Graph";

void setLatency(GstElement* mixer, int milliseconds)
{
    if (mixer) g_object_set(mixer, "latency", guint64(milliseconds) * GST_MSECOND, nullptr);
}

} // namespace

int GraphImpl::getVideoMixerInfo(Mixer::QvxVideoMixerParam& param) const
{
    if (!hasVideoMixer() && !isPassThroughMixer()) {
        QVX_LOG(WARNING, "Video mixer feature is not enabled");
        return WRONG_STATE;
    }
    const auto& mixer = mFeature.mVideo.mValue.mMixer.mValue;
    param.mBackground = mixer.mBackground;
    param.mLatency = mixer.mLatency;
    param.mFpsInfo = mMixerFPS;
    return SUCCESS;
}

int GraphImpl::setVideoMixerInfo(const Mixer::QvxVideoMixerParam& param)
{
    if (!isVideoMixerParamValid(param)) {
        QVX_LOG(WARNING, "Invalid video mixer parameter");
        return INVALID_PARAMETER;
    }
    if (!hasVideoMixer() && !isPassThroughMixer()) {
        QVX_LOG(WARNING, "Video mixer feature is not enabled");
        return WRONG_STATE;
    }
    auto& mixer = mFeature.mVideo.mValue.mMixer.mValue;
    if (mVideoMixer && !(param.mBackground == mixer.mBackground))
        GstHelper::setMixerBackground(mVideoMixer, param.mBackground);
    if (param.mLatency != mixer.mLatency) setLatency(mVideoMixer, param.mLatency);
    mixer.mBackground = param.mBackground;
    mixer.mLatency = param.mLatency;
    return setVideoMixerFPSInfo(param.mFpsInfo);
}

int GraphImpl::setVideoMixerFPSInfo(const QvxFeature<Source::QvxSourceFPS>& info)
{
    constexpr int noSource = -1;
    mMixerFPS = info;
    mFPSMonitor.setCallback(info, noSource);
    if (!info.mEnabled) {
        mFPSMonitor.detach();
    } else if (mVideoMixer && !mFPSMonitor.isAttached()) {
        GstPad* const pad = gst_element_get_static_pad(mVideoMixer, "src");
        mFPSMonitor.attach(pad);
        gst_object_unref(pad);
    }
    return SUCCESS;
}

int GraphImpl::getAudioMixerInfo(Mixer::QvxAudioMixerParam& param) const
{
    if (!hasAudioMixer()) {
        QVX_LOG(WARNING, "Audio mixer feature is not enabled");
        return WRONG_STATE;
    }
    param.mLatency = mFeature.mAudio.mValue.mMixer.mValue.mLatency;
    return SUCCESS;
}

int GraphImpl::setAudioMixerInfo(const Mixer::QvxAudioMixerParam& param)
{
    if (!isAudioMixerParamValid(param)) return INVALID_PARAMETER;
    if (!hasAudioMixer()) {
        QVX_LOG(WARNING, "Audio mixer feature is not enabled");
        return WRONG_STATE;
    }
    int& latency = mFeature.mAudio.mValue.mMixer.mValue.mLatency;
    if (param.mLatency != latency) setLatency(mAudioMixer, param.mLatency);
    latency = param.mLatency;
    return SUCCESS;
}

int GraphImpl::getHDRToneMapping(HDR::QvxHDRToneMapping& toneMapping) const
{
    if (!mFeature.mVideo.mValue.mHDR.mEnabled) {
        QVX_LOG(WARNING, "HDR feature is not enabled");
        return WRONG_STATE;
    }
    toneMapping = mFeature.mVideo.mValue.mHDR.mValue.mToneMapping;
    return SUCCESS;
}

int GraphImpl::setHDRToneMapping(const HDR::QvxHDRToneMapping& toneMapping)
{
    if (!isHDRPropertyValid(toneMapping)) return INVALID_PARAMETER;
    if (!mFeature.mVideo.mValue.mHDR.mEnabled) {
        QVX_LOG(WARNING, "HDR feature is not enabled");
        return WRONG_STATE;
    }
    if (mHDRToSDR) g_object_set(mHDRToSDR, "max-luminance", float(toneMapping.mMaxLuminance), nullptr);
    for (auto& [id, entry] : mSources)
        if (entry.source->getSourceType() == Source::SOURCE_TYPE_VIDEO)
            entry.source->setPreviewMaxLuminance(toneMapping.mMaxLuminance);
    mFeature.mVideo.mValue.mHDR.mValue.mToneMapping = toneMapping;
    return SUCCESS;
}

// The picture is taken and encoded without the lock: the graph goes on meanwhile, and may even end.
int GraphImpl::takeSnapshot(const QvxImageFormat& format, const wchar_t* path)
{
    GstPad* pad = nullptr;
    int luminance = 0;
    bool onBlack = false;
    {
        std::lock_guard lock(mLock);
        if (!isRunning()) {
            QVX_LOG(WARNING, "Only a running graph can be snapshotted.");
            return NOT_READY;
        }
        if (!mFeature.mVideo.mEnabled) {
            QVX_LOG(WARNING, "Only support to snapshot a graph contains video.");
            return NOT_READY;
        }
        if (mVideoTee) pad = gst_element_get_static_pad(mVideoTee, "sink");
        onBlack = isTransparent();
        luminance = mFeature.mVideo.mValue.mHDR.mValue.mToneMapping.mMaxLuminance;
    }
    if (!pad) {
        QVX_LOG(WARNING, "Cannot find the snapshot point.");
        return OPERATION_FAILED;
    }
    const int result = DataFlow::Snapshot::fromPad(getName(), pad, format, path, luminance, onBlack);
    gst_object_unref(pad);
    return result;
}

} // namespace QVXSDK::Graph
