#include "qvxsdk/Sink/AudioMonitorSink.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Pipeline/AppSrc.h"
#include "qvxsdk/Pipeline/Chain.h"
#include "qvxsdk/Pipeline/GstHelper.h"
#include "qvxsdk/Pipeline/MixMatrix.h"
#include "qvxsdk/Source/SourceHelper.h"

namespace QVXSDK::Sink {
namespace {

const char logTag[] = "AudioSink";
constexpr int sampleRate = 48000;
constexpr unsigned queuedBuffers = 20; // of about 10 ms
constexpr int dropOldest = 2;
// PipeWire serves the speaker to all programs in half of what the buffer holds beyond two requests. Below
// 1024 frames, a busy machine makes their audio crackle.
constexpr gint64 requestUs = 5000, outputBufferUs = 11 * requestUs;

} // namespace

AudioMonitorSink::AudioMonitorSink(const std::string& name, int channels, bool interleaved, bool appsrcMode)
    : BasePipeline(name, false, false), mChannels(channels), mInterleaved(interleaved),
      mAppsrcMode(appsrcMode)
{
}

void AudioMonitorSink::setProxySink(GstElement* proxysink)
{
    if (!mAppsrcMode && mInput) g_object_set(mInput, "proxysink", proxysink, nullptr);
}

void AudioMonitorSink::pushBuffer(GstBuffer* buffer)
{
    if (mAppsrcMode && getState() == Running) pushNow(mInput, buffer);
}

GstCaps* AudioMonitorSink::createInputCaps() const
{
    GstCaps* const caps =
        gst_caps_new_simple("audio/x-raw", "rate", G_TYPE_INT, sampleRate, "channels", G_TYPE_INT, mChannels,
                            "format", G_TYPE_STRING, "F32LE", "layout", G_TYPE_STRING,
                            mInterleaved ? "interleaved" : "non-interleaved", nullptr);
    const std::uint64_t mask = mChannels == 6 ? mask51 : mChannels == 8 ? mask71 : 0;
    if (mask)
        gst_caps_set_simple(caps, "channel-mask", GST_TYPE_BITMASK, guint64{mask}, nullptr);
    else if (mChannels > 2)
        QVX_LOG(WARNING, "Unsupported audio channels %d", mChannels);
    return caps;
}

QvxResult AudioMonitorSink::implementPipeline()
{
    Chain chain(getPipeline());
    mInput = mAppsrcMode ? chain.add("appsrc") : chain.addProxySrc(queuedBuffers);
    if (mAppsrcMode && mInput) {
        GstCaps* const caps = createInputCaps();
        g_object_set(mInput, "is-live", TRUE, "do-timestamp", TRUE, "format", GST_FORMAT_TIME, "caps", caps,
                     "leaky-type", dropOldest, "max-bytes", guint64{0}, "max-buffers", guint64{queuedBuffers},
                     nullptr);
        gst_caps_unref(caps);
    }
    chain.add("queue");
    int outputs = 0;
    std::uint64_t mask = 0;
    // The outputs of a large studio interface have no positions, and the sound server knows the first two.
    if (Source::SourceHelper::getDefaultRenderChannels(outputs, mask) && (mask || mChannels > 2))
        addMixMatrix(chain, mChannels, outputs, mask);
    chain.add("audioconvert");
    chain.add("audioresample");
    GstElement* const sink = chain.add("pulsesink");
    if (!chain.isComplete()) {
        QVX_LOG(WARNING, "Failed to create audio sink.");
        return CREATE_FAILED;
    }
    g_object_set(sink, "buffer-time", outputBufferUs, "latency-time", requestUs, nullptr);
    return SUCCESS;
}

} // namespace QVXSDK::Sink
