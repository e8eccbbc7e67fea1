// The life of a graph: made, run, taken back when a run fails, destroyed.
#include "qvxsdk/Graph/GraphImpl.h"
#include "qvxsdk/Graph/GraphLinks.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Pipeline/GstHelper.h"

namespace QVXSDK::Graph {
namespace {

const char logTag[] = "Graph";

// One running time for all graphs of the process: what a source sends to two of them fits both.
GstClockTime commonBaseTime(GstClock* clock)
{
    static const GstClockTime time = gst_clock_get_time(clock);
    return time;
}

} // namespace

GraphImpl::GraphImpl(const std::string& name, const QvxGraphFeature& feature)
    : BasePipeline(name, true, false), mFeature(feature),
      mVideoFormatName(
          GstHelper::getFormatName(feature.mVideo.mValue.mGraphicsAPI, feature.mVideo.mValue.mHDR.mEnabled)),
      mVideoFormat(GstHelper::parseVideoFormat(mVideoFormatName)), mFPSMonitor(mCallbacks, mixerCalls)
{
}

GraphImpl::~GraphImpl()
{
    mCallbacks.stop(); // no rebuild and no call of the host from here on
    destroyPipeline();
    GraphLinks::forget(this);
}

int GraphImpl::createGraph()
{
    return getState() == NotCreated ? createPipeline() : NOT_RUNNING;
}

int GraphImpl::runGraph()
{
    if (getState() != Created) return NOT_RUNNING;
    const int result = runPipeline();
    if (result != SUCCESS) rollBackRun();
    return result;
}

int GraphImpl::destroyGraph()
{
    waitForBusySources();
    if (getState() == NotCreated) return NOT_RUNNING;
    const int result = destroyPipeline();
    mCallbacks.cancelAll();
    return result;
}

int GraphImpl::implementPipeline()
{
    if (!isGraphFeatureValid()) {
        QVX_LOG(WARNING, "Invalid graph feature");
        return INVALID_PARAMETER;
    }
    GstClock* const clock = gst_system_clock_obtain();
    useClock(clock);
    setBaseTime(commonBaseTime(clock));
    setStartTime(GST_CLOCK_TIME_NONE); // or PLAYING would choose a base time of its own
    gst_object_unref(clock);

    int result = hasVideoMixer() ? createVideoMixerGraph() : SUCCESS;
    if (result == SUCCESS && hasAudioMixer()) result = createAudioMixerGraph();
    if (result != SUCCESS) QVX_LOG(WARNING, "Failed to create base graph.");
    return result;
}

int GraphImpl::prerunPipeline()
{
    if (isPassThroughMixer() && !findFirstSource(Source::SOURCE_TYPE_VIDEO)) {
        QVX_LOG(WARNING, "Video source needs to be added before running");
        return NOT_READY;
    }
    return SUCCESS;
}

int GraphImpl::postrunPipeline()
{
    for (auto& [id, entry] : mSources) {
        QVX_LOG(DEBUG, "Going to run source ID %d.", id);
        if (const int result = connectSource(id, entry); result != SUCCESS) return result;
    }
    if (const int result = mOutputs.start(); result != SUCCESS) return result;
    for (auto& [id, entry] : mSources) {
        if (const int result = runSource(id, entry); result != SUCCESS) {
            QVX_LOG(WARNING, "Failed to run source ID %d.", id);
            return result;
        }
        QVX_LOG(DEBUG, "Run source ID %d successfully.", id);
    }
    return SUCCESS;
}

// The main pipeline has stopped. Sources and outputs stay registered as before the run.
void GraphImpl::rollBackRun()
{
    for (auto& [id, entry] : mSources) disconnectSource(id, entry);
    mOutputs.stop();
}

int GraphImpl::predestroyPipeline()
{
    mFPSMonitor.detach();
    mOutputs.stop();
    while (!mSources.empty()) {
        auto source = mSources.extract(mSources.begin());
        releaseSource(source.key(), source.mapped());
    }
    mControllers.clear();
    return SUCCESS;
}

int GraphImpl::postdestroyPipeline()
{
    mSinks.clear();
    mOutputs.release();
    mBackgroundSource = mVideoMixer = mVideoTee = mVideoOutput = nullptr;
    mHDRQueue = mHDRToSDR = mSDRTee = nullptr;
    mAudioMixer = mAudioTee = nullptr;
    return SUCCESS;
}

// A source with a latency of its own has come: the mixers wait for it from now on.
void GraphImpl::onBusMessage(GstMessage* message)
{
    if (GST_MESSAGE_TYPE(message) == GST_MESSAGE_LATENCY) gst_bin_recalculate_latency(GST_BIN(getPipeline()));
}

bool GraphImpl::hasVideoMixer() const
{
    const auto& video = mFeature.mVideo;
    return video.mEnabled && video.mValue.mMixer.mEnabled && !video.mValue.mMixer.mValue.mPassThrough;
}

bool GraphImpl::isPassThroughMixer() const
{
    const auto& video = mFeature.mVideo;
    return video.mEnabled && video.mValue.mMixer.mEnabled && video.mValue.mMixer.mValue.mPassThrough;
}

bool GraphImpl::hasAudioMixer() const
{
    return mFeature.mAudio.mEnabled && mFeature.mAudio.mValue.mMixer.mEnabled;
}

bool GraphImpl::isTransparent() const
{
    return hasVideoMixer() &&
           mFeature.mVideo.mValue.mMixer.mValue.mBackground.mType == BACKGROUND_TRANSPARENT;
}

bool GraphImpl::needAudio(Encoder::QvxAudioEncoder encoder) const
{
    return int(encoder) && (hasAudioMixer() || findFirstSource(Source::SOURCE_TYPE_AUDIO));
}

bool GraphImpl::needVideo(Encoder::QvxVideoEncoder encoder) const
{
    return int(encoder) && (hasVideoMixer() || findPictureSource());
}

void GraphImpl::getOutputFormat(QvxResolution& size, QvxFrameRate& rate, int& sampleRate) const
{
    const auto& mixer = mFeature.mVideo.mValue.mMixer.mValue;
    if (hasVideoMixer()) {
        size = mixer.mResolution;
        rate = mixer.mFrameRate;
    } else if (const Source::BaseSource* const source = findPictureSource()) {
        size = isPassThroughMixer() ? mixer.mResolution : source->getResolution();
        rate = source->getFrameRate();
    }
    if (hasAudioMixer())
        sampleRate = mFeature.mAudio.mValue.mMixer.mValue.mSampleRate;
    else if (const Source::BaseSource* const source = findFirstSource(Source::SOURCE_TYPE_AUDIO))
        sampleRate = source->getSampleRate();
}

} // namespace QVXSDK::Graph
