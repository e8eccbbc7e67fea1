// Encoders, and the recordings and streams that use them. An encoder runs from its first output to its last.
#include "qvxsdk/Encoder/EncoderGraph.h"
#include "qvxsdk/Encoder/EncoderTable.h"
#include "qvxsdk/Graph/GraphImpl.h"
#include "qvxsdk/Graph/VideoTeeGraph.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Pipeline/GstHelper.h"
#include "qvxsdk/Pipeline/TeeBranch.h"
#include "qvxsdk/Sink/RecordSink.h"
#include "qvxsdk/Sink/StreamSink.h"
#include "qvxsdk/Util/Text.h"
#include <filesystem>
#include <fstream>
#include <qvxsdk/Source/QvxCaptureSourceProperty.h>

namespace QVXSDK::Graph {
namespace {

const char logTag[] = "Graph";

// Whether a file can be written there. It is left as it was.
bool isWritable(const std::string& path)
{
    std::error_code error;
    const bool existed = std::filesystem::exists(path, error);
    const bool writable = std::ofstream(path, std::ios::binary | std::ios::app).is_open();
    if (!existed && writable) std::filesystem::remove(path, error);
    return writable;
}

template <class... Values>
bool refuse(const char* function, const char* reason, Values... values)
{
    QVX_LOG_AS(function, WARNING, reason, values...);
    return false;
}

constexpr char unknownEncoder[] = "Unknown encoder ID %d.";
constexpr char noHDR[] = "Encoder is not support HDR";

} // namespace

// --- Encoders -------------------------------------------------------------------------------------------

int GraphImpl::createEncoder(const Encoder::QvxEncoderParam& param, int& encoderId)
{
    if (!Encoder::EncoderTable::isParamValid(param)) {
        QVX_LOG(WARNING, "Invalid encoding parameter.");
        return INVALID_PARAMETER;
    }
    EncoderEntry entry;
    entry.graph =
        std::make_shared<Encoder::EncoderGraph>(getName(), param, mFeature.mVideo.mValue.mHDR.mEnabled);
    mEncoders.emplace(mNextEncoderId, std::move(entry));
    encoderId = mNextEncoderId++;
    return SUCCESS;
}

int GraphImpl::setAdvancedVideoEncoderParam(int encoderId, const Encoder::QvxAdvancedVideoEncoderParam& param)
{
    const auto found = mEncoders.find(encoderId);
    if (found == mEncoders.end()) {
        QVX_LOG(WARNING, unknownEncoder, encoderId);
        return UNKNOWN_ENCODER_ID;
    }
    if (const auto* const advanced = dynamic_cast<const Encoder::QvxAdvancedNVENCParam*>(&param))
        found->second.graph->setAdvancedParam(*advanced);
    return SUCCESS;
}

int GraphImpl::destroyEncoder(int encoderId)
{
    if (!mEncoders.count(encoderId)) {
        QVX_LOG(WARNING, unknownEncoder, encoderId);
        return UNKNOWN_ENCODER_ID;
    }
    if (isEncoderUsed(encoderId, false)) {
        QVX_LOG(WARNING, "Encoder is in use.");
        return ENCODER_BUSY;
    }
    mEncoders.erase(encoderId);
    return SUCCESS;
}

int GraphImpl::getEncoderStats(int encoderId, Encoder::QvxEncoderStats& stats) const
{
    const auto found = mEncoders.find(encoderId);
    if (found == mEncoders.end()) {
        QVX_LOG(WARNING, unknownEncoder, encoderId);
        return UNKNOWN_ENCODER_ID;
    }
    found->second.graph->getStats(stats);
    return SUCCESS;
}

bool GraphImpl::isEncoderUsed(int encoderId, bool running) const
{
    for (const auto& [id, info] : mSinks) {
        const auto* const output = dynamic_cast<const AVSinkInfo*>(info.get());
        if (output && output->encoderId == encoderId && (!running || output->sink)) return true;
    }
    return false;
}

int GraphImpl::startEncoder(EncoderEntry& entry)
{
    if (entry.graph->hasFailed()) stopEncoder(entry);
    if (entry.graph->getState() == Running) return SUCCESS;
    const auto& param = entry.graph->getEncoderParam();
    Encoder::EncoderGraph::Input input;
    input.video = needVideo(param.mVideoProfile.mEncoder);
    input.audio = needAudio(param.mAudioProfile.mEncoder);
    int sampleRate = 0;
    getOutputFormat(input.size, input.rate, sampleRate);
    int result = SUCCESS;
    if (input.video) {
        const auto* const row = Encoder::EncoderTable::find(param.mVideoProfile.mEncoder);
        if (!row) return NOT_SUPPORTED;
        result = startVideoTeeGraph(mFeature.mVideo.mValue.mHDR.mEnabled ? row->tenBitFormat : row->format);
        if (result == SUCCESS) input.format = mVideoTeeGraph->getOutputFormat();
    }
    entry.graph->setInput(input);
    if (result == SUCCESS) result = entry.graph->createPipeline();
    if (result == SUCCESS) result = feedEncoder(entry);
    if (result != SUCCESS) {
        QVX_LOG(WARNING, "Failed to run encoder pipeline");
        stopEncoder(entry);
    }
    return result;
}

int GraphImpl::feedEncoder(EncoderEntry& entry)
{
    if (entry.graph->hasVideo() && !(entry.videoFeed = mVideoTeeGraph->addBranch())) return CREATE_FAILED;
    if (entry.graph->hasAudio()) {
        entry.audioFeed = GstHelper::createElement(getPipeline(), "proxysink");
        if (!entry.audioFeed) return CREATE_FAILED;
        gst_element_sync_state_with_parent(entry.audioFeed);
    }
    entry.graph->setInputProxySinks(entry.videoFeed, entry.audioFeed);
    entry.graph->followClock(*this);
    return entry.graph->runPipeline();
}

int GraphImpl::startVideoTeeGraph(const std::string& format)
{
    if (mVideoTeeGraph) return SUCCESS;
    const auto& feature = mFeature.mVideo.mValue;
    QvxResolution size;
    QvxFrameRate rate;
    int sampleRate = 0;
    getOutputFormat(size, rate, sampleRate);
    const std::string colorimetry = feature.mHDR.mEnabled ? "2:6:14:7" : GstHelper::getColorimetry(size);
    auto tee = std::make_shared<VideoTeeGraph>(getName(), VideoTeeGraph::Format{feature.mGraphicsAPI, format,
                                                                                colorimetry, isTransparent(),
                                                                                feature.mHDR.mEnabled});
    int result = tee->createPipeline();
    GstElement* const sink =
        result == SUCCESS ? GstHelper::createElement(getPipeline(), "proxysink") : nullptr;
    if (sink) {
        gst_element_sync_state_with_parent(sink);
        tee->setProxySink(sink);
        tee->followClock(*this);
        result = tee->runPipeline();
    } else if (result == SUCCESS) {
        result = CREATE_FAILED;
    }
    if (result != SUCCESS) {
        QVX_LOG(WARNING, "Failed to create video tee graph");
        GstHelper::dropElement(sink);
        return result;
    }
    mVideoTeeGraph = std::move(tee);
    mVideoTeeGraphSink = sink;
    return SUCCESS;
}

void GraphImpl::linkOutputs()
{
    const auto link = [](GstElement* tee, GstElement* sink) {
        if (tee && sink && !isLinkedToTee(sink)) linkToTee(tee, sink);
    };
    link(mVideoTee, mVideoTeeGraphSink);
    for (auto& [id, entry] : mEncoders) {
        if (entry.videoFeed && !isLinkedToTee(entry.videoFeed)) mVideoTeeGraph->linkBranch(entry.videoFeed);
        link(mAudioTee, entry.audioFeed);
    }
}

// --- Recordings and streams -----------------------------------------------------------------------------

bool GraphImpl::isRecordParamValid(const Sink::QvxRecordParam& param, int encoderId) const
{
    const auto found = mEncoders.find(encoderId);
    if (found == mEncoders.end()) return refuse(__func__, "Encoder ID %d is not found.", encoderId);
    const auto& encoder = found->second.graph->getEncoderParam();
    const auto video = encoder.mVideoProfile.mEncoder;
    if (param.mFileFormat == Sink::RECORD_FORMAT_MP3 &&
        (video || encoder.mAudioProfile.mEncoder != Encoder::AUDIO_ENCODER_MP3))
        return refuse(__func__, "MP3 format supports MP3 only and no video encoder.");
    if (mFeature.mVideo.mValue.mHDR.mEnabled) {
        const auto* const row = Encoder::EncoderTable::find(video);
        if (!row || !row->tenBitFormat) return refuse(__func__, noHDR);
    }
    const std::string path = utf8FromWide(param.mOutputPath.getString());
    for (const auto& [id, info] : mSinks) {
        const auto* const other = dynamic_cast<const AVSinkInfo*>(info.get());
        if (other && other->isRecord() && other->path == path)
            return refuse(__func__, "Record ID %d writes this file.", id);
    }
    return isWritable(path) || refuse(__func__, "Invalid output path.");
}

bool GraphImpl::isStreamParamValid(const Sink::QvxStreamParam& param, int encoderId) const
{
    const auto found = mEncoders.find(encoderId);
    if (found == mEncoders.end()) return refuse(__func__, "Encoder ID %d is not found.", encoderId);
    if (param.mType != Sink::STREAM_TYPE_RTMP) return true;
    // What the container of RTMP can carry.
    const auto& [video, audio] = found->second.graph->getEncoderParam();
    const auto* const videoRow = Encoder::EncoderTable::find(video.mEncoder);
    const auto* const audioRow = Encoder::EncoderTable::find(audio.mEncoder);
    if (videoRow && videoRow->codec != MEDIA_CODEC_H264) return refuse(__func__, "Unsupported video codec");
    const bool canSend = !audioRow || audioRow->codec == MEDIA_CODEC_AAC ||
                         (audioRow->codec == MEDIA_CODEC_MP3 && audio.mSampleRate == 44100);
    if (!canSend) return refuse(__func__, "Unsupported audio codec");
    const bool canEncode = !mFeature.mVideo.mValue.mHDR.mEnabled || !videoRow || videoRow->tenBitFormat;
    return canEncode || refuse(__func__, noHDR);
}

int GraphImpl::addRecord(const Sink::QvxRecordParam& param, int encoderId, int& recordId)
{
    if (!isRecordParamValid(param, encoderId)) return INVALID_PARAMETER;
    if (param.mFileFormat < Sink::RECORD_FORMAT_MP4 || param.mFileFormat > Sink::RECORD_FORMAT_MP3) {
        QVX_LOG(WARNING, "Recording format %d is not supported", param.mFileFormat);
        return NOT_SUPPORTED;
    }
    auto info = std::make_unique<AVSinkInfo>();
    info->encoderId = encoderId;
    info->path = utf8FromWide(param.mOutputPath.getString());
    info->watcher = std::make_shared<RecordWatcher>();
    info->make = [this, param, id = mNextSinkId, watcher = info->watcher](bool video, bool audio) {
        return std::make_unique<Sink::RecordSink>(
            getName(), param, video, audio,
            [this, id, watcher](QvxRecordEvent event) { reportRecord(id, watcher, event); });
    };
    return addAVSink(std::move(info), recordId);
}

int GraphImpl::addStream(const Sink::QvxStreamParam& param, const Sink::QvxRecordParam* backup, int encoderId,
                         int& streamId)
{
    if (!isStreamParamValid(param, encoderId)) return INVALID_PARAMETER;
    if (param.mType == Sink::STREAM_TYPE_WEBRTC || param.mType == Sink::STREAM_TYPE_RTSP) {
        QVX_LOG(WARNING, "Unloaded module");
        return MODULE_NOT_LOADED;
    }
    const auto* const rtmp = dynamic_cast<const Sink::QvxRTMPStreamParam*>(&param);
    if (!rtmp) {
        QVX_LOG(WARNING, "Unknown stream type %d", param.mType);
        return INVALID_PARAMETER;
    }
    // The recording first: it is what must not be missing.
    int backupId = -1;
    if (backup) {
        if (const int result = addRecord(*backup, encoderId, backupId); result != SUCCESS) {
            QVX_LOG(WARNING, "Failed to backup stream");
            return result;
        }
    }
    auto info = std::make_unique<AVSinkInfo>();
    info->encoderId = encoderId;
    info->backupSinkId = backupId;
    info->make = [this, server = rtmp->mServer, path = rtmp->mPath](bool video, bool audio) {
        Sink::QvxRTMPStreamParam copy;
        copy.mServer = server;
        copy.mPath = path;
        return std::make_unique<Sink::StreamSink>(getName(), copy, video, audio);
    };
    int id = -1;
    const int result = addAVSink(std::move(info), id);
    if (result == SUCCESS) {
        streamId = id;
    } else if (backup) {
        const auto record = mSinks.find(backupId);
        auto& backupInfo = static_cast<AVSinkInfo&>(*record->second);
        const std::string file = backupInfo.path;
        Ending ending = detachAVSink(backupId, backupInfo, 0);
        finishAVSink(ending);
        mSinks.erase(record);
        std::error_code error;
        std::filesystem::remove(file, error);
    }
    return result;
}

int GraphImpl::addAVSink(std::unique_ptr<AVSinkInfo> info, int& sinkId)
{
    if (isRunning()) {
        if (const int result = startAVSink(*info); result != SUCCESS) {
            QVX_LOG(WARNING, "Failed to add sink");
            return result;
        }
    }
    sinkId = registerSink(std::move(info));
    return SUCCESS;
}

// A camera's own H.264, written as it comes: no source hands it out yet.
int GraphImpl::refuseBypass() const
{
    const Source::BaseSource* const camera = findFirstSource(Source::SOURCE_TYPE_VIDEO);
    const auto* const property =
        camera ? static_cast<const Source::QvxVideoSourceProperty*>(&camera->getProperty()) : nullptr;
    const char* reason = nullptr;
    if (hasVideoMixer())
        reason = "Video bypass encoding is not supported with video mixer";
    else if (!property)
        reason = "Video source is not found for bypass recording";
    else if (property->mFormat != VIDEO_FORMAT_H264)
        reason = "Only H.264 can support bypass recording";
    QVX_LOG(WARNING, "%s", reason ? reason : "No source offers its own encoded stream.");
    return reason ? INVALID_PARAMETER : NOT_SUPPORTED;
}

int GraphImpl::startAVSink(AVSinkInfo& info)
{
    EncoderEntry& entry = mEncoders.at(info.encoderId);
    if (entry.graph->getEncoderParam().mVideoProfile.mEncoder == Encoder::VIDEO_ENCODER_BYPASS)
        return refuseBypass();
    // The first picture comes when everything is ready, and a file that exists is only replaced then.
    const auto& param = entry.graph->getEncoderParam();
    const bool joins = entry.graph->getState() == Running && !entry.graph->hasFailed();
    auto sink = info.make(joins ? entry.graph->hasVideo() : needVideo(param.mVideoProfile.mEncoder),
                          joins ? entry.graph->hasAudio() : needAudio(param.mAudioProfile.mEncoder));
    int result = sink->createPipeline();
    if (result == SUCCESS) result = startEncoder(entry);
    if (result == SUCCESS) result = sink->runPipeline();
    if (result != SUCCESS) {
        QVX_LOG(WARNING, "Failed to run sink pipeline");
        sink.reset();
        if (!isEncoderUsed(info.encoderId, true)) stopEncoder(entry);
        return result;
    }
    entry.graph->addOutput(sink->getOutput());
    info.sink = std::move(sink);
    linkOutputs();
    return SUCCESS;
}

int GraphImpl::startOutputs()
{
    for (auto& [id, sink] : mSinks) {
        auto* const info = dynamic_cast<AVSinkInfo*>(sink.get());
        if (!info) continue;
        if (const int result = startAVSink(*info); result != SUCCESS) return result;
    }
    return SUCCESS;
}

AVSinkInfo* GraphImpl::findAVSink(int sinkId, bool record) const
{
    auto* const info = findSink<AVSinkInfo>(sinkId);
    return info && info->isRecord() == record ? info : nullptr;
}

int GraphImpl::pauseRecord(int recordId, bool pause)
{
    const AVSinkInfo* const info = findAVSink(recordId, true);
    if (!info) {
        QVX_LOG(WARNING, "Record ID %d is not found.", recordId);
        return UNKNOWN_RECORD_ID;
    }
    mEncoders.at(info->encoderId).graph->setPaused(pause);
    return SUCCESS;
}

int GraphImpl::getRecordState(int recordId, bool& paused) const
{
    const AVSinkInfo* const info = findAVSink(recordId, true);
    if (!info) {
        QVX_LOG(WARNING, "Record ID %d is not found.", recordId);
        return UNKNOWN_RECORD_ID;
    }
    paused = mEncoders.at(info->encoderId).graph->isPaused();
    return SUCCESS;
}

int GraphImpl::getStreamStatus(int streamId, Sink::QvxStreamStatus& status) const
{
    const AVSinkInfo* const info = findAVSink(streamId, false);
    if (!info) {
        QVX_LOG(WARNING, "Stream ID %d is not found.", streamId);
        return UNKNOWN_STREAM_ID;
    }
    if (!info->sink) {
        QVX_LOG(WARNING, "Pipeline is not running");
        return NOT_READY;
    }
    return static_cast<Sink::StreamSink&>(*info->sink).getStreamStatus(status);
}

} // namespace QVXSDK::Graph
