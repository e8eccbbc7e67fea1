// Settings that can change while the graph runs. Each is stored in the feature, so it survives destroyGraph.
#include "qvxsdk/DataFlow/Snapshot.h"
#include "qvxsdk/Graph/GraphImpl.h"
#include "qvxsdk/Log/Logger.h"
#include <utility>

namespace QVXSDK::Graph {
namespace {

const char logTag[] = "Graph";

} // namespace

QvxResult GraphImpl::getVideoMixerInfo(Mixer::QvxVideoMixerParam& param) const
{
    if (!hasVideoMixer(mFeature) && !isPassThroughMixer(mFeature)) {
        QVX_LOG(WARNING, "Video mixer feature is not enabled");
        return WRONG_STATE;
    }
    const auto& mixer = mFeature.mVideo.mValue.mMixer.mValue;
    param.mBackground = mixer.mBackground;
    param.mLatency = mixer.mLatency;
    param.mFpsInfo = mVideo.getFPSInfo();
    return SUCCESS;
}

QvxResult GraphImpl::setVideoMixerInfo(const Mixer::QvxVideoMixerParam& param)
{
    if (!isVideoMixerParamValid(param)) {
        QVX_LOG(WARNING, "Invalid video mixer parameter");
        return INVALID_PARAMETER;
    }
    if (!hasVideoMixer(mFeature) && !isPassThroughMixer(mFeature)) {
        QVX_LOG(WARNING, "Video mixer feature is not enabled");
        return WRONG_STATE;
    }
    auto& mixer = mFeature.mVideo.mValue.mMixer.mValue;
    if (!(std::exchange(mixer.mBackground, param.mBackground) == param.mBackground)) mVideo.applyBackground();
    mixer.mLatency = param.mLatency;
    mVideo.applyLatency();
    mVideo.setFPSInfo(param.mFpsInfo);
    return SUCCESS;
}

QvxResult GraphImpl::getAudioMixerInfo(Mixer::QvxAudioMixerParam& param) const
{
    if (!hasAudioMixer(mFeature)) {
        QVX_LOG(WARNING, "Audio mixer feature is not enabled");
        return WRONG_STATE;
    }
    param.mLatency = mFeature.mAudio.mValue.mMixer.mValue.mLatency;
    return SUCCESS;
}

QvxResult GraphImpl::setAudioMixerInfo(const Mixer::QvxAudioMixerParam& param)
{
    if (!isAudioMixerParamValid(param)) return INVALID_PARAMETER;
    if (!hasAudioMixer(mFeature)) {
        QVX_LOG(WARNING, "Audio mixer feature is not enabled");
        return WRONG_STATE;
    }
    mFeature.mAudio.mValue.mMixer.mValue.mLatency = param.mLatency;
    mAudio.applyLatency();
    return SUCCESS;
}

QvxResult GraphImpl::getHDRToneMapping(HDR::QvxHDRToneMapping& toneMapping) const
{
    if (!mFeature.mVideo.mValue.mHDR.mEnabled) {
        QVX_LOG(WARNING, "HDR feature is not enabled");
        return WRONG_STATE;
    }
    toneMapping = mFeature.mVideo.mValue.mHDR.mValue.mToneMapping;
    return SUCCESS;
}

QvxResult GraphImpl::setHDRToneMapping(const HDR::QvxHDRToneMapping& toneMapping)
{
    if (!isHDRPropertyValid(toneMapping)) return INVALID_PARAMETER;
    if (!mFeature.mVideo.mValue.mHDR.mEnabled) {
        QVX_LOG(WARNING, "HDR feature is not enabled");
        return WRONG_STATE;
    }
    mPreviews.setMaxLuminance(toneMapping.mMaxLuminance);
    mSources.setMaxLuminance(toneMapping.mMaxLuminance);
    mFeature.mVideo.mValue.mHDR.mValue.mToneMapping = toneMapping;
    return SUCCESS;
}

QvxResult GraphImpl::startPreview()
{
    if (getState() == NotCreated) {
        QVX_LOG(WARNING, "Pipeline is not ready yet.");
        return NOT_READY;
    }
    return mPreviews.setRendering(true);
}

QvxResult GraphImpl::addPreview(std::uint64_t windowHandle, int& previewId)
{
    if (!isRunning()) {
        QVX_LOG(WARNING, "Cannot add preview if pipeline is not running");
        return WRONG_STATE;
    }
    return mPreviews.add(windowHandle, previewId);
}

// The frame is taken and encoded without the lock; the graph may even be destroyed meanwhile.
QvxResult GraphImpl::takeSnapshot(const QvxImageFormat& format, const wchar_t* path)
{
    std::unique_lock lock(mLock);
    if (!isRunning()) {
        QVX_LOG(WARNING, "Only a running graph can be snapshotted.");
        return NOT_READY;
    }
    if (!mFeature.mVideo.mEnabled) {
        QVX_LOG(WARNING, "Only support to snapshot a graph contains video.");
        return NOT_READY;
    }
    if (!hasVideoMixer(mFeature) && !mSources.getSingleVideoFormat()) {
        QVX_LOG(WARNING, "Cannot find the snapshot point.");
        return OPERATION_FAILED;
    }
    const GstPtr<GstPad> pad(gst_element_get_static_pad(getVideoTee(), "sink"));
    const bool onBlack =
        isTransparent() || !mFeature.mVideo.mValue.mMixer.mEnabled; // it may show such a graph
    const int luminance = mFeature.mVideo.mValue.mHDR.mValue.mToneMapping.mMaxLuminance;
    lock.unlock();
    const DataFlow::Demand::Claim claim(getVideoFeed().demand);
    return DataFlow::Snapshot::fromPad(getName(), pad.get(), format, path, luminance, onBlack);
}

} // namespace QVXSDK::Graph
