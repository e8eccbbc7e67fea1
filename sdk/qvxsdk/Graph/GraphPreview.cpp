// The mixed picture in native windows of the host: the graph's own preview, and others that come and go.
#include "qvxsdk/Graph/GraphImpl.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Pipeline/Chain.h"
#include "qvxsdk/Pipeline/GstHelper.h"
#include "qvxsdk/Pipeline/TeeBranch.h"
#include <gst/video/videooverlay.h>

namespace QVXSDK::Graph {
namespace {

const char logTag[] = "Graph";
constexpr unsigned waitingFrames = 2;

} // namespace

// The sink that ends a preview's chain: a window, or nothing where none is wanted. A transparent graph needs
// no background here: the window's is black, and a "qvxd3d11transformation" would cost a fifth of a core for
// it.
bool GraphImpl::addPreviewSink(Chain& chain, bool shown, std::uint64_t windowHandle) const
{
    const auto& feature = mFeature.mVideo.mValue;
    GstElement* const sink = chain.add(shown ? GstHelper::getPreviewName(feature.mGraphicsAPI) : "fakesink");
    if (!sink) return false;
    g_object_set(sink, "sync", FALSE, nullptr);
    if (!shown) {
        g_object_set(sink, "async", FALSE, nullptr);
        return true;
    }
    g_object_set(sink, "vsync", feature.mPreview.mValue.mVsync, nullptr);
    if (windowHandle) gst_video_overlay_set_window_handle(GST_VIDEO_OVERLAY(sink), windowHandle);
    return true;
}

int GraphImpl::addPreview(std::uint64_t windowHandle, int& previewId)
{
    if (!isRunning()) {
        QVX_LOG(WARNING, "Cannot add preview if pipeline is not running");
        return WRONG_STATE;
    }
    GstElement* const branchPoint = mSDRTee ? mSDRTee : mVideoTee;
    if (!branchPoint) {
        QVX_LOG(WARNING, "The graph has no picture to show.");
        return NOT_SUPPORTED;
    }
    GstElement* const bin = gst_bin_new(nullptr);
    gst_bin_add(GST_BIN(getPipeline()), bin);
    Chain chain(bin);
    chain.addSafeQueue(waitingFrames);
    const bool complete = addPreviewSink(chain, true, windowHandle) &&
                          addGhostPad(bin, chain.elements().front(), "sink") &&
                          gst_element_sync_state_with_parent(bin) && linkToTee(branchPoint, bin);
    if (!complete) {
        QVX_LOG(WARNING, "Failed to add sink");
        GstHelper::dropElement(bin);
        return CREATE_FAILED;
    }
    auto info = std::make_unique<PreviewSinkInfo>();
    info->bin = bin;
    previewId = registerSink(std::move(info));
    return SUCCESS;
}

int GraphImpl::removePreview(int previewId)
{
    const auto* const info = findSink<PreviewSinkInfo>(previewId);
    if (!info) {
        QVX_LOG(WARNING, "Video preview sink ID %d is not found.", previewId);
        return INVALID_PARAMETER;
    }
    unlinkFromTee(info->bin);
    GstHelper::dropElement(info->bin);
    mSinks.erase(previewId);
    return SUCCESS;
}

int GraphImpl::startPreview()
{
    if (getState() == NotCreated) {
        QVX_LOG(WARNING, "Pipeline is not ready yet.");
        return NOT_READY;
    }
    return renderPreview(true);
}

int GraphImpl::stopPreview()
{
    return renderPreview(false);
}

int GraphImpl::renderPreview(bool on)
{
    if (!mFeature.mVideo.mEnabled || !mFeature.mVideo.mValue.mPreview.mEnabled) {
        QVX_LOG(WARNING, "Video preview feature is disabled.");
        return NOT_SUPPORTED;
    }
    if (mVideoOutput) g_object_set(mVideoOutput, "do-render", on, nullptr);
    mPreviewRendering = on;
    return SUCCESS;
}

// The preview's sink tells whether its display shows HDR. Outputs always get the picture as it was mixed.
void GraphImpl::connectHDREvent()
{
    const auto changed = +[](GstElement*, gboolean hdr, gpointer graph) {
        auto* const self = static_cast<GraphImpl*>(graph);
        self->mCallbacks.postLatest({CallbackQueue::Rebuild, -1}, 0, [self, hdr] {
            std::lock_guard lock(self->mLock);
            self->showHDRPreview(hdr);
        });
    };
    g_signal_connect(mVideoOutput, "hdr-event", G_CALLBACK(changed), this);
}

void GraphImpl::showHDRPreview(bool displayShowsHDR)
{
    if (!mHDRQueue) return;
    if (displayShowsHDR && mHDRToSDR) {
        if (GstHelper::removeElement(mHDRToSDR)) mHDRToSDR = nullptr;
    } else if (!displayShowsHDR && !mHDRToSDR) {
        GstElement* const converter = GstHelper::createElement("qvxd3d11hdr2sdr");
        if (!converter) return;
        const int luminance = mFeature.mVideo.mValue.mHDR.mValue.mToneMapping.mMaxLuminance;
        g_object_set(converter, "max-luminance", float(luminance), nullptr);
        if (GstHelper::insertElement(mHDRQueue, converter)) mHDRToSDR = converter;
    }
}

} // namespace QVXSDK::Graph
