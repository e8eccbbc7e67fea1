#include "qvxsdk/Graph/GraphPreviews.h"
#include "platform/screen/screen.h"
#include "qvxsdk/DataFlow/Probe.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Pipeline/GstHelper.h"
#include "qvxsdk/Pipeline/TeeBranch.h"
#include <gst/video/videooverlay.h>
#include <optional>
#include <qvxsdk/QvxResult.h>

using namespace std::chrono_literals;

namespace QVXSDK::Graph {

using DataFlow::Demand;

namespace {

const char logTag[] = "Graph";
constexpr unsigned maxQueuedFrames = 2;
constexpr int maxThumbnailSide = 400;
constexpr auto overloadInterval = 100ms;

bool isThumbnailSize(GstElement* sink)
{
    int width = 0, height = 0;
    g_object_get(sink, "window-width", &width, "window-height", &height, nullptr);
    return width > 0 && std::max(width, height) <= maxThumbnailSide;
}

} // namespace

// Drops the frames that a preview does not show, before they wake its thread.
class GraphPreviews::Throttle {
public:
    // With a demand, the preview can be a thumbnail and claims what it needs.
    static std::shared_ptr<Throttle> install(GstElement* queue, GstElement* sink,
                                             const Demand* demand = nullptr)
    {
        const auto throttle = std::make_shared<Throttle>();
        if (demand) throttle->mClaim.emplace(*demand, Demand::Idle);
        const GstPtr<GstPad> pad(gst_element_get_static_pad(queue, "sink"));
        DataFlow::addProbe(pad.get(), GST_PAD_PROBE_TYPE_BUFFER, [throttle, sink](GstPad*, GstPadProbeInfo*) {
            return throttle->admits(sink) ? GST_PAD_PROBE_OK : GST_PAD_PROBE_DROP;
        });
        return throttle;
    }

    void setEnabled(bool enabled)
    {
        const std::lock_guard lock(mLock);
        mEnabled = enabled;
        updateClaim();
    }

private:
    using Clock = std::chrono::steady_clock;

    bool admits(GstElement* sink)
    {
        const std::lock_guard lock(mLock);
        if (!mEnabled) return false;
        if (mClaim && isThumbnailSize(sink) != mIsThumbnail) {
            mIsThumbnail = !mIsThumbnail;
            updateClaim();
        }
        Clock::duration interval = VideoStage::isOverloaded() ? overloadInterval : 0ms;
        if (mIsThumbnail) interval = Demand::thumbnailInterval * 3 / 4; // the mixer's frames jitter
        const Clock::time_point now = Clock::now();
        if (now < mLastFrame + interval) return false;
        mLastFrame = now;
        return true;
    }

    void updateClaim()
    {
        if (mClaim) mClaim->set(!mEnabled ? Demand::Idle : mIsThumbnail ? Demand::Thumbnail : Demand::Full);
    }

