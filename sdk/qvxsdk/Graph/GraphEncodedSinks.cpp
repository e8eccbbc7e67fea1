#include "qvxsdk/Graph/GraphEncodedSinks.h"
#include "platform/memory/memory.h"
#include "platform/text/text.h"
#include "qvxsdk/Encoder/EncoderGraph.h"
#include "qvxsdk/Encoder/EncoderTable.h"
#include "qvxsdk/Graph/GraphImpl.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Pipeline/FrameAllocator.h"
#include "qvxsdk/Sink/RecordSink.h"
#include "qvxsdk/Sink/StreamSink.h"
#include "qvxsdk/Util/Text.h"
#include <algorithm>
#include <future>
#include <qvxsdk/Source/QvxCaptureSourceProperty.h>

using namespace std::chrono_literals;

namespace QVXSDK::Graph {
namespace {

const char logTag[] = "Graph";
constexpr auto callbackTimeout = 500ms;
constexpr char noHDR[] = "Encoder is not support HDR";

template <class... Values>
QvxResult refuse(const char* function, const char* reason, Values... values)
{
    QVX_LOG_AS(function, WARNING, reason, values...);
    return INVALID_PARAMETER;
}

// Bypass needs a tee with the camera's encoded stream. Camera sources decode before their first tee, so even
// a valid request is NOT_SUPPORTED.
QvxResult refuseBypass(const GraphImpl& graph)
{
    if (hasVideoMixer(graph.getGraphFeature()))
        return refuse(__func__, "Video bypass encoding is not supported with video mixer");
    const auto* const camera = graph.getSources().findFirst(Source::SOURCE_TYPE_VIDEO);
    if (!camera) return refuse(__func__, "Video source is not found for bypass recording");
    if (static_cast<const Source::QvxVideoSourceProperty&>(camera->getProperty()).mFormat !=
        VIDEO_FORMAT_H264)
        return refuse(__func__, "Only H.264 can support bypass recording");
    QVX_LOG(WARNING, "Failed to create tee sink");
    return NOT_SUPPORTED;
}

} // namespace

// Delivers one recording's events to the host's callback. Thread-safe.
class GraphEncodedSinks::RecordListener : public std::enable_shared_from_this<RecordListener> {
public:
    RecordListener(CallbackQueue& callbacks, int recordId)
        : mCallbacks(callbacks), mOwner{CallbackQueue::RecordCall, recordId}
    {
    }

    void setCallback(QvxGraph::RecordCallback callback, void* user)
    {
        std::lock_guard lock(mLock);
        mCallback = callback;
        mUser = user;
    }

    void post(QvxRecordEvent event)
    {
        mCallbacks.post(mOwner, [self = shared_from_this(), event] {
            std::unique_lock lock(self->mLock);
            const auto callback = self->mCallback;
            void* const user = self->mUser;
            lock.unlock();
            if (callback) callback(self->mOwner.id, event, user);
        });
    }

