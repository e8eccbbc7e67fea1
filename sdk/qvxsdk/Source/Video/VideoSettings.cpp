// The run-time settings of a camera. Each is stored in the property, for a pipeline that is built later, and
// applied to a running one at once.
#include "platform/gst/ptr.h"
#include "qvxsdk/DataFlow/Snapshot.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Pipeline/GstHelper.h"
#include "qvxsdk/Pipeline/TeeBranch.h"
#include "qvxsdk/Source/Video/VideoSource.h"
#include "qvxsdk/Util/ImageFrame.h"
#include <gst/video/videooverlay.h>

using namespace std::chrono_literals;

namespace QVXSDK::Source {
namespace {

const char logTag[] = "VideoSource";
constexpr auto captureLimit = 1s;
constexpr unsigned previewFrames = 2;

Unlocked immediately(QvxResult result)
{
    return [result] { return result; };
}

} // namespace

// --- Elements that come and go -----------------------------------------------------------------------------

void VideoSource::addOption(Chain& chain, Option& option)
{
    option.element = GstHelper::createElement(getPipeline(), option.factory);
    if (option.element && !chain.link(option.element)) option.element = nullptr;
}

bool VideoSource::insertOption(GstElement* anchor, Option& option)
{
    if (option.element) return false;
    GstElement* const element = GstHelper::createElement(option.factory);
    if (element && GstHelper::insertElement(anchor, element)) option.element = element;
    return option.element;
}

void VideoSource::removeOption(Option& option)
{
    if (option.element && GstHelper::removeElement(option.element)) option.element = nullptr;
}

// --- Settings ----------------------------------------------------------------------------------------------

QvxResult VideoSource::getBufferingTimeMS(int& milliseconds) const
{
    milliseconds = mProperty.mBufferingTimeMS;
    return SUCCESS;
}

QvxResult VideoSource::setBufferingTimeMS(const int& milliseconds)
{
    if (milliseconds < 0) {
        QVX_LOG(WARNING, "interval cannot be negative");
        return INVALID_PARAMETER;
    }
    if (milliseconds == mProperty.mBufferingTimeMS) return SUCCESS;
    mProperty.mBufferingTimeMS = milliseconds;
    if (getState() != Running) return SUCCESS;
    if (milliseconds > 0)
        insertOption(mColours, mStabilizer);
    else
        removeOption(mStabilizer);
    applyBuffering();
    return SUCCESS;
}

void VideoSource::applyBuffering()
{
    if (mStabilizer.element)
        g_object_set(mStabilizer.element, "latency", guint64(mProperty.mBufferingTimeMS) * GST_MSECOND,
                     nullptr);
}

QvxResult VideoSource::getFreezeState(bool& frozen) const
{
    frozen = mProperty.mFreeze;
    return SUCCESS;
}

QvxResult VideoSource::setFreezeState(const bool& frozen)
{
    if (frozen == mProperty.mFreeze) return SUCCESS;
    mProperty.mFreeze = frozen;
    if (getState() != Running) return SUCCESS;
    if (frozen)
        insertOption(mColours, mFreeze);
    else
        removeOption(mFreeze);
    return SUCCESS;
}

QvxResult VideoSource::getFaceDetectionParam(FaceDetectionParam& param) const
{
    param = mProperty.mFaceDetection;
    return SUCCESS;
}

QvxResult VideoSource::setFaceDetectionParam(const FaceDetectionParam& param)
{
    const bool running = getState() == Running;
    if (running && !param.mEnabled && mProperty.mFaceDetection.mEnabled &&
        mProperty.mProcessorParam.isProcessorEnabled(Processor::FACE_STICKER)) {
        QVX_LOG(WARNING, "If you want to disable face detection, stop face sticker first.");
        return INVALID_PARAMETER;
    }
    const FaceDetectionParam before = mProperty.mFaceDetection;
    mProperty.mFaceDetection = param;
    mFaceDetection.setParam(param);
    if (!running) return SUCCESS;
    if (!param.mEnabled)
        removeOption(mFaces);
    else if (mFaces.element)
        mFaceDetection.update(mFaces.element, before.mValue);
    else if (insertOption(mQueue, mFaces))
        mFaceDetection.configure(mFaces.element, mFlip);
    mProperty.mFaceDetection.mEnabled = mFaces.element;
    return mProperty.mFaceDetection.mEnabled == param.mEnabled ? SUCCESS : OPERATION_FAILED;
}

void VideoSource::setFlipMethod(Graph::QvxFlipMethod flip)
{
    mFlip = flip;
    FaceDetection::setFlipMethod(mFaces.element, flip);
    mEffects.setFlipMethod(flip);
}

QvxResult VideoSource::getHDR2SDR(ToneMapping& toneMapping) const
{
    toneMapping = mProperty.mHDR2SDR;
    return SUCCESS;
}

QvxResult VideoSource::setHDR2SDR(const ToneMapping& toneMapping)
{
    if (mApi != Graph::GRAPHICS_API_D3D11) return NOT_SUPPORTED;
    mProperty.mHDR2SDR = toneMapping;
    if (getState() != Running) return SUCCESS;
    applyColours();
    switchToneMapping(toneMapping.mEnabled);
    applyToneMapping();
    updatePreviewToneMapping();
    return toneMapping.mEnabled == bool(mHDRToSDR.element) ? SUCCESS : OPERATION_FAILED;
}

// Both elements change in one step: on its own the mapper would refuse 8-bit frames and end the stream.
void VideoSource::switchToneMapping(bool on)
{
    if (on == bool(mHDRToSDR.element)) return;
    if (!on) {
        if (GstHelper::blockAndRemoveElements({mTenBits.element, mHDRToSDR.element}))
            mTenBits.element = mHDRToSDR.element = nullptr;
        return;
    }
    GstElement* const converter = GstHelper::createElement(mTenBits.factory);
    GstElement* const mapper = GstHelper::createElement(mHDRToSDR.factory);
    if (!converter || !mapper || !GstHelper::insertElements(mUploaded, {converter, mapper})) return;
    mTenBits.element = converter;
    mHDRToSDR.element = mapper;
}

QvxResult VideoSource::setToneMapping(const Graph::HDR::QvxHDRToneMapping& toneMapping)
{
    if (!mProperty.mHDR2SDR.mEnabled) {
        QVX_LOG(WARNING, "HDR to SDK is not enabled");
        return WRONG_STATE;
    }
    mProperty.mHDR2SDR.mValue = toneMapping;
    applyToneMapping();
    return SUCCESS;
}

void VideoSource::applyToneMapping()
{
    if (mHDRToSDR.element)
        g_object_set(mHDRToSDR.element, "max-luminance", float(mProperty.mHDR2SDR.mValue.mMaxLuminance),
                     nullptr);
}

QvxResult VideoSource::getYUVFullToLimitedState(bool& enabled) const
{
    enabled = mProperty.mYuvFullToLimited;
    return SUCCESS;
}

QvxResult VideoSource::setYUVFullToLimitedState(const bool& enabled)
{
    mProperty.mYuvFullToLimited = enabled;
    if (getState() != NotCreated) applyColours();
    return SUCCESS;
}

// --- Effects -----------------------------------------------------------------------------------------------

QvxResult VideoSource::getVideoProcessorParam(Processor::QvxVideoProcessorParam& param) const
{
    param = mProperty.mProcessorParam;
    return SUCCESS;
}

QvxResult VideoSource::setVideoProcessorParam(const Processor::QvxVideoProcessorParam& param)
{
    mProperty.mProcessorParam = param;
    return mEffects.update(param);
}

Unlocked VideoSource::saveVideoMattingBackground(const wchar_t* path)
{
    if (getState() != Running) {
        QVX_LOG(WARNING, "Source is not running");
        return immediately(NOT_RUNNING);
    }
    return [save = mEffects.saveMattingBackground(path), demand = mDemand] {
        const DataFlow::Demand::Claim claim(demand);
        return save();
    };
}

// --- Pictures for the host ---------------------------------------------------------------------------------

Unlocked VideoSource::captureFrame(QvxVideoFormat format, QvxImageFrame* frame)
{
    if (!frame) {
        QVX_LOG(WARNING, "frame cannot be null");
        return immediately(INVALID_PARAMETER);
    }
    if (getState() != Running) {
        QVX_LOG(WARNING, "Source is not running");
        return immediately(NOT_RUNNING);
    }
    const std::shared_ptr<GstPad> pad(gst_element_get_static_pad(mOutputSink, "sink"), gst_object_unref);
    return [pad, format, frame, api = mApi, name = getName(), demand = mDemand] {
        const DataFlow::Demand::Claim claim(demand);
        const GstPtr<GstSample> sample(DataFlow::waitForFrame(pad.get(), captureLimit));
        if (!sample) {
            QVX_LOG_AS("captureFrame", WARNING, "Capture frame timeout");
            return FAILED;
        }
        GstSample* const picture = GstHelper::downloadSample(sample.get(), format, api, name.c_str());
        return fillImageFrame(*frame, picture) ? SUCCESS : FAILED;
    };
}

QvxResult VideoSource::startFrameCallback(const QvxResolution& size, const int& intervalMs,
                                          FrameCallback callback, void* user)
{
    const struct {
        bool applies;
        QvxResult result;
        const char* why;
    } refusals[] = {{intervalMs < 0, INVALID_PARAMETER, "interval cannot be negative"},
                    {size.mWidth <= 0 || size.mHeight <= 0, INVALID_PARAMETER, "The size is empty."},
                    {getState() != Running, NOT_RUNNING, "Source is not running"},
                    {mFrameReader.isRunning(), WRONG_STATE, "Frame callback is ready started."},
                    {!callback, INVALID_PARAMETER, "Callback function is NULL."}};
    for (const auto& refusal : refusals) {
        if (!refusal.applies) continue;
        QVX_LOG(WARNING, "%s", refusal.why);
        return refusal.result;
    }
    const GstPtr<GstPad> pad(gst_element_get_static_pad(mOutputTee, "sink"));
    mFrameReader.start(pad.get(), size, intervalMs, callback, user);
    mFrameReaderClaim.set(DataFlow::Demand::Full);
    return SUCCESS;
}

QvxResult VideoSource::stopFrameCallback()
{
    if (!mFrameReader.isRunning()) {
        QVX_LOG(WARNING, "Frame callback is not started.");
        return WRONG_STATE;
    }
    mFrameReader.stop();
    mFrameReaderClaim.set(DataFlow::Demand::Idle);
    return SUCCESS;
}

// --- Preview -----------------------------------------------------------------------------------------------

// queue ! [HDR to SDR] ! flip, on black ! window
QvxResult VideoSource::showPreview(std::uint64_t windowHandle, const Graph::QvxFlipMethod& flip)
{
    if (getState() != Running) {
        QVX_LOG(WARNING, "Can not show preview if not running");
        return NOT_RUNNING;
    }
    if (mPreview) {
        QVX_LOG(WARNING, "Preview is already started");
        return WRONG_STATE;
    }
    GstElement* const bin = gst_bin_new(nullptr);
    addElement(bin);
    Chain chain(bin);
    // A window that the user closes must not end the capture.
    GstElement* const queue = chain.addSafeQueue(previewFrames);
    GstElement* const toneMapping = isHDROutput() ? chain.add(mPreviewHDRToSDR.factory) : nullptr;
    GstElement* const turned = chain.add(GstHelper::getTransformationName(mApi));
    GstElement* const window = chain.add(GstHelper::getPreviewName(mApi));
    if (!window || !addGhostPad(bin, chain.elements().front(), "sink")) {
        GstHelper::dropElement(bin);
        return CREATE_FAILED;
    }
    constexpr int black = 1;
    g_object_set(turned, "background", black, "flip-method", GstHelper::getFlipMethod(flip), nullptr);
    g_object_set(window, "sync", FALSE, "vsync", mGraph.getVideoFeature().mPreview.mValue.mVsync, nullptr);
    if (windowHandle) gst_video_overlay_set_window_handle(GST_VIDEO_OVERLAY(window), windowHandle);
    mPreview = bin;
    mPreviewQueue = queue;
    mPreviewHDRToSDR.element = toneMapping;
    setPreviewMaxLuminance(mPreviewLuminance);
    gst_element_sync_state_with_parent(bin);
    Graph::linkToTee(mOutputTee, bin);
    return SUCCESS;
}

QvxResult VideoSource::stopPreview()
{
    if (!mPreview) {
        QVX_LOG(WARNING, "Preview is already stopped");
        return WRONG_STATE;
    }
    Graph::unlinkFromTee(mPreview);
    GstHelper::dropElement(mPreview);
    mPreview = mPreviewQueue = mPreviewHDRToSDR.element = nullptr;
    return SUCCESS;
}

void VideoSource::updatePreviewToneMapping()
{
    if (!mPreview) return;
    if (isHDROutput())
        insertOption(mPreviewQueue, mPreviewHDRToSDR);
    else
        removeOption(mPreviewHDRToSDR);
    setPreviewMaxLuminance(mPreviewLuminance);
}

void VideoSource::setPreviewMaxLuminance(int nits)
{
    mPreviewLuminance = nits;
    if (mPreviewHDRToSDR.element)
        g_object_set(mPreviewHDRToSDR.element, "max-luminance", float(nits), nullptr);
}

} // namespace QVXSDK::Source