    std::mutex mLock;
    bool mEnabled = true, mIsThumbnail = false;
    Clock::time_point mLastFrame;
    std::optional<Demand::Claim> mClaim;
};

GraphPreviews::GraphPreviews(GraphAccess& graph, VideoStage& video, int& nextSinkId)
    : mGraph(graph), mVideo(video), mNextSinkId(nextSinkId)
{
}

QvxResult GraphPreviews::create(GstElement* pipeline)
{
    const auto& feature = mGraph.getVideoFeature();
    const Demand& demand = mVideo.getFeed().demand;
    Chain chain(pipeline, mVideo.getTee());
    GstElement* queue = chain.addSafeQueue(maxQueuedFrames);
    if (queue && feature.mHDR.mEnabled && feature.mMixer.mEnabled && !feature.mMixer.mValue.mPassThrough) {
        mHDRQueue = queue;
        mToneMapper = createToneMapper();
        if (mToneMapper) chain.add(mToneMapper);
        mSDRTee = chain.add("tee");
        queue = chain.addSafeQueue(maxQueuedFrames);
    }
    GstElement* const sink =
        feature.mPreview.mEnabled ? addSink(chain, feature.mPreview.mValue.mWindowId) : chain.add("fakesink");
    if (!sink || (mHDRQueue && !mToneMapper)) {
        QVX_LOG(WARNING, "Failed to create the preview.");
        return CREATE_FAILED;
    }
    mPipeline = pipeline;
    mOwnThrottle = Throttle::install(queue, sink, &demand);
    mOwnThrottle->setEnabled(false);
    demand.claimForBranchesOf(mVideo.getTee());
    if (mSDRTee) demand.claimForBranchesOf(mSDRTee);
    if (!feature.mPreview.mEnabled) {
        g_object_set(sink, "sync", FALSE, "async", FALSE, nullptr);
        return SUCCESS;
    }
    mOwnSink = sink;
    if (mHDRQueue) followDisplayHDR();
    return setRendering(mRendering);
}

void GraphPreviews::release()
{
    if (mOwnThrottle) mOwnThrottle->setEnabled(false);
    mOwnThrottle.reset();
    mDisposal.reset();
    mPreviews.clear();
    mPipeline = mOwnSink = mHDRQueue = mToneMapper = mSDRTee = nullptr;
}

// A transparent graph needs no background here, because the sink draws on black.
GstElement* GraphPreviews::addSink(Chain& chain, std::uint64_t windowHandle) const
{
    const auto& feature = mGraph.getVideoFeature();
    GstElement* const sink = chain.add(GstHelper::getPreviewName(feature.mGraphicsAPI));
    if (!sink) return nullptr;
    g_object_set(sink, "sync", FALSE, "vsync", feature.mPreview.mValue.mVsync, nullptr);
    if (windowHandle) gst_video_overlay_set_window_handle(GST_VIDEO_OVERLAY(sink), windowHandle);
    return sink;
}

QvxResult GraphPreviews::setRendering(bool on)
{
    if (!mGraph.getVideoFeature().mPreview.mEnabled) {
        QVX_LOG_AS(on ? "startPreview" : "stopPreview", WARNING, "Video preview feature is disabled.");
        return NOT_SUPPORTED;
    }
    mRendering = on;
    if (!mOwnSink) return SUCCESS;
    g_object_set(mOwnSink, "do-render", on, nullptr);
    mOwnThrottle->setEnabled(on);
    return SUCCESS;
}

QvxResult GraphPreviews::add(std::uint64_t windowHandle, int& previewId)
{
    if (!mPipeline) {
        QVX_LOG_AS("addPreview", WARNING, "The graph has no video to show.");
        return NOT_SUPPORTED;
    }
    if (windowHandle && !vc::screen::windowExists(windowHandle)) {
        QVX_LOG_AS("addPreview", WARNING, "Window %lu does not exist.", windowHandle);
        return INVALID_PARAMETER;
    }
    GstElement* const bin = gst_bin_new(nullptr);
    gst_bin_add(GST_BIN(mPipeline), bin);
    Chain chain(bin);
    GstElement* const queue = chain.addSafeQueue(maxQueuedFrames);
    GstElement* const sink = addSink(chain, windowHandle);
    if (sink) Throttle::install(queue, sink);
    if (!sink || !addGhostPad(bin, chain.elements().front(), "sink") ||
        !gst_element_sync_state_with_parent(bin) || !linkToTee(mSDRTee ? mSDRTee : mVideo.getTee(), bin)) {
        QVX_LOG_AS("addPreview", WARNING, "Failed to add sink");
        GstHelper::dropElement(bin);
        return CREATE_FAILED;
    }
    previewId = mNextSinkId++;
    mPreviews[previewId] = {bin, sink};
    return SUCCESS;
}

QvxResult GraphPreviews::remove(int previewId)
{
    const auto entry = mPreviews.extract(previewId);
    if (!entry) {
        QVX_LOG_AS("removePreview", WARNING, "Video preview sink ID %d is not found.", previewId);
        return INVALID_PARAMETER;
    }
    const auto [bin, sink] = entry.mapped();
    g_object_set(sink, "do-render", FALSE, nullptr);
    unlinkFromTee(bin);
    // The bin stops when its task is destroyed, whether or not the task has run.
    std::shared_ptr<GstElement> stopped(vc::addRef(bin).release(), [](GstElement* element) {
        gst_element_set_state(GstPtr<GstElement>(element).get(), GST_STATE_NULL);
    });
    gst_bin_remove(GST_BIN(mPipeline), bin);
    if (!mDisposal) mDisposal = std::make_unique<vc::tasks::Queue>();
    mDisposal->post([stopped = std::move(stopped)] {});
    return SUCCESS;
}

// --- HDR: outputs always get the mixed video; previews are tone-mapped unless the display shows HDR -------

GstElement* GraphPreviews::createToneMapper() const
{
    GstElement* const mapper = GstHelper::createElement("qvxd3d11hdr2sdr");
    const int nits = mGraph.getVideoFeature().mHDR.mValue.mToneMapping.mMaxLuminance;
    if (mapper) g_object_set(mapper, "max-luminance", float(nits), nullptr);
    return mapper;
}

void GraphPreviews::setMaxLuminance(int nits)
{
    if (mToneMapper) g_object_set(mToneMapper, "max-luminance", float(nits), nullptr);
}

void GraphPreviews::followDisplayHDR()
{
    DataFlow::connectSignal<gboolean>(mOwnSink, "hdr-event", [this](gboolean hdr) {
        mGraph.getCallbacks().postLatest({CallbackQueue::Rebuild, -1}, 0, [this, hdr] {
            const std::lock_guard lock(mGraph.getGraphLock());
            setDisplayHDR(hdr);
        });
    });
}

void GraphPreviews::setDisplayHDR(bool hdr)
{
    if (!mHDRQueue) return;
    if (hdr && mToneMapper) {
        if (GstHelper::removeElement(mToneMapper)) mToneMapper = nullptr;
    } else if (!hdr && !mToneMapper) {
        GstElement* const mapper = createToneMapper();
        if (mapper && GstHelper::insertElement(mHDRQueue, mapper)) mToneMapper = mapper;
    }
}

} // namespace QVXSDK::Graph