    // Waits until the posted events are delivered; those that take too long are dropped.
    void flush()
    {
        if (mCallbacks.isOwnThread()) return;
        const auto marker = std::make_shared<std::promise<void>>();
        const auto delivered = marker->get_future();
        mCallbacks.post(mOwner, [marker] { marker->set_value(); });
        if (delivered.wait_for(callbackTimeout) != std::future_status::ready) mCallbacks.cancel(mOwner);
    }

private:
    CallbackQueue& mCallbacks;
    const CallbackQueue::Owner mOwner;
    std::mutex mLock;
    QvxGraph::RecordCallback mCallback = nullptr;
    void* mUser = nullptr;
};

GraphEncodedSinks::GraphEncodedSinks(const GraphImpl& graph, std::mutex& graphLock, CallbackQueue& callbacks,
                                     int& nextSinkId)
    : mGraph(graph), mGraphLock(graphLock), mCallbacks(callbacks), mNextSinkId(nextSinkId), mEncoders(graph)
{
}

GraphEncodedSinks::~GraphEncodedSinks() = default;

// --- The graph's life cycle -----------------------------------------------------------------------------

QvxResult GraphEncodedSinks::start()
{
    for (auto& [id, output] : mOutputs)
        if (const QvxResult result = startOutput(output); result != SUCCESS) return result;
    return SUCCESS;
}

void GraphEncodedSinks::stop()
{
    std::map<int, std::vector<std::shared_ptr<Encoder::EncodedOutput>>> records; // by encoder id
    for (auto& [id, output] : mOutputs) {
        if (!output.listener)
            stopStream(output);
        else if (output.sink)
            records[output.encoderId].push_back(output.sink->getOutput());
    }
    std::map<int, GstClockTime> moments;
    for (const auto& [id, ending] : records) moments[id] = mEncoders.find(id)->catchUp(ending);
    std::vector<EndingRecord> endings;
    for (auto& [id, output] : mOutputs)
        if (output.listener) endings.push_back(endRecord(output, moments[output.encoderId]));
    for (EndingRecord& ending : endings) finishRecord(std::move(ending));
}

// Waits for the disposal, so that no pipeline of this graph outlives it.
void GraphEncodedSinks::release()
{
    mOutputs.clear();
    mEncoders.clear();
    const auto marker = std::make_shared<std::promise<void>>();
    mDisposal.post([marker] { marker->set_value(); });
    marker->get_future().wait();
}

// --- Encoders -------------------------------------------------------------------------------------------

SharedEncoders::EncoderPtr GraphEncodedSinks::findEncoder(const char* caller, int encoderId) const
{
    auto encoder = mEncoders.find(encoderId);
    if (!encoder) QVX_LOG_AS(caller, WARNING, "Unknown encoder ID %d.", encoderId);
    return encoder;
}

bool GraphEncodedSinks::isEncoderRunning(int encoderId) const
{
    return std::ranges::any_of(mOutputs, [&](const auto& entry) {
        return entry.second.encoderId == encoderId && entry.second.sink;
    });
}

QvxResult GraphEncodedSinks::createEncoder(const Encoder::QvxEncoderParam& param, int& encoderId)
{
    return mEncoders.create(param, encoderId);
}

QvxResult GraphEncodedSinks::setAdvancedVideoEncoderParam(int encoderId,
                                                          const Encoder::QvxAdvancedVideoEncoderParam& param)
{
    const auto encoder = findEncoder(__func__, encoderId);
    if (!encoder) return UNKNOWN_ENCODER_ID;
    if (const auto* const nvenc = dynamic_cast<const Encoder::QvxAdvancedNVENCParam*>(&param))
        encoder->setAdvancedParam(*nvenc);
    return SUCCESS;
}

QvxResult GraphEncodedSinks::destroyEncoder(int encoderId)
{
    if (!findEncoder(__func__, encoderId)) return UNKNOWN_ENCODER_ID;
    if (std::ranges::any_of(mOutputs,
                            [&](const auto& entry) { return entry.second.encoderId == encoderId; })) {
        QVX_LOG(WARNING, "Encoder is in use.");
        return ENCODER_BUSY;
    }
    mEncoders.erase(encoderId);
    return SUCCESS;
}

QvxResult GraphEncodedSinks::getEncoderStats(int encoderId, Encoder::QvxEncoderStats& stats) const
{
    const auto encoder = findEncoder(__func__, encoderId);
    if (!encoder) return UNKNOWN_ENCODER_ID;
    encoder->getStats(stats);
    return SUCCESS;
}

// --- Recordings -----------------------------------------------------------------------------------------

const GraphEncodedSinks::Output* GraphEncodedSinks::findRecord(const char* caller, int recordId) const
{
    const auto found = mOutputs.find(recordId);
    if (found != mOutputs.end() && found->second.listener) return &found->second;
    QVX_LOG_AS(caller, WARNING, "Record ID %d is not found.", recordId);
    return nullptr;
}

QvxResult GraphEncodedSinks::checkRecord(const Sink::QvxRecordParam& param, int encoderId) const
{
    constexpr char function[] = "isRecordParamValid";
    const auto encoder = mEncoders.find(encoderId);
    if (!encoder) return refuse(function, "Encoder ID %d is not found.", encoderId);
    if (mGraph.getVideoFeature().mHDR.mEnabled) {
        const auto* const row =
            Encoder::EncoderTable::find(encoder->getEncoderParam().mVideoProfile.mEncoder);
        if (!row || !row->tenBitFormat) return refuse(function, noHDR);
    }
    const std::string path = utf8FromWide(param.mOutputPath.getString());
    for (const auto& [id, other] : mOutputs)
        if (other.listener && other.path == path)
            return refuse(function, "Record ID %d writes this file.", id);
    return Sink::RecordSink::check(param, encoder->getEncoderParam());
}

QvxResult GraphEncodedSinks::addRecord(const Sink::QvxRecordParam& param, int encoderId, int& recordId)
{
    if (const QvxResult result = checkRecord(param, encoderId); result != SUCCESS) return result;
    Output record;
    record.encoderId = encoderId;
    record.path = utf8FromWide(param.mOutputPath.getString());
    record.listener = std::make_shared<RecordListener>(mCallbacks, mNextSinkId);
    record.createSink = [name = mGraph.getName(), param, listener = record.listener](bool video, bool audio) {
        return std::make_shared<Sink::RecordSink>(
            name, param, video, audio, [listener](QvxRecordEvent event) { listener->post(event); });
    };
    return add(std::move(record), recordId);
}

QvxResult GraphEncodedSinks::pauseRecord(int recordId, bool pause)
{
    const Output* const record = findRecord(__func__, recordId);
    if (!record) return UNKNOWN_RECORD_ID;
    mEncoders.find(record->encoderId)->setPaused(pause);
    return SUCCESS;
}

QvxResult GraphEncodedSinks::getRecordState(int recordId, bool& paused) const
{
    const Output* const record = findRecord(__func__, recordId);
    if (!record) return UNKNOWN_RECORD_ID;
    paused = mEncoders.find(record->encoderId)->isPaused();
    return SUCCESS;
}

QvxResult GraphEncodedSinks::getRecordPath(int recordId, QvxWString& path) const
{
    const Output* const record = findRecord(__func__, recordId);
    if (!record) return UNKNOWN_RECORD_ID;
    const auto* const sink = static_cast<const Sink::RecordSink*>(record->sink.get());
    path.setString(vc::text::toWide(sink ? sink->getPath() : record->path).c_str());
    return SUCCESS;
}

QvxResult GraphEncodedSinks::setRecordCallback(int recordId, QvxGraph::RecordCallback callback, void* user)
{
    const Output* const record = findRecord(__func__, recordId);
    if (!record) return UNKNOWN_RECORD_ID;
    record->listener->setCallback(callback, user);
    return SUCCESS;
}

QvxResult GraphEncodedSinks::removeRecord(int recordId)
{
    std::unique_lock lock(mGraphLock);
    if (const auto ending = mEndingRecords.find(recordId); ending != mEndingRecords.end()) {
        const std::shared_future<void> complete = ending->second;
        lock.unlock();
        // The other caller waits for the callbacks.
        if (!mCallbacks.isOwnThread()) complete.wait();
        return SUCCESS;
    }
    if (!findRecord(__func__, recordId)) return UNKNOWN_RECORD_ID;
    finishAndRemoveRecord(recordId, std::move(lock));
    return SUCCESS;
}

void GraphEncodedSinks::finishAndRemoveRecord(int recordId, std::unique_lock<std::mutex> lock)
{
    std::promise<void> complete;
    mEndingRecords.emplace(recordId, complete.get_future());
    GstClockTime moment = GST_CLOCK_TIME_NONE;
    if (const Output& record = mOutputs.at(recordId); record.sink) {
        const auto encoder = mEncoders.find(record.encoderId);
        const auto output = record.sink->getOutput();
        lock.unlock();
        moment = encoder->catchUp({output});
        lock.lock();
    }
    // While the lock was free, the graph may have been destroyed.
    if (auto removed = mOutputs.extract(recordId)) {
        EndingRecord ending = endRecord(removed.mapped(), moment);
        lock.unlock();
        finishRecord(std::move(ending));
        // The host may forget the recording as soon as this returns.
        removed.mapped().listener->flush();
        lock.lock();
    }
    mEndingRecords.erase(recordId);
    complete.set_value();
}

// `moment`: the running time at which the recording ends.
GraphEncodedSinks::EndingRecord GraphEncodedSinks::endRecord(Output& record, GstClockTime moment)
{
    EndingRecord ending{record.listener, std::move(record.sink), mEncoders.find(record.encoderId)};
    if (!ending.sink) return ending;
    const bool keepsRunning = isEncoderRunning(record.encoderId);
    ending.encoder->endOutput(*ending.sink->getOutput(), moment, keepsRunning);
    if (!keepsRunning) mEncoders.stop(record.encoderId);
    return ending;
}

void GraphEncodedSinks::finishRecord(EndingRecord ending)
{
    if (!ending.sink) return;
    auto& sink = static_cast<Sink::RecordSink&>(*ending.sink);
    ending.listener->post(RECORD_FINISHING);
    const bool complete = sink.finish();
    ending.encoder->removeOutput(sink.getOutput());
    ending.sink.reset(); // closes the file
    dispose(nullptr, std::move(ending.encoder));
    if (complete) ending.listener->post(RECORD_FINISHED);
}

// --- Streams --------------------------------------------------------------------------------------------

const GraphEncodedSinks::Output* GraphEncodedSinks::findStream(const char* caller, int streamId) const
{
    const auto found = mOutputs.find(streamId);
    if (found != mOutputs.end() && !found->second.listener) return &found->second;
    QVX_LOG_AS(caller, WARNING, "Stream ID %d is not found.", streamId);
    return nullptr;
}

QvxResult GraphEncodedSinks::checkStream(const Sink::QvxStreamParam& param, int encoderId) const
{
    constexpr char function[] = "isStreamParamValid";
    const auto encoder = mEncoders.find(encoderId);
    if (!encoder) return refuse(function, "Encoder ID %d is not found.", encoderId);
    if (param.mType == Sink::STREAM_TYPE_WEBRTC || param.mType == Sink::STREAM_TYPE_RTSP)
        return MODULE_NOT_LOADED;
    if (!dynamic_cast<const Sink::QvxRTMPStreamParam*>(&param))
        return refuse("addStream", "Unknown stream type %d", param.mType);
    // What FLV can carry. HDR streams are HEVC.
    const auto& [video, audio] = encoder->getEncoderParam();
    const auto* const videoRow = Encoder::EncoderTable::find(video.mEncoder);
    const auto* const audioRow = Encoder::EncoderTable::find(audio.mEncoder);
    if (video.mEncoder && !videoRow) return refuse(function, "Unsupported video codec");
    const bool isAAC = audioRow && audioRow->codec == MEDIA_CODEC_AAC;
    const bool isMP3 = audioRow && audioRow->codec == MEDIA_CODEC_MP3 && audio.mSampleRate == 44100;
    if (audio.mEncoder && !isAAC && !isMP3) return refuse(function, "Unsupported audio codec");
    if (mGraph.getVideoFeature().mHDR.mEnabled && videoRow &&
        (videoRow->codec != MEDIA_CODEC_H265 || !videoRow->tenBitFormat))
        return refuse(function, noHDR);
    return SUCCESS;
}

QvxResult GraphEncodedSinks::addStream(const Sink::QvxStreamParam& param, const Sink::QvxRecordParam* backup,
                                       int encoderId, int& streamId)
{
    QvxResult result = checkStream(param, encoderId);
    // Check the backup first, so that nothing goes on air only to be stopped again.
    if (result == SUCCESS && backup) result = checkRecord(*backup, encoderId);
    if (result != SUCCESS) return result;

    const auto& rtmp = static_cast<const Sink::QvxRTMPStreamParam&>(param);
    const auto& video = mEncoders.find(encoderId)->getEncoderParam().mVideoProfile;
    const auto* const row = Encoder::EncoderTable::find(video.mEncoder);
    const Sink::RtmpConnection::Target target{rtmp.mServer.getString(), rtmp.mPath.getString(),
                                              row ? row->codec : MEDIA_CODEC_H264, video.mBitrate};
    Output stream;
    stream.encoderId = encoderId;
    stream.createSink = [name = mGraph.getName(), target](bool video, bool audio) {
        return std::make_shared<Sink::StreamSink>(name, target, video, audio);
    };
    int id = -1;
    if (result = add(std::move(stream), id); result != SUCCESS) return result;
    if (backup) result = addRecord(*backup, encoderId, mOutputs.at(id).backupId);
    if (result != SUCCESS) {
        QVX_LOG(WARNING, "Failed to backup stream");
        stopStream(mOutputs.extract(id).mapped());
        return result;
    }
    streamId = id;
    return SUCCESS;
}

QvxResult GraphEncodedSinks::getStreamStatus(int streamId, Sink::QvxStreamStatus& status) const
{
    const Output* const stream = findStream(__func__, streamId);
    if (!stream) return UNKNOWN_STREAM_ID;
    if (!stream->sink) {
        QVX_LOG(WARNING, "Pipeline is not running");
        return NOT_READY;
    }
    status = static_cast<const Sink::StreamSink&>(*stream->sink).getStatus();
    return SUCCESS;
}

QvxResult GraphEncodedSinks::removeStream(int streamId)
{
    std::unique_lock lock(mGraphLock);
    if (!findStream(__func__, streamId)) return INVALID_PARAMETER;
    auto removed = mOutputs.extract(streamId);
    stopStream(removed.mapped());
    const int backupId = removed.mapped().backupId;
    const bool hasBackup = mOutputs.contains(backupId) || mEndingRecords.contains(backupId);
    lock.unlock();
    // It fails only when the host has removed the recording itself meanwhile.
    if (hasBackup) std::ignore = removeRecord(backupId);
    return SUCCESS;
}

// A stream is not drained.
void GraphEncodedSinks::stopStream(Output& stream)
{
    SinkPtr sink = std::move(stream.sink);
    if (!sink) return;
    mEncoders.find(stream.encoderId)->removeOutput(sink->getOutput());
    dispose(std::move(sink), isEncoderRunning(stream.encoderId) ? nullptr : mEncoders.stop(stream.encoderId));
}

// --- Both -----------------------------------------------------------------------------------------------

QvxResult GraphEncodedSinks::add(Output output, int& sinkId)
{
    if (mGraph.isRunning()) {
        if (const QvxResult result = startOutput(output); result != SUCCESS) {
            QVX_LOG(WARNING, "Failed to add sink");
            return result;
        }
    }
    sinkId = mNextSinkId++;
    mOutputs.emplace(sinkId, std::move(output));
    return SUCCESS;
}

QvxResult GraphEncodedSinks::startOutput(Output& output)
{
    const Encoder::QvxEncoderParam param = mEncoders.find(output.encoderId)->getEncoderParam();
    if (param.mVideoProfile.mEncoder == Encoder::VIDEO_ENCODER_BYPASS) return refuseBypass(mGraph);
    if (const QvxResult result = mEncoders.start(output.encoderId); result != SUCCESS) return result;

    const auto encoder = mEncoders.find(output.encoderId);
    SinkPtr sink = output.createSink(encoder->hasVideo(), encoder->hasAudio());
    const QvxResult result = encoder->hasVideo() || encoder->hasAudio()
                                 ? sink->start()
                                 : refuse(__func__, "No video or audio input");
    if (result != SUCCESS) {
        QVX_LOG(WARNING, "Failed to run sink pipeline");
        if (!isEncoderRunning(output.encoderId)) mEncoders.stop(output.encoderId);
        return result;
    }
    encoder->addOutput(sink->getOutput());
    output.sink = std::move(sink);
    mEncoders.link();
    return SUCCESS;
}

// Closing a connection or an encoder can take seconds, and nobody needs to wait for it. An encoder frees
// tens of megabytes, which the allocator would keep.
void GraphEncodedSinks::dispose(SinkPtr sink, SharedEncoders::EncoderPtr encoder)
{
    mDisposal.post([sink = std::move(sink), encoder = std::move(encoder)]() mutable {
        vc::memory::releaseAfter([&] {
            sink.reset();
            encoder.reset();
            releaseFreeFrames();
        });
    });
}

} // namespace QVXSDK::Graph
