// Encoders, recordings, streams and virtual devices do not exist yet: each operation says so. This file goes
// when they are built.
#include "qvxsdk/Graph/GraphImpl.h"

namespace QVXSDK::Graph {

int GraphImpl::createEncoder(const Encoder::QvxEncoderParam&, int&)
{
    return NOT_SUPPORTED;
}
int GraphImpl::setAdvancedVideoEncoderParam(int, const Encoder::QvxAdvancedVideoEncoderParam&)
{
    return UNKNOWN_ENCODER_ID;
}
int GraphImpl::destroyEncoder(int)
{
    return UNKNOWN_ENCODER_ID;
}
int GraphImpl::getEncoderStats(int, Encoder::QvxEncoderStats&) const
{
    return UNKNOWN_ENCODER_ID;
}

int GraphImpl::addRecord(const Sink::QvxRecordParam&, int, int&)
{
    return INVALID_PARAMETER;
}
int GraphImpl::pauseRecord(int, bool)
{
    return UNKNOWN_RECORD_ID;
}
int GraphImpl::getRecordState(int, bool&) const
{
    return UNKNOWN_RECORD_ID;
}
int GraphImpl::setRecordCallback(int, QvxGraph::RecordCallback, void*)
{
    return UNKNOWN_RECORD_ID;
}
int GraphImpl::removeRecord(int)
{
    return UNKNOWN_RECORD_ID;
}
int GraphImpl::addStream(const Sink::QvxStreamParam&, const Sink::QvxRecordParam*, int, int&)
{
    return INVALID_PARAMETER;
}
int GraphImpl::getStreamStatus(int, Sink::QvxStreamStatus&) const
{
    return UNKNOWN_STREAM_ID;
}
int GraphImpl::removeStream(int)
{
    return INVALID_PARAMETER;
}

int GraphImpl::addVirtualVideoSink(const char*, int&)
{
    return NOT_SUPPORTED;
}
int GraphImpl::removeVirtualVideoSink(int)
{
    return INVALID_PARAMETER;
}
int GraphImpl::addVirtualAudioSink(const char*, int&)
{
    return NOT_SUPPORTED;
}
int GraphImpl::removeVirtualAudioSink(int)
{
    return INVALID_PARAMETER;
}

int GraphImpl::prepareOutputs()
{
    return SUCCESS;
}
int GraphImpl::startOutputs()
{
    return SUCCESS;
}
void GraphImpl::stopOutputs() {}
void GraphImpl::releaseOutputs()
{
    mSinks.clear();
}

} // namespace QVXSDK::Graph
