// The program as camera and microphone of other programs does not exist yet: each operation says so. This
// file goes when it is built.
#include "qvxsdk/Graph/GraphImpl.h"

namespace QVXSDK::Graph {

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

} // namespace QVXSDK::Graph
