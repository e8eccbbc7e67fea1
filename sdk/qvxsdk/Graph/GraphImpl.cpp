#include "qvxsdk/Graph/GraphImpl.h"
#include "qvxsdk/Graph/GraphLinks.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Pipeline/FrameAllocator.h"

namespace QVXSDK::Graph {
namespace {

const char logTag[] = "Graph";

// One running time for all graphs of the process, so that timestamps stay valid from one graph to another.
GstClockTime commonBaseTime(GstClock* clock)
{
    static const GstClockTime time = gst_clock_get_time(clock);
    return time;
}

// Textures are ordinary memory here, so they also serve a host that asks for no graphics API.
QvxGraphFeature withDefaults(QvxGraphFeature feature)
{
    auto& video = feature.mVideo.mValue;
    if (video.mGraphicsAPI == GRAPHICS_API_NONE && !video.mHDR.mEnabled)
        video.mGraphicsAPI = GRAPHICS_API_D3D11;
    return feature;
}

} // namespace

GraphImpl::GraphImpl(const std::string& name, const QvxGraphFeature& feature)
    : BasePipeline(name, true, false), mFeature(withDefaults(feature))
{
}

GraphImpl::~GraphImpl()
{
    mCallbacks.stop(); // no callback or deferred task runs from here on
    endPipeline();
    GraphLinks::forget(this);
}

QvxResult GraphImpl::createGraph()
{
    return getState() == NotCreated ? createPipeline() : NOT_RUNNING;
}

QvxResult GraphImpl::runGraph()
{
    if (getState() != Created) return NOT_RUNNING;
    const QvxResult result = runPipeline();
    if (result == SUCCESS) return SUCCESS;
    // The main pipeline has stopped. Sources and outputs stay registered as before the run.
    mAudio.setRunning(false);
    mSources.disconnectAll();
    mEncodedSinks.stop();
    return result;
}

QvxResult GraphImpl::destroyGraph(GraphSources::Lock& lock)
{
    mSources.waitUntilSettled(lock);
    if (getState() == NotCreated) return NOT_RUNNING;
    const QvxResult result = destroyPipeline();
    releaseFreeFrames();
    mCallbacks.cancelAll();
    return result;
}

QvxResult GraphImpl::implementPipeline()
{
    if (!isGraphFeatureValid(mFeature)) {
        QVX_LOG(WARNING, "Invalid graph feature");
        return INVALID_PARAMETER;
    }
    const GstPtr<GstClock> clock(gst_system_clock_obtain());
    useClock(clock.get());
    setBaseTime(commonBaseTime(clock.get()));
    setStartTime(GST_CLOCK_TIME_NONE); // otherwise PLAYING chooses a base time of its own

    QvxResult result = mFeature.mAudio.mEnabled ? mAudio.create(getPipeline()) : SUCCESS;
    if (result == SUCCESS && mFeature.mVideo.mEnabled) result = mVideo.create(getPipeline());
    if (result == SUCCESS && mFeature.mVideo.mEnabled) result = mPreviews.create(getPipeline());
    if (result != SUCCESS) {
        QVX_LOG(WARNING, "Failed to create base graph.");
        releaseStages();
    }
    return result;
}

QvxResult GraphImpl::prerunPipeline()
{
    if (isPassThroughMixer(mFeature) && !mSources.findFirst(Source::SOURCE_TYPE_VIDEO)) {
        QVX_LOG(WARNING, "Video source needs to be added before running");
        return NOT_READY;
    }
    return SUCCESS;
}

QvxResult GraphImpl::postrunPipeline()
{
    mAudio.setRunning(true);
    if (const QvxResult result = mSources.connectAll(); result != SUCCESS) return result;
    if (const QvxResult result = mEncodedSinks.start(); result != SUCCESS) return result;
    return mSources.runAll();
}

QvxResult GraphImpl::predestroyPipeline()
{
    mEncodedSinks.stop();
    mSources.release();
    releaseStages();
    return SUCCESS;
}

QvxResult GraphImpl::postdestroyPipeline()
{
    mEncodedSinks.release();
    return SUCCESS;
}

void GraphImpl::releaseStages()
{
    mVirtualSinks.release();
    mPreviews.release();
    mVideo.release();
    mAudio.release();
}

// The latency of an input has changed; the mixers must wait accordingly.
void GraphImpl::onBusMessage(GstMessage* message)
{
    if (GST_MESSAGE_TYPE(message) == GST_MESSAGE_LATENCY) gst_bin_recalculate_latency(GST_BIN(getPipeline()));
}

bool GraphImpl::isTransparent() const
{
    return hasVideoMixer(mFeature) &&
           mFeature.mVideo.mValue.mMixer.mValue.mBackground.mType == BACKGROUND_TRANSPARENT;
}

bool GraphImpl::needAudio(Encoder::QvxAudioEncoder encoder) const
{
    return int(encoder) && (hasAudioMixer(mFeature) || mSources.findFirst(Source::SOURCE_TYPE_AUDIO));
}

bool GraphImpl::needVideo(Encoder::QvxVideoEncoder encoder) const
{
    return int(encoder) && (hasVideoMixer(mFeature) || mSources.getSingleVideoFormat());
}

void GraphImpl::getOutputFormat(QvxResolution& size, QvxFrameRate& rate, int& channels) const
{
    const auto& mixer = mFeature.mVideo.mValue.mMixer.mValue;
    if (hasVideoMixer(mFeature)) {
        size = mixer.mResolution;
        rate = mixer.mFrameRate;
    } else if (const auto format = mSources.getSingleVideoFormat()) {
        size = isPassThroughMixer(mFeature) ? mixer.mResolution : format->size;
        rate = format->rate;
    }
    if (hasAudioMixer(mFeature))
        channels = mFeature.mAudio.mValue.mMixer.mValue.mChannels;
    else if (const Source::BaseSource* const source = mSources.findLastAudio())
        channels = source->getChannels();
}

} // namespace QVXSDK::Graph
