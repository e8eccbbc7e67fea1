// What a graph accepts. Each of these logs why it refuses.
#include "qvxsdk/Graph/GraphImpl.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Util/ToString.h"
#include <algorithm>

namespace QVXSDK::Graph {
namespace {

const char logTag[] = "Graph";

// `what` is the beginning of the message.
bool isWithin(int value, void (*getRange)(QvxSettingRange<int>&), const char* what, const char* function)
{
    QvxSettingRange<int> range;
    getRange(range);
    if (value >= range.mMin && value <= range.mMax) return true;
    QVX_LOG_AS(function, WARNING, "%s is out of range. [%d-%d].", what, range.mMin, range.mMax);
    return false;
}

bool isGraphicsApiSupported(QvxGraphicsAPI api)
{
    const QvxList<QvxGraphicsAPI> supported = QvxGraphicsAPIInfo::getSupportedGraphicsAPI();
    return std::find(supported.begin(), supported.end(), api) != supported.end();
}

} // namespace

bool GraphImpl::isGraphFeatureValid() const
{
    const auto& audio = mFeature.mAudio.mValue.mMixer.mValue;
    if (hasAudioMixer()) {
        if (!isWithin(audio.mSampleRate, audio.getSampleRateRange, "Audio sample rate", __func__) ||
            !isWithin(audio.mChannels, audio.getChannelRange, "Audio channel", __func__) ||
            !isWithin(audio.mLatency, audio.getLatencyRange, "Audio mixer latency", __func__))
            return false;
        if (audio.mChannels > 2 && audio.mChannels != 6) {
            QVX_LOG(WARNING, "Unsupported audio channels %d", audio.mChannels);
            return false;
        }
    }
    if (!mFeature.mVideo.mEnabled) return true;
    const auto& video = mFeature.mVideo.mValue;
    if (!isGraphicsApiSupported(video.mGraphicsAPI)) {
        QVX_LOG(WARNING, "Graphics API %d is not supported", video.mGraphicsAPI);
        return false;
    }
    if (!hasVideoMixer()) return true;
    const auto& mixer = video.mMixer.mValue;
    if (mixer.mResolution.mWidth < 1 || mixer.mResolution.mHeight < 1) {
        QVX_LOG(WARNING, "Invalid resolution. [%s]", toString(mixer.mResolution).c_str());
        return false;
    }
    if (!mixer.mFrameRate.mNumerator || !mixer.mFrameRate.mDenominator) {
        QVX_LOG(WARNING, "Invalid frame rate. [%s]", toString(mixer.mFrameRate).c_str());
        return false;
    }
    return isWithin(mixer.mLatency, mixer.getLatencyRange, "Video mixer latency", __func__);
}

bool GraphImpl::isHDRPropertyValid(const HDR::QvxHDRToneMapping& toneMapping) const
{
    return isWithin(toneMapping.mMaxLuminance, toneMapping.getLuminanceRange, "Luminance", __func__);
}

bool GraphImpl::isVideoMixerParamValid(const Mixer::QvxVideoMixerParam& param) const
{
    return isWithin(param.mLatency, Mixer::QvxVideoMixerProperty::getLatencyRange, "Video mixer latency",
                    __func__);
}

bool GraphImpl::isAudioMixerParamValid(const Mixer::QvxAudioMixerParam& param) const
{
    return isWithin(param.mLatency, Mixer::QvxAudioMixerProperty::getLatencyRange, "Audio mixer latency",
                    __func__);
}

bool GraphImpl::isVideoOverlayInfoValid(const Mixer::QvxVideoOverlayInfo& overlay) const
{
    if (overlay.mSize.mWidth < 0 || overlay.mSize.mHeight < 0) {
        QVX_LOG(WARNING, "Invalid resolution. [%s]", toString(overlay.mSize).c_str());
        return false;
    }
    if (overlay.mAlpha < 0 || overlay.mAlpha > 100) {
        QVX_LOG(WARNING, "Invalid opacity. [%d]", overlay.mAlpha);
        return false;
    }
    if (overlay.mCropLeft < 0 || overlay.mCropTop < 0 || overlay.mCropRight < 0 || overlay.mCropBottom < 0) {
        QVX_LOG(WARNING, "Invalid cropping parameters.[Left: %d Top: %d Right: %d Bottom: %d]",
                overlay.mCropLeft, overlay.mCropTop, overlay.mCropRight, overlay.mCropBottom);
        return false;
    }
    return true;
}

// Graph and reference sources have conditions of their own, in addSource.
bool GraphImpl::isSourceValid(Source::QvxSourceType type) const
{
    using namespace Source;
    const char* refusal = nullptr;
    const bool isSound = type == SOURCE_TYPE_AUDIO || type == SOURCE_TYPE_DESKTOP_AUDIO;
    const bool isMixedPicture = type == SOURCE_TYPE_IMAGE || type == SOURCE_TYPE_SCREEN ||
                                type == SOURCE_TYPE_WINDOW || type == SOURCE_TYPE_TEXT;
    if (type == SOURCE_TYPE_VIDEO && !mFeature.mVideo.mEnabled)
        refusal = "The graph is not support video.";
    else if (type == SOURCE_TYPE_VIDEO && !hasVideoMixer() && findFirstSource(SOURCE_TYPE_VIDEO))
        refusal = "The graph supports only one video.";
    else if (isSound && !mFeature.mAudio.mEnabled)
        refusal = "The graph is not support audio.";
    else if (type == SOURCE_TYPE_AUDIO && !hasAudioMixer() && findFirstSource(SOURCE_TYPE_AUDIO))
        refusal = "The graph supports only one audio.";
    else if (isMixedPicture && !hasVideoMixer())
        refusal = "The source is not support if video mixer is disabled";
    else if (isRunning() && type == SOURCE_TYPE_VIDEO && !hasVideoMixer())
        refusal = "Add source before graph running if the video mixer is not enabled";
    else if (isRunning() && isSound && !hasAudioMixer())
        refusal = "Add source before graph running if the audio mixer is not enabled";
    if (refusal) QVX_LOG(WARNING, "%s", refusal);
    return !refusal;
}

} // namespace QVXSDK::Graph
