#include "qvxsdk/Graph/VideoStage.h"
#include "qvxsdk/DataFlow/Probe.h"
#include "qvxsdk/Graph/GraphFeature.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Pipeline/GstHelper.h"
#include "qvxsdk/Util/ToString.h"
#include <atomic>
#include <qvxsdk/QvxResult.h>

using namespace std::chrono_literals;

namespace QVXSDK::Graph {

using DataFlow::Demand;

namespace {

using Clock = std::chrono::steady_clock;

const char logTag[] = "Graph";
constexpr int startWithFirstBuffer = 1; // "start-time-selection": the running time is far from 0 by then
constexpr auto overloadHoldTime = 500ms;

std::atomic<Clock::time_point> overloadedUntil;

GstClockTime queryLatency(GstPad* pad)
{
    const GstPtr<GstQuery> query(gst_query_new_latency());
    GstClockTime latency = 0;
    if (gst_pad_query(pad, query.get())) gst_query_parse_latency(query.get(), nullptr, &latency, nullptr);
    return latency;
}

gint64 frameIntervalFor(Demand::Level level)
{
    if (level == Demand::Thumbnail) return std::chrono::nanoseconds(Demand::thumbnailInterval).count();
    return level == Demand::Full ? 0 : -1;
}

} // namespace

VideoStage::VideoStage(const QvxGraphFeature& feature, CallbackQueue& callbacks)
    : mFeature(feature), mFPSMonitor(callbacks, {CallbackQueue::MixerCall, 0})
{
}

QvxResult VideoStage::create(GstElement* pipeline)
{
    const auto& video = mFeature.mVideo.mValue;
    Chain chain(pipeline);
    GstElement* const mixer = hasVideoMixer(mFeature) ? chain.add("qvxlivecompositor") : nullptr;
    if (mixer)
        chain.addCaps(createCaps(video.mMixer.mValue.mResolution,
                                 ", framerate=" + toString(video.mMixer.mValue.mFrameRate)));
    mTee = chain.add("tee");
    if (!mTee) {
        QVX_LOG(WARNING, "Failed to create %d mixer graph.", video.mGraphicsAPI);
        return CREATE_FAILED;
    }
    setMixer(mixer);
    if (mixer) followDemand();
    return SUCCESS;
}

void VideoStage::followDemand()
{
    const GstPtr<GstPad> output(gst_element_get_static_pad(mMixer, "src"));
    mFeed.publishFrom(output.get(), queryLatency);
    DataFlow::connectSignal(mMixer, "resume", [demand = mFeed.demand] { demand.requestFrame(); });
    DataFlow::connectSignal(mMixer, "late", [] { overloadedUntil = Clock::now() + overloadHoldTime; });
    mDemandObserver = mFeed.demand.observe([mixer = mMixer](Demand::Level level) {
        g_object_set(mixer, "frame-interval", frameIntervalFor(level), nullptr);
    });
}

void VideoStage::release()
{
    mDemandObserver.reset();
    setMixer(nullptr);
    mTee = nullptr;
}

bool VideoStage::isOverloaded()
{
    return Clock::now() < overloadedUntil.load();
}

GstCaps* VideoStage::createCaps(const QvxResolution& size, const std::string& fields) const
{
    const auto& video = mFeature.mVideo.mValue;
    GstCaps* const caps =
        parseCaps("video/x-raw" + GstHelper::getMemoryName(video.mGraphicsAPI) +
                  ", format=" + GstHelper::getFormatName(video.mGraphicsAPI, video.mHDR.mEnabled) +
                  ", width=" + std::to_string(size.mWidth) + ", height=" + std::to_string(size.mHeight) +
                  ", interlace-mode=progressive, pixel-aspect-ratio=1/1" + fields);
    if (caps && video.mMixer.mEnabled) addHDRMetadataToCaps(mFeature, caps);
    return caps;
}

QvxResult VideoStage::link(Chain& chain, GstPtr<GstPad>& mixerPad)
{
    if (!chain.isComplete() || !mTee) return CREATE_FAILED;
    const GstPtr<GstPad> output(gst_element_get_static_pad(chain.last(), "src"));
    if (hasVideoMixer(mFeature)) {
        mixerPad.reset(gst_element_request_pad_simple(mMixer, "sink_%u"));
        if (mixerPad) g_object_set(mixerPad.get(), "alpha", 0.0, nullptr); // until it is placed
        return mixerPad && gst_pad_link(output.get(), mixerPad.get()) == GST_PAD_LINK_OK ? SUCCESS
                                                                                         : CREATE_FAILED;
    }
    if (isPassThroughMixer(mFeature)) {
        const auto& video = mFeature.mVideo.mValue;
        GstElement* const mixer = chain.add(GstHelper::getMixerName(video.mGraphicsAPI));
        if (!chain.addCaps(createCaps(video.mMixer.mValue.mResolution, ""))) return CREATE_FAILED;
        g_object_set(mixer, "start-time-selection", startWithFirstBuffer, nullptr);
        mixerPad.reset(gst_pad_get_peer(output.get()));
        setMixer(mixer);
    }
    return chain.link(mTee) ? SUCCESS : CREATE_FAILED;
}

void VideoStage::unlink(GstPtr<GstPad> mixerPad)
{
    if (!mixerPad) return;
    gst_element_release_request_pad(mMixer, mixerPad.get());
    if (isPassThroughMixer(mFeature)) setMixer(nullptr);
}

void VideoStage::setMixer(GstElement* mixer)
{
    mFPSMonitor.detach();
    mMixer = mixer;
    applyBackground();
    applyLatency();
    setFPSInfo(mFPSInfo);
}

void VideoStage::applyBackground()
{
    if (mMixer) GstHelper::setMixerBackground(mMixer, mFeature.mVideo.mValue.mMixer.mValue.mBackground);
}

void VideoStage::applyLatency()
{
    const int milliseconds = std::max(mFeature.mVideo.mValue.mMixer.mValue.mLatency, 0);
    if (mMixer) g_object_set(mMixer, "latency", guint64(milliseconds) * GST_MSECOND, nullptr);
}

void VideoStage::setFPSInfo(const QvxFeature<Source::QvxSourceFPS>& info)
{
    constexpr int noSource = -1;
    mFPSInfo = info;
    mFPSMonitor.setCallback(info, noSource);
    if (!info.mEnabled)
        mFPSMonitor.detach();
    else if (mMixer && !mFPSMonitor.isAttached())
        mFPSMonitor.attach(GstPtr<GstPad>(gst_element_get_static_pad(mMixer, "src")).get());
}

} // namespace QVXSDK::Graph
