// What other graphs take from this one: the mixed picture and sound, and single capture sources.
#include "qvxsdk/Sink/GraphSinks.h"
#include "qvxsdk/Graph/GraphImpl.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Pipeline/Chain.h"
#include "qvxsdk/Pipeline/GstHelper.h"
#include "qvxsdk/Pipeline/TeeBranch.h"

namespace QVXSDK::Graph {
namespace {

const char logTag[] = "Graph";

} // namespace

int GraphImpl::addGraphVideoSink(QvxVideoFormat format, QvxResolution& size, QvxFrameRate& rate,
                                 SampleCallback callback, void* user, int& sinkId)
{
    std::lock_guard lock(mLock);
    const auto& feature = mFeature.mVideo.mValue;
    size = feature.mMixer.mValue.mResolution;
    rate = feature.mMixer.mValue.mFrameRate;
    const Sink::GraphVideoSink::Format output{
        format, size, rate, feature.mGraphicsAPI, mVideoFormat, isTransparent(), feature.mHDR.mEnabled};
    return addGraphSink(std::make_unique<Sink::GraphVideoSink>(getName(), output, callback, user), true,
                        sinkId);
}

int GraphImpl::addGraphAudioSink(GstElement* appsrc, int& sinkId)
{
    std::lock_guard lock(mLock);
    const auto& mixer = mFeature.mAudio.mValue.mMixer.mValue;
    return addGraphSink(
        std::make_unique<Sink::GraphAudioSink>(getName(), mixer.mSampleRate, mixer.mChannels, appsrc), false,
        sinkId);
}

int GraphImpl::addGraphSink(std::unique_ptr<Sink::GraphSink> sink, bool isVideo, int& sinkId)
{
    GstElement* const tee = isVideo ? mVideoTee : mAudioTee;
    if (!isRunning() || !tee) {
        QVX_LOG(WARNING, "Failed to add sink");
        return WRONG_STATE;
    }
    Chain chain(getPipeline());
    int result = sink->createPipeline();
    if (result == SUCCESS && !chain.add("proxysink")) result = CREATE_FAILED;
    if (result == SUCCESS) {
        chain.play();
        sink->setProxySink(chain.last());
        sink->followClock(*this);
        result = sink->runPipeline();
    }
    if (result == SUCCESS && !linkToTee(tee, chain.last())) result = CREATE_FAILED;
    if (result != SUCCESS) {
        QVX_LOG(WARNING, "Failed to run sink pipeline");
        chain.drop();
        return result;
    }
    auto info = std::make_unique<GraphSinkInfo>();
    info->isVideo = isVideo;
    info->proxySink = chain.last();
    info->sink = std::move(sink);
    sinkId = registerSink(std::move(info));
    return SUCCESS;
}

int GraphImpl::removeGraphVideoSink(int sinkId)
{
    return removeGraphSink(sinkId, true);
}

int GraphImpl::removeGraphAudioSink(int sinkId)
{
    return removeGraphSink(sinkId, false);
}

int GraphImpl::removeGraphSink(int sinkId, bool isVideo)
{
    std::lock_guard lock(mLock);
    const auto* const info = findSink<GraphSinkInfo>(sinkId);
    if (!info || info->isVideo != isVideo) {
        QVX_LOG(WARNING, "%s graph sink ID %d is not found.", isVideo ? "Video" : "Audio", sinkId);
        return OPERATION_FAILED;
    }
    unlinkFromTee(info->proxySink);
    GstHelper::dropElement(info->proxySink);
    mSinks.erase(sinkId);
    return SUCCESS;
}

} // namespace QVXSDK::Graph
