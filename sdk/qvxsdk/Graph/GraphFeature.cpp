#include "qvxsdk/Graph/GraphFeature.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Util/ToString.h"
#include <algorithm>
#include <gst/video/video.h>
#include <qvxsdk/Graph/QvxGraph.h>

namespace QVXSDK::Graph {
namespace {

const char logTag[] = "Graph";
constexpr int maxMixerSide = 16383; // a larger frame takes a gigabyte

// `what` begins the log message.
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

bool hasVideoMixer(const QvxGraphFeature& feature)
{
    const auto& mixer = feature.mVideo.mValue.mMixer;
    return feature.mVideo.mEnabled && mixer.mEnabled && !mixer.mValue.mPassThrough;
}

bool isPassThroughMixer(const QvxGraphFeature& feature)
{
    const auto& mixer = feature.mVideo.mValue.mMixer;
    return feature.mVideo.mEnabled && mixer.mEnabled && mixer.mValue.mPassThrough;
}

bool hasAudioMixer(const QvxGraphFeature& feature)
{
    return feature.mAudio.mEnabled && feature.mAudio.mValue.mMixer.mEnabled;
}

bool isGraphFeatureValid(const QvxGraphFeature& feature)
{
    const auto& audio = feature.mAudio.mValue.mMixer.mValue;
    if (hasAudioMixer(feature)) {
        if (!isWithin(audio.mSampleRate, audio.getSampleRateRange, "Audio sample rate", __func__) ||
            !isWithin(audio.mChannels, audio.getChannelRange, "Audio channel", __func__) ||
            !isWithin(audio.mLatency, audio.getLatencyRange, "Audio mixer latency", __func__))
            return false;
        if (audio.mChannels > 2 && audio.mChannels != 6) {
            QVX_LOG(WARNING, "Unsupported audio channels %d", audio.mChannels);
            return false;
        }
    }
    if (!feature.mVideo.mEnabled) return true;
    const auto& video = feature.mVideo.mValue;
    if (video.mHDR.mEnabled && video.mGraphicsAPI == GRAPHICS_API_NONE) {
        QVX_LOG(WARNING, "HDR is only supported on GRAPHICS_API_D3D11");
        return false;
    }
    if (!isGraphicsApiSupported(video.mGraphicsAPI)) {
        QVX_LOG(WARNING, "Graphics API %d is not supported", video.mGraphicsAPI);
        return false;
    }
    if (!video.mMixer.mEnabled) return true;
    const auto& mixer = video.mMixer.mValue;
    const auto [shorter, longer] = std::minmax(mixer.mResolution.mWidth, mixer.mResolution.mHeight);
    if (longer > maxMixerSide || (shorter < 1 && !mixer.mPassThrough)) {
        QVX_LOG(WARNING, "Invalid resolution. [%s]", toString(mixer.mResolution).c_str());
        return false;
    }
    if (mixer.mPassThrough) return true;
    if (!mixer.mFrameRate.mNumerator || !mixer.mFrameRate.mDenominator) {
        QVX_LOG(WARNING, "Invalid frame rate. [%s]", toString(mixer.mFrameRate).c_str());
        return false;
    }
    return isWithin(mixer.mLatency, mixer.getLatencyRange, "Video mixer latency", __func__);
}

bool isHDRPropertyValid(const HDR::QvxHDRToneMapping& toneMapping)
{
    return isWithin(toneMapping.mMaxLuminance, toneMapping.getLuminanceRange, "Luminance", __func__);
}

bool isVideoMixerParamValid(const Mixer::QvxVideoMixerParam& param)
{
    return isWithin(param.mLatency, Mixer::QvxVideoMixerProperty::getLatencyRange, "Video mixer latency",
                    __func__);
}

bool isAudioMixerParamValid(const Mixer::QvxAudioMixerParam& param)
{
    return isWithin(param.mLatency, Mixer::QvxAudioMixerProperty::getLatencyRange, "Audio mixer latency",
                    __func__);
}

bool isVideoOverlayInfoValid(const Mixer::QvxVideoOverlayInfo& overlay)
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

// The metadata uses the same units as GStreamer.
void addHDRMetadataToCaps(const QvxGraphFeature& feature, GstCaps* caps)
{
    if (!feature.mVideo.mValue.mHDR.mEnabled) return;
    const HDR::QvxHDRMetadata& data = feature.mVideo.mValue.mHDR.mValue.mMetadata;
    const auto narrow = [](int value) { return static_cast<guint16>(value); };
    GstVideoMasteringDisplayInfo display{};
    display.display_primaries[0] = {narrow(data.mDisplayPrimariesX0), narrow(data.mDisplayPrimariesY0)};
    display.display_primaries[1] = {narrow(data.mDisplayPrimariesX1), narrow(data.mDisplayPrimariesY1)};
    display.display_primaries[2] = {narrow(data.mDisplayPrimariesX2), narrow(data.mDisplayPrimariesY2)};
    display.white_point = {narrow(data.mWhitePointX), narrow(data.mWhitePointY)};
    display.max_display_mastering_luminance = data.mMaxMasteringLuminance;
    display.min_display_mastering_luminance = data.mMinMasteringLuminance;
    const GstVideoMasteringDisplayInfo none{};
    if (!gst_video_mastering_display_info_is_equal(&display, &none))
        gst_video_mastering_display_info_add_to_caps(&display, caps);
    GstVideoContentLightLevel light{};
    light.max_content_light_level = narrow(data.mMaxCLL);
    light.max_frame_average_light_level = narrow(data.mMaxFALL);
    gst_video_content_light_level_add_to_caps(&light, caps);
}

} // namespace QVXSDK::Graph
