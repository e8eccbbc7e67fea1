// How recordings and streams end, and who is told. What an output still waits for must hold up nobody else,
// so the graph forgets it first, and lets it finish without the graph's lock.
#include "qvxsdk/Encoder/EncoderGraph.h"
#include "qvxsdk/Graph/GraphImpl.h"
#include "qvxsdk/Graph/VideoTeeGraph.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Pipeline/TeeBranch.h"
#include "qvxsdk/Sink/EncodedSink.h"
#include <future>

using namespace std::chrono_literals;

namespace QVXSDK::Graph {
namespace {

const char logTag[] = "Graph";
constexpr auto endLimit = 4s;   // for what the encoder still holds
constexpr auto closeLimit = 1s; // for the file, when that did not come
constexpr auto toldLimit = 500ms;

} // namespace

// What the encoder still holds goes on to its outputs, then it ends. A new one takes its place.
std::shared_ptr<Encoder::EncoderGraph> GraphImpl::stopEncoder(EncoderEntry& entry)
{
    if (entry.videoFeed) mVideoTeeGraph->removeBranch(std::exchange(entry.videoFeed, nullptr));
    endTeeBranch(std::exchange(entry.audioFeed, nullptr));
    if (mVideoTeeGraph && !mVideoTeeGraph->getBranchCount()) {
        endTeeBranch(std::exchange(mVideoTeeGraphSink, nullptr));
        mVideoTeeGraph.reset();
    }
    std::shared_ptr<Encoder::EncoderGraph> next = entry.graph->renew();
    return std::exchange(entry.graph, next);
}

// `moment`: where a recording ends.
GraphImpl::Ending GraphImpl::detachAVSink(int sinkId, AVSinkInfo& info, GstClockTime moment)
{
    Ending ending{sinkId, info.watcher, std::move(info.sink), nullptr};
    if (!ending.sink) return ending;
    const auto& output = static_cast<Sink::EncodedSink&>(*ending.sink).getOutput();
    EncoderEntry& entry = mEncoders.at(info.encoderId);
    const bool goesOn = isEncoderUsed(info.encoderId, true);
    if (info.isRecord())
        entry.graph->endOutput(*output, moment, goesOn);
    else
        entry.graph->removeOutput(output); // a stream just stops
    ending.encoder = goesOn ? entry.graph : stopEncoder(entry);
    return ending;
}

void GraphImpl::finishAVSink(Ending& ending)
{
    if (!ending.sink) return;
    auto& sink = static_cast<Sink::EncodedSink&>(*ending.sink);
    if (!ending.watcher) {
        ending.sink.reset();
        ending.encoder.reset();
        return;
    }
    reportRecord(ending.sinkId, ending.watcher, RECORD_FINISHING);
    bool complete = sink.waitForEnd(endLimit);
    if (!complete) {
        sink.getOutput()->close();
        complete = sink.waitForEnd(closeLimit);
    }
    if (!complete) QVX_LOG(WARNING, "Record ID %d has ended before its file was complete.", ending.sinkId);
    ending.encoder->removeOutput(sink.getOutput());
    ending.encoder.reset();
    ending.sink.reset();
    if (complete) reportRecord(ending.sinkId, ending.watcher, RECORD_FINISHED);
}

// With the lock, which it gives back. All of them have the same encoder.
int GraphImpl::removeAVSinks(const std::vector<int>& sinkIds, std::unique_lock<std::mutex>& lock)
{
    const AVSinkInfo& first = static_cast<AVSinkInfo&>(*mSinks.at(sinkIds.front()));
    GstClockTime moment = GST_CLOCK_TIME_NONE;
    if (first.sink) {
        const std::shared_ptr<Encoder::EncoderGraph> encoder = mEncoders.at(first.encoderId).graph;
        lock.unlock();
        moment = encoder->catchUp();
        lock.lock();
    }
    std::vector<Ending> endings;
    for (const int id : sinkIds) {
        const auto found = mSinks.find(id);
        if (found == mSinks.end()) continue;
        endings.push_back(detachAVSink(id, static_cast<AVSinkInfo&>(*found->second), moment));
        mSinks.erase(found);
    }
    lock.unlock();
    for (Ending& ending : endings) {
        finishAVSink(ending);
        if (!ending.watcher || mCallbacks.isOwnThread()) continue;
        // The host hears the last of it before this returns: it may forget the recording then.
        const CallbackQueue::Owner owner{CallbackQueue::RecordCall, ending.sinkId};
        const auto told = std::make_shared<std::promise<void>>();
        const auto heard = told->get_future();
        mCallbacks.post(owner, [told] { told->set_value(); });
        if (heard.wait_for(toldLimit) != std::future_status::ready) mCallbacks.cancel(owner);
    }
    return SUCCESS;
}

int GraphImpl::removeRecord(int recordId)
{
    std::unique_lock lock(mLock);
    if (findAVSink(recordId, true)) return removeAVSinks({recordId}, lock);
    QVX_LOG(WARNING, "Record ID %d is not found.", recordId);
    return UNKNOWN_RECORD_ID;
}

int GraphImpl::removeStream(int streamId)
{
    std::unique_lock lock(mLock);
    if (const AVSinkInfo* const info = findAVSink(streamId, false))
        return removeAVSinks({streamId, info->backupSinkId}, lock);
    QVX_LOG(WARNING, "Stream ID %d is not found.", streamId);
    return INVALID_PARAMETER;
}

void GraphImpl::stopOutputs()
{
    std::map<int, GstClockTime> moments; // by encoder
    for (auto& [id, entry] : mEncoders)
        if (isEncoderUsed(id, true)) moments[id] = entry.graph->catchUp();
    std::vector<Ending> endings;
    for (auto& [id, sink] : mSinks)
        if (auto* const info = dynamic_cast<AVSinkInfo*>(sink.get()))
            endings.push_back(detachAVSink(id, *info, moments[info->encoderId]));
    for (Ending& ending : endings) finishAVSink(ending);
}

void GraphImpl::releaseOutputs()
{
    mSinks.clear();
    mEncoders.clear();
}

// --- Who is told ----------------------------------------------------------------------------------------

int GraphImpl::setRecordCallback(int recordId, QvxGraph::RecordCallback callback, void* user)
{
    const AVSinkInfo* const info = findAVSink(recordId, true);
    if (!info) {
        QVX_LOG(WARNING, "Record ID %d is not found.", recordId);
        return UNKNOWN_RECORD_ID;
    }
    std::lock_guard lock(info->watcher->lock);
    info->watcher->callback = callback;
    info->watcher->user = user;
    return SUCCESS;
}

void GraphImpl::reportRecord(int recordId, const std::shared_ptr<RecordWatcher>& watcher,
                             QvxRecordEvent event)
{
    mCallbacks.post({CallbackQueue::RecordCall, recordId}, [recordId, watcher, event] {
        std::unique_lock lock(watcher->lock);
        const auto callback = watcher->callback;
        void* const user = watcher->user;
        lock.unlock();
        if (callback) callback(recordId, event, user);
    });
}

} // namespace QVXSDK::Graph
