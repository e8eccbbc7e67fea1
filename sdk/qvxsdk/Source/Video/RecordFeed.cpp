#include "qvxsdk/Source/Video/RecordFeed.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Pipeline/GstHelper.h"
#include "qvxsdk/Pipeline/MixMatrix.h"
#include "qvxsdk/Source/ProxiedSource.h"
#include <algorithm>
#include <qvxsdk/Device/Manager/QvxDeviceManager.h>

namespace QVXSDK::Source {
namespace {

const char logTag[] = "VideoSource";
constexpr unsigned maxQueuedFrames = 15;
constexpr unsigned maxQueuedAudioBuffers = 100; // of about 10 ms
constexpr int startWithFirstBuffer = 1;
constexpr GstClockTime mixerLatency = 60 * GST_MSECOND;

int countChannels(const GstCaps* caps)
{
    int channels = 0;
    if (caps) gst_structure_get_int(gst_caps_get_structure(caps, 0), "channels", &channels);
    return channels;
}

} // namespace

RecordFeed::RecordFeed(Graph::GraphAccess& graph, const BasePipeline& camera, GstElement* frames,
                       Format format, std::string containerId)
    : BasePipeline(camera.getName(), false, false), mGraph(graph), mCamera(camera), mFrames(frames),
      mFormat(std::move(format)), mContainerId(std::move(containerId))
{
}

QvxResult RecordFeed::implementPipeline()
{
    Chain chain(getPipeline());
    GstElement* const input = chain.addProxySrc(maxQueuedFrames);
    if (mFormat.toneMap) chain.add("qvxd3d11hdr2sdr");
    chain.add(GstHelper::getConvertName(mFormat.api));
    chain.add(GstHelper::getDownloadName(mFormat.api));
    GstCaps* const caps = parseCaps("video/x-raw, format=" + mFormat.video +
                                    ", colorimetry=" + mFormat.colorimetry + ", interlace-mode=progressive");
    if (mFormat.hdr) mGraph.addHDRMetadataToCaps(caps);
    chain.addCaps(caps);
    mVideoOutput = chain.add("proxysink");
    if (!chain.isComplete()) return CREATE_FAILED;
    g_object_set(input, "proxysink", mFrames, nullptr);
    if (!mContainerId.empty()) openAudioInputs();
    return mAudioInputs.empty() || addAudio() ? SUCCESS : CREATE_FAILED;
}

void RecordFeed::openAudioInputs()
{
    QvxList<Device::QvxAudioSourceDevice> devices;
    Device::Manager::QvxDeviceManager::getAudioSourceDeviceList(devices);
    for (const Device::QvxAudioSourceDevice& device : devices) {
        if (device.mContainerId.getString() != mContainerId || !device.mCapabilities.size()) continue;
        const std::string deviceId = device.mId.getString();
        const auto share = [&](Graph::SourceReferences& references, int sourceId) {
            const auto running = references.find(sourceId);
            if (running) mAudioInputs.push_back({deviceId, countChannels(running->caps.get()), nullptr});
        };
        if (Graph::GraphAccess::findNotToUseAudioSource(deviceId, share)) continue;
        const Device::QvxAudioDeviceCapability& capability = device.mCapabilities.at(0);
        QvxAudioSourceProperty property;
        property.mDevice = device;
        property.mFormat = capability.mFormat;
        property.mSampleRate = mFormat.inputSampleRate ? mFormat.inputSampleRate : capability.mSampleRate;
        for (const int channels : capability.mChannels)
            property.mChannels = std::max(property.mChannels, channels);
        std::unique_ptr<BaseSource> capture(
            makeAudioSource({.graph = &mGraph, .pipelineName = getName(), .property = &property}));
        QvxResult result = capture->createPipeline();
        if (result == SUCCESS) {
            capture->followClock(mCamera);
            result = capture->runPipeline();
        }
        if (result == SUCCESS)
            mAudioInputs.push_back({deviceId, capture->getChannels(), std::move(capture)});
        else
            QVX_LOG(WARNING, "The recording lacks %s: error %d.", device.mDisplayName.getString(), result);
    }
}

bool RecordFeed::addAudio()
{
    Chain output(getPipeline());
    GstElement* const mixer = mAudioInputs.size() > 1 ? output.add("audiomixer") : nullptr;
    if (mixer)
        g_object_set(mixer, "start-time-selection", startWithFirstBuffer, "latency", mixerLatency, nullptr);
    for (const AudioInput& input : mAudioInputs) {
        Chain branch(getPipeline());
        if (!addAudioInput(mixer ? branch : output, input) || (mixer && !branch.link(mixer))) return false;
    }
    mAudioOutput = output.add("proxysink");
    return output.isComplete();
}

GstElement* RecordFeed::addAudioInput(Chain& chain, const AudioInput& input)
{
    GstElement* const proxysrc = chain.addProxySrc(maxQueuedAudioBuffers);
    addMixMatrix(chain, input.channels, mFormat.channels);
    chain.add("audioconvert");
    chain.add("audioresample");
    chain.addCaps(GstHelper::createCaps(GstHelper::getInternalAudioFormat(), mFormat.sampleRate,
                                        unsigned(mFormat.channels)));
    if (!chain.isComplete()) return nullptr;
    const auto share = [&](Graph::SourceReferences& references, int sourceId) {
        references.addProxy(sourceId, this, proxysrc);
    };
    if (input.capture)
        input.capture->attachProxySrc(proxysrc);
    else if (!Graph::GraphAccess::findNotToUseAudioSource(input.deviceId, share))
        return nullptr; // removed in the meantime
    return proxysrc;
}

void RecordFeed::endOutputs()
{
    for (GstElement* output : {mVideoOutput, mAudioOutput}) {
        if (!output) continue;
        const GstPtr<GstPad> pad(gst_element_get_static_pad(output, "sink"));
        gst_pad_send_event(pad.get(), gst_event_new_eos());
    }
}

QvxResult RecordFeed::predestroyPipeline()
{
    const auto release = [this](Graph::SourceReferences& references, int sourceId) {
        references.release(sourceId, this);
    };
    for (const AudioInput& input : mAudioInputs)
        if (!input.capture) Graph::GraphAccess::findNotToUseAudioSource(input.deviceId, release);
    mAudioInputs.clear();
    return SUCCESS;
}

} // namespace QVXSDK::Source
