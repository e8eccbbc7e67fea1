// What the main pipeline is made of before any source comes: the two mixers with a live background and a
// live silence, so that picture and sound flow from the first moment.
#include "qvxsdk/Graph/GraphImpl.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Pipeline/Chain.h"
#include "qvxsdk/Pipeline/GstHelper.h"
#include "qvxsdk/Util/ToString.h"
#include <gst/video/video.h>

namespace QVXSDK::Graph {
namespace {

const char logTag[] = "Graph";
constexpr int black = 2;          // "pattern" of the picture source
constexpr int silence = 4;        // "wave" of the sound source
constexpr int startWithFirst = 1; // "start-time-selection": the running time is far from 0 by then
constexpr unsigned previewFrames = 2;
// A sound that comes later than its time would be cut. On a busy machine threads wake up this much too late;
// without it, twelve busy programs beside the graph made up to 20 clicks a second.
constexpr GstClockTime soundReserve = 40 * GST_MSECOND;

// The pad of the next element that this one is linked to; a new reference.
GstPad* nextPad(GstElement* element)
{
    GstPad* const source = gst_element_get_static_pad(element, "src");
    GstPad* const next = gst_pad_get_peer(source);
    gst_object_unref(source);
    return next;
}

} // namespace

int GraphImpl::createVideoMixerGraph()
{
    const auto& feature = mFeature.mVideo.mValue;
    const auto& mixer = feature.mMixer.mValue;
    const std::string format =
        "video/x-raw" + GstHelper::getMemoryName(feature.mGraphicsAPI) + ", format=" + mVideoFormatName;
    const std::string rate = ", framerate=" + toString(mixer.mFrameRate);

    Chain chain(getPipeline());
    mBackgroundSource = chain.add(GstHelper::getTestName(feature.mGraphicsAPI));
    // Its picture is never shown; it gives the mixer its pace.
    GstElement* const tick = chain.addCaps(parseCaps(format + ", width=1, height=1" + rate));
    mVideoMixer = chain.add(GstHelper::getMixerName(feature.mGraphicsAPI));
    GstCaps* const output = parseCaps(format + ", width=" + std::to_string(mixer.mResolution.mWidth) +
                                      ", height=" + std::to_string(mixer.mResolution.mHeight) + rate +
                                      ", interlace-mode=progressive");
    if (output) addHDRMetadataToCaps(output);
    chain.addCaps(output);
    if (!chain.isComplete()) {
        QVX_LOG(WARNING, "Failed to create %d mixer graph.", feature.mGraphicsAPI);
        return CREATE_FAILED;
    }
    g_object_set(mBackgroundSource, "is-live", TRUE, "pattern", black, nullptr);
    g_object_set(mVideoMixer, "keep-buffer", FALSE, "start-time-selection", startWithFirst, "latency",
                 mixer.mLatency * GST_MSECOND, nullptr);
    GstHelper::setMixerBackground(mVideoMixer, mixer.mBackground);
    GstPad* const tickPad = nextPad(tick);
    g_object_set(tickPad, "ignore", TRUE, nullptr);
    gst_object_unref(tickPad);
    return createPreviewBranch(chain);
}

// A graph without a standing mixer gets its video chain with its one source: through a mixer of its own in
// pass-through mode, else as it is.
int GraphImpl::createSingleSourceGraph(Chain& chain, SourceEntry& entry)
{
    if (isPassThroughMixer()) {
        const auto& feature = mFeature.mVideo.mValue;
        const auto& mixer = feature.mMixer.mValue;
        GstElement* const source = chain.last();
        mVideoMixer = chain.add(GstHelper::getMixerName(feature.mGraphicsAPI));
        chain.addCaps(parseCaps("video/x-raw" + GstHelper::getMemoryName(feature.mGraphicsAPI) + ", format=" +
                                mVideoFormatName + ", width=" + std::to_string(mixer.mResolution.mWidth) +
                                ", height=" + std::to_string(mixer.mResolution.mHeight) +
                                ", interlace-mode=progressive, pixel-aspect-ratio=1/1"));
        if (!chain.isComplete()) return CREATE_FAILED;
        g_object_set(mVideoMixer, "start-time-selection", startWithFirst, nullptr);
        GstHelper::setMixerBackground(mVideoMixer, mixer.mBackground);
        entry.mixerPad = nextPad(source);
        if (entry.overlay) setOverlayInfo(entry, *entry.overlay, true);
    }
    return createPreviewBranch(chain);
}

// Everything behind the mixed picture: the tee for the outputs, and the preview.
int GraphImpl::createPreviewBranch(Chain& chain)
{
    const auto& feature = mFeature.mVideo.mValue;
    mVideoTee = chain.add("tee");
    GstElement* const queue = chain.addSafeQueue(previewFrames);
    if (feature.mHDR.mEnabled && hasVideoMixer()) {
        mHDRQueue = queue;
        mHDRToSDR = chain.add("qvxd3d11hdr2sdr");
        mSDRTee = chain.add("tee");
        chain.addSafeQueue(previewFrames);
    }
    if (!addPreviewSink(chain, feature.mPreview.mEnabled, feature.mPreview.mValue.mWindowId)) {
        QVX_LOG(WARNING, "Failed to create the preview.");
        return CREATE_FAILED;
    }
    mVideoOutput = chain.last();
    if (feature.mPreview.mEnabled) g_object_set(mVideoOutput, "do-render", mPreviewRendering, nullptr);
    if (mHDRToSDR) {
        g_object_set(mHDRToSDR, "max-luminance", float(feature.mHDR.mValue.mToneMapping.mMaxLuminance),
                     nullptr);
        if (feature.mPreview.mEnabled) connectHDREvent();
    }
    return setVideoMixerFPSInfo(mMixerFPS);
}

int GraphImpl::createAudioMixerGraph()
{
    const auto& mixer = mFeature.mAudio.mValue.mMixer.mValue;
    const auto caps = [&] {
        return GstHelper::createCaps(GstHelper::getInternalAudioFormat(), mixer.mSampleRate, mixer.mChannels);
    };
    Chain chain(getPipeline());
    GstElement* const source = chain.add("audiotestsrc");
    chain.addCaps(caps());
    mAudioMixer = chain.add("audiomixer");
    chain.addCaps(caps());
    mAudioTee = chain.add("tee");
    chain.add("queue");
    GstElement* const sink = chain.add("fakesink");
    if (!chain.isComplete()) {
        QVX_LOG(WARNING, "Failed to create audio mixer graph.");
        return CREATE_FAILED;
    }
    g_object_set(source, "is-live", TRUE, "wave", silence, "samplesperbuffer", mixer.mSampleRate / 100,
                 nullptr);
    g_object_set(mAudioMixer, "start-time-selection", startWithFirst, "min-upstream-latency", soundReserve,
                 "latency", mixer.mLatency * GST_MSECOND, nullptr);
    g_object_set(sink, "sync", FALSE, "async", FALSE, nullptr);
    return SUCCESS;
}

// The metadata's values have the units of GStreamer's own records.
void GraphImpl::addHDRMetadataToCaps(GstCaps* caps)
{
    if (!mFeature.mVideo.mValue.mHDR.mEnabled) return;
    const HDR::QvxHDRMetadata& data = mFeature.mVideo.mValue.mHDR.mValue.mMetadata;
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
