#include "qvxsdk/Graph/SharedEncoders.h"
#include "qvxsdk/Encoder/EncoderGraph.h"
#include "qvxsdk/Encoder/EncoderTable.h"
#include "qvxsdk/Graph/GraphImpl.h"
#include "qvxsdk/Graph/VideoTeeGraph.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Pipeline/GstHelper.h"
#include "qvxsdk/Pipeline/TeeBranch.h"

namespace QVXSDK::Graph {
namespace {

const char logTag[] = "Graph";

GstElement* addProxySink(GstElement* pipeline)
{
    GstElement* const sink = GstHelper::createElement(pipeline, "proxysink");
    if (sink) gst_element_sync_state_with_parent(sink);
    return sink;
}

bool isHDR(const GraphImpl& graph)
{
    return graph.getVideoFeature().mHDR.mEnabled;
}

} // namespace

SharedEncoders::SharedEncoders(const GraphImpl& graph) : mGraph(graph) {}
SharedEncoders::~SharedEncoders() = default;

QvxResult SharedEncoders::create(const Encoder::QvxEncoderParam& param, int& encoderId)
{
    if (!Encoder::EncoderTable::isParamValid(param)) {
        QVX_LOG_AS("createEncoder", WARNING, "Invalid encoding parameter.");
        return INVALID_PARAMETER;
    }
    encoderId = mNextId++;
    mEntries[encoderId].encoder =
        std::make_shared<Encoder::EncoderGraph>(mGraph.getName(), param, isHDR(mGraph));
    return SUCCESS;
}

SharedEncoders::EncoderPtr SharedEncoders::find(int encoderId) const
{
    const auto found = mEntries.find(encoderId);
    return found == mEntries.end() ? nullptr : found->second.encoder;
}

QvxResult SharedEncoders::start(int encoderId)
{
    Entry& entry = mEntries.at(encoderId);
    if (entry.encoder->hasFailed()) stop(encoderId);
    if (entry.encoder->getState() == BasePipeline::Running) return SUCCESS;
    const QvxResult result = run(entry);
    if (result != SUCCESS) {
        QVX_LOG(WARNING, "Failed to run encoder pipeline");
        stop(encoderId);
    }
    return result;
}

QvxResult SharedEncoders::run(Entry& entry)
{
    Encoder::EncoderGraph& encoder = *entry.encoder;
    const auto& [video, audio] = encoder.getEncoderParam();
    Encoder::EncoderGraph::Input input;
    input.video = mGraph.needVideo(video.mEncoder);
    input.audio = mGraph.needAudio(audio.mEncoder);
    mGraph.getOutputFormat(input.size, input.rate, input.channels);
    if (input.video) {
        const auto* const row = Encoder::EncoderTable::find(video.mEncoder);
        const char* const format = !row ? nullptr : isHDR(mGraph) ? row->tenBitFormat : row->format;
        if (!format) return NOT_SUPPORTED;
        if (const QvxResult result = startVideoTeeGraph(format); result != SUCCESS) return result;
        input.format = mVideoTeeGraph->getOutputFormat();
    }
    encoder.setInput(input);
    if (const QvxResult result = encoder.createPipeline(); result != SUCCESS) return result;
    if (input.video && !(entry.videoFeed = mVideoTeeGraph->addBranch())) return CREATE_FAILED;
    if (input.audio && !(entry.audioFeed = addProxySink(mGraph.getPipeline()))) return CREATE_FAILED;
    encoder.setInputProxySinks(entry.videoFeed, entry.audioFeed);
    encoder.followClock(mGraph);
    return encoder.runPipeline();
}

QvxResult SharedEncoders::startVideoTeeGraph(const std::string& format)
{
    if (mVideoTeeGraph) return SUCCESS;
    QvxResolution size;
    QvxFrameRate rate;
    int channels = 0;
    mGraph.getOutputFormat(size, rate, channels);
    const bool hdr = isHDR(mGraph);
    const std::string colorimetry = hdr ? "2:6:14:7" : GstHelper::getColorimetry(size);
    auto tee = std::make_unique<VideoTeeGraph>(
        mGraph.getName(), VideoTeeGraph::Format{mGraph.getVideoFeature().mGraphicsAPI, format, colorimetry,
                                                mGraph.isTransparent(), hdr});
    GstElement* const feed = addProxySink(mGraph.getPipeline());
    QvxResult result = feed ? tee->createPipeline() : CREATE_FAILED;
    if (result == SUCCESS) {
        tee->setProxySink(feed);
        tee->followClock(mGraph);
        result = tee->runPipeline();
    }
    if (result != SUCCESS) {
        QVX_LOG(WARNING, "Failed to create video tee graph");
        GstHelper::dropElement(feed);
        return result;
    }
    mVideoTeeGraph = std::move(tee);
    mVideoTeeGraphFeed = feed;
    return SUCCESS;
}

void SharedEncoders::link()
{
    const auto linkFeed = [](GstElement* tee, GstElement* feed) {
        if (tee && feed && !isLinkedToTee(feed)) linkToTee(tee, feed);
    };
    linkFeed(mGraph.getVideoTee(), mVideoTeeGraphFeed);
    for (auto& [id, entry] : mEntries) {
        if (entry.videoFeed && !isLinkedToTee(entry.videoFeed)) mVideoTeeGraph->linkBranch(entry.videoFeed);
        linkFeed(mGraph.getAudioTee(), entry.audioFeed);
    }
}

SharedEncoders::EncoderPtr SharedEncoders::stop(int encoderId)
{
    Entry& entry = mEntries.at(encoderId);
    if (entry.videoFeed) mVideoTeeGraph->removeBranch(std::exchange(entry.videoFeed, nullptr));
    endTeeBranch(std::exchange(entry.audioFeed, nullptr));
    if (mVideoTeeGraph && !mVideoTeeGraph->getBranchCount()) {
        endTeeBranch(std::exchange(mVideoTeeGraphFeed, nullptr));
        mVideoTeeGraph.reset();
    }
    return std::exchange(entry.encoder, entry.encoder->renew());
}

} // namespace QVXSDK::Graph
