// QvxGraph's operations for encoders, recordings, streams and virtual devices.
#include "qvxsdk/Graph/HostCall.h"
#include "qvxsdk/Util/ToString.h"
#include <qvxsdk/Graph/QvxGraph.h>

namespace QVXSDK::Graph {

// --- Encoders -------------------------------------------------------------------------------------------

QvxResult QvxGraph::createEncoder(const Encoder::QvxEncoderParam& param, int& encoderId)
{
    const HostCall call(__func__, *mImpl);
    QVX_LOG(INFO, "Param: %s", toString(param).c_str());
    return call.locked("create encoder", [&](GraphImpl& graph) {
        return graph.getEncodedSinks().createEncoder(param, encoderId);
    });
}

QvxResult QvxGraph::setAdvancedVideoEncoderParam(int encoderId,
                                                 const Encoder::QvxAdvancedVideoEncoderParam& param)
{
    const HostCall call(__func__, *mImpl);
    QVX_LOG(INFO, "Encoder ID: %d", encoderId);
    return call.locked("set advanced video encoder parameters", [&](GraphImpl& graph) {
        return graph.getEncodedSinks().setAdvancedVideoEncoderParam(encoderId, param);
    });
}

QvxResult QvxGraph::destroyEncoder(int encoderId)
{
    const HostCall call(__func__, *mImpl);
    QVX_LOG(INFO, "Encoder ID is %d.", encoderId);
    return call.locked("destroy encoder",
                       [&](GraphImpl& graph) { return graph.getEncodedSinks().destroyEncoder(encoderId); });
}

QvxResult QvxGraph::getEncoderStats(int encoderId, Encoder::QvxEncoderStats& stats)
{
    const HostCall call(__func__, *mImpl);
    QVX_LOG(INFO, "Encoder ID is %d.", encoderId);
    return call.locked("get encoder stats", [&](GraphImpl& graph) {
        return graph.getEncodedSinks().getEncoderStats(encoderId, stats);
    });
}

// --- Recordings -----------------------------------------------------------------------------------------

QvxResult QvxGraph::addRecord(const Sink::QvxRecordParam& param, int encoderId, int& recordId)
{
    const HostCall call(__func__, *mImpl);
    QVX_LOG(INFO, "Param: %s Encoder ID: %d", toString(param).c_str(), encoderId);
    return call.locked("add record", [&](GraphImpl& graph) {
        return graph.getEncodedSinks().addRecord(param, encoderId, recordId);
    });
}

QvxResult QvxGraph::pauseRecord(int recordId)
{
    const HostCall call(__func__, *mImpl);
    QVX_LOG(INFO, "Record ID is %d", recordId);
    return call.locked("pause record",
                       [&](GraphImpl& graph) { return graph.getEncodedSinks().pauseRecord(recordId, true); });
}

QvxResult QvxGraph::resumeRecord(int recordId)
{
    const HostCall call(__func__, *mImpl);
    QVX_LOG(INFO, "Record ID is %d", recordId);
    return call.locked("resume record", [&](GraphImpl& graph) {
        return graph.getEncodedSinks().pauseRecord(recordId, false);
    });
}

QvxResult QvxGraph::getRecordState(int recordId, bool& paused)
{
    const HostCall call(__func__, *mImpl);
    QVX_LOG(INFO, "Record ID is %d", recordId);
    return call.locked("get record state", [&](GraphImpl& graph) {
        return graph.getEncodedSinks().getRecordState(recordId, paused);
    });
}

QvxResult QvxGraph::getRecordPath(int recordId, QvxWString& path)
{
    const HostCall call(__func__, *mImpl);
    QVX_LOG(INFO, "Record ID is %d", recordId);
    return call.locked("get record path", [&](GraphImpl& graph) {
        return graph.getEncodedSinks().getRecordPath(recordId, path);
    });
}

QvxResult QvxGraph::removeRecord(int recordId)
{
    const HostCall call(__func__, *mImpl);
    QVX_LOG(INFO, "Record ID is %d", recordId);
    return call.report("remove record", mImpl->getEncodedSinks().removeRecord(recordId));
}

QvxResult QvxGraph::setRecordCallback(int recordId, RecordCallback callback, void* user)
{
    const HostCall call(__func__, *mImpl);
    QVX_LOG(INFO, "Record ID is %d", recordId);
    const QvxResult result = call.locked("set record callback", [&](GraphImpl& graph) {
        return graph.getEncodedSinks().setRecordCallback(recordId, callback, user);
    });
    call.finish(CallbackQueue::RecordCall, recordId);
    return result;
}

// --- Streams --------------------------------------------------------------------------------------------

QvxResult QvxGraph::addStream(const Sink::QvxStreamParam& param, int encoderId, int& streamId)
{
    const HostCall call(__func__, *mImpl);
    QVX_LOG(INFO, "Param: %s Encoder ID: %d", toString(param).c_str(), encoderId);
    return call.locked("add stream", [&](GraphImpl& graph) {
        return graph.getEncodedSinks().addStream(param, nullptr, encoderId, streamId);
    });
}

QvxResult QvxGraph::addStream(const Sink::QvxStreamParam& param, const Sink::QvxRecordParam& backup,
                              int encoderId, int& streamId)
{
    const HostCall call(__func__, *mImpl);
    QVX_LOG(INFO, "Param: %s Backup Param: %s Encoder ID: %d", toString(param).c_str(),
            toString(backup).c_str(), encoderId);
    return call.locked("add stream", [&](GraphImpl& graph) {
        return graph.getEncodedSinks().addStream(param, &backup, encoderId, streamId);
    });
}

QvxResult QvxGraph::getStreamStatus(int streamId, Sink::QvxStreamStatus& status)
{
    const HostCall call(__func__, *mImpl);
    QVX_LOG(INFO, "Stream ID is %d", streamId);
    return call.locked("get stream status", [&](GraphImpl& graph) {
        return graph.getEncodedSinks().getStreamStatus(streamId, status);
    });
}

QvxResult QvxGraph::removeStream(int streamId)
{
    const HostCall call(__func__, *mImpl);
    QVX_LOG(INFO, "Stream ID is %d", streamId);
    return call.report("remove stream", mImpl->getEncodedSinks().removeStream(streamId));
}

// --- Virtual devices ------------------------------------------------------------------------------------

QvxResult QvxGraph::addVirtualVideoSink(const char* deviceId, int& sinkId)
{
    const HostCall call(__func__, *mImpl);
    QVX_LOG(INFO, "Virtual video device id: %s", deviceId);
    return call.locked("add virtual video sink",
                       [&](GraphImpl& graph) { return graph.getVirtualSinks().addVideo(deviceId, sinkId); });
}

QvxResult QvxGraph::removeVirtualVideoSink(int sinkId)
{
    const HostCall call(__func__, *mImpl);
    QVX_LOG(INFO, "Stream ID is %d", sinkId);
    return call.locked("remove virtual video sink", [&](GraphImpl& graph) {
        return graph.getVirtualSinks().remove(GraphVirtualSinks::Video, sinkId);
    });
}

QvxResult QvxGraph::addVirtualAudioSink(const char* deviceId, int& sinkId)
{
    const HostCall call(__func__, *mImpl);
    QVX_LOG(INFO, "Virtual audio device id: %s", deviceId);
    return call.locked("add virtual audio sink",
                       [&](GraphImpl& graph) { return graph.getVirtualSinks().addAudio(deviceId, sinkId); });
}

QvxResult QvxGraph::removeVirtualAudioSink(int sinkId)
{
    const HostCall call(__func__, *mImpl);
    QVX_LOG(INFO, "Stream ID is %d", sinkId);
    return call.locked("remove virtual audio sink", [&](GraphImpl& graph) {
        return graph.getVirtualSinks().remove(GraphVirtualSinks::Audio, sinkId);
    });
}

} // namespace QVXSDK::Graph
