#include "qvxsdk/Graph/GraphVirtualSinks.h"
#include "qvxsdk/Graph/GraphImpl.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Pipeline/GstHelper.h"
#include "qvxsdk/Pipeline/TeeBranch.h"
#include <qvxsdk/VirtualDevice/Manager/QvxVirtualAudioDeviceManager.h>
#include <qvxsdk/VirtualDevice/Manager/QvxVirtualVideoDeviceManager.h>

namespace QVXSDK::Graph {
namespace {

using namespace VirtualDevice;

const char logTag[] = "Graph";
constexpr unsigned maxQueuedFrames = 2;
constexpr unsigned maxQueuedAudioBuffers = 16; // the mixer delivers up to 120 ms at once after a stall

void dropBranch(GstElement* bin)
{
    unlinkFromTee(bin);
    GstHelper::dropElement(bin);
}

} // namespace

QvxResult GraphVirtualSinks::addVideo(const char* deviceId, int& sinkId)
{
    if (mGraph.getVideoFeature().mHDR.mEnabled) {
        QVX_LOG_AS("addVirtualVideoSink", WARNING, "Virtual video sink is not supported on HDR graph now");
        return NOT_SUPPORTED;
    }
    if (QvxVirtualVideoDevice device; Manager::QvxVirtualVideoDeviceManager::getDevice(deviceId, device)) {
        QVX_LOG_AS("addVirtualVideoSink", WARNING, "Failed to get current format of the device");
        return INVALID_PARAMETER;
    }
    const auto build = [name = std::string("Local\\") + deviceId](Chain& chain) {
        chain.addSafeQueue(maxQueuedFrames);
        GstElement* const sink = chain.add("d3d11sharedsink");
        if (sink) g_object_set(sink, "sharedname", name.c_str(), nullptr);
        return sink;
    };
    return add(Video, build, sinkId);
}

QvxResult GraphVirtualSinks::addAudio(const char* deviceId, int& sinkId)
{
    QvxVirtualAudioDevice device;
    if (const QvxResult result = Manager::QvxVirtualAudioDeviceManager::getDevice(deviceId, device)) {
        QVX_LOG_AS("addVirtualAudioSink", WARNING, "Failed to get device");
        return result;
    }
    const auto build = [&device](Chain& chain) {
        chain.addSafeQueue(maxQueuedAudioBuffers);
        chain.add("audioconvert");
        chain.add("audioresample");
        GstElement* const sink = chain.add("qvxvirtualaudiosink");
        if (sink) g_object_set(sink, "dev-name", GstHelper::pathBytes(device.mName), nullptr);
        return sink;
    };
    return add(Audio, build, sinkId);
}

QvxResult GraphVirtualSinks::add(Kind kind, const std::function<GstElement*(Chain&)>& build, int& sinkId)
{
    GstElement* const tee = kind == Video ? mGraph.getVideoTee() : mGraph.getAudioTee();
    if (!tee) {
        QVX_LOG_AS("addSink", WARNING, "The graph has no %s.", kind == Video ? "video" : "audio");
        return NOT_SUPPORTED;
    }
    GstElement* const bin = gst_bin_new(nullptr);
    gst_bin_add(GST_BIN(mGraph.getPipeline()), bin);
    Chain chain(bin);
    GstElement* const sink = build(chain);
    if (sink) g_object_set(sink, "sync", FALSE, "async", FALSE, "enable-last-sample", FALSE, nullptr);
    if (!sink || !addGhostPad(bin, chain.elements().front(), "sink") ||
        !gst_element_sync_state_with_parent(bin) || !linkToTee(tee, bin)) {
        QVX_LOG_AS("addSink", WARNING, "Failed to add sink");
        GstHelper::dropElement(bin);
        return CREATE_FAILED;
    }
    sinkId = mNextSinkId++;
    mBranches[sinkId] = {kind, bin};
    return SUCCESS;
}

QvxResult GraphVirtualSinks::remove(Kind kind, int sinkId)
{
    const auto found = mBranches.find(sinkId);
    if (found == mBranches.end() || found->second.kind != kind) {
        QVX_LOG_AS(kind == Video ? "removeVirtualVideoSink" : "removeVirtualAudioSink", WARNING,
                   "Virtual %s sink ID %d is not found.", kind == Video ? "video" : "audio", sinkId);
        return INVALID_PARAMETER;
    }
    dropBranch(found->second.bin);
    mBranches.erase(found);
    return SUCCESS;
}

void GraphVirtualSinks::release()
{
    for (const auto& [id, branch] : mBranches) dropBranch(branch.bin);
    mBranches.clear();
}

} // namespace QVXSDK::Graph
