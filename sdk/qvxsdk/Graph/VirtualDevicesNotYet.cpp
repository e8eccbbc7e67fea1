// The virtual camera and microphone sinks are not implemented yet. Adding one returns NOT_SUPPORTED, and no
// id is ever known.
#include "qvxsdk/Graph/GraphImpl.h"
#include "qvxsdk/Log/Logger.h"

namespace QVXSDK::Graph {
namespace {

const char logTag[] = "Graph";

int refuse(const char* function)
{
    QVX_LOG_AS(function, WARNING, "Virtual devices are not available yet.");
    return NOT_SUPPORTED;
}

} // namespace

int GraphImpl::addVirtualVideoSink(const char*, int&)
{
    return refuse(__func__);
}
int GraphImpl::addVirtualAudioSink(const char*, int&)
{
    return refuse(__func__);
}
int GraphImpl::removeVirtualVideoSink(int)
{
    return INVALID_PARAMETER;
}
int GraphImpl::removeVirtualAudioSink(int)
{
    return INVALID_PARAMETER;
}

} // namespace QVXSDK::Graph
