#include "qvxsdk/Sink/GraphSinks.h"
#include "platform/tsan.h"
#include "qvxsdk/Pipeline/AppSrc.h"
#include "qvxsdk/Pipeline/Chain.h"
#include "qvxsdk/Pipeline/GstHelper.h"
#include <gst/app/gstappsink.h>

namespace QVXSDK::Sink {
namespace {

constexpr unsigned waitingFrames = 3;
constexpr unsigned waitingSounds = 100; // of about 10 ms
constexpr int dropOldest = 2;
constexpr int blackBackground = 1;

} // namespace

GstElement* GraphSink::addAppSink(Chain& chain)
{
    GstElement* const appsink = chain.add("appsink");
    if (!appsink) return nullptr;
    g_object_set(appsink, "sync", FALSE, "async", FALSE, nullptr);
    GstAppSinkCallbacks callbacks{};
    callbacks.new_sample = [](GstAppSink* from, gpointer data) {
        if (GstSample* const sample = gst_app_sink_pull_sample(from)) {
            vc::TakenOver<GraphSink>(data)->deliver(sample);
            gst_sample_unref(sample);
        }
        return GST_FLOW_OK;
    };
    gst_app_sink_set_callbacks(GST_APP_SINK(appsink), &callbacks, vc::handOver(this), nullptr);
    return appsink;
}

GraphVideoSink::GraphVideoSink(const std::string& name, const Format& format, SampleCallback callback,
                               void* user)
    : GraphSink(name), mFormat(format), mCallback(callback), mUser(user)
{
}

int GraphVideoSink::implementPipeline()
{
    Chain chain(getPipeline());
    mInput = chain.addProxySrc(waitingFrames);
    if (mFormat.format != mFormat.input) {
        GstElement* const backdrop =
            mFormat.onBlack ? chain.add(GstHelper::getTransformationName(mFormat.api)) : nullptr;
        if (backdrop)
            g_object_set(backdrop, "background", blackBackground, "ignore-alpha", mFormat.ignoreAlpha,
                         nullptr);
        chain.add(GstHelper::getConvertName(mFormat.api));
    }
    chain.addCaps(GstHelper::getMemoryVideoCaps(mFormat.format, mFormat.api, mFormat.size, mFormat.rate));
    GstElement* const appsink = addAppSink(chain);
    if (!chain.isComplete()) return CREATE_FAILED;
    g_object_set(appsink, "max-buffers", waitingFrames, "drop", TRUE, nullptr);
    return SUCCESS;
}

void GraphVideoSink::deliver(GstSample* sample)
{
    mCallback(sample, mUser);
}

GraphAudioSink::GraphAudioSink(const std::string& name, int sampleRate, int channels, GstElement* appsrc)
    : GraphSink(name), mSampleRate(sampleRate), mChannels(channels),
      mTarget(GST_ELEMENT(gst_object_ref(appsrc)))
{
}

GraphAudioSink::~GraphAudioSink()
{
    destroyPipeline();
    gst_object_unref(mTarget);
}

int GraphAudioSink::implementPipeline()
{
    Chain chain(getPipeline());
    mInput = chain.addProxySrc(waitingSounds);
    addAppSink(chain);
    GstCaps* const caps = GstHelper::createCaps(GstHelper::getInternalAudioFormat(), mSampleRate, mChannels);
    if (!chain.isComplete() || !caps) {
        if (caps) gst_caps_unref(caps);
        return CREATE_FAILED;
    }
    g_object_set(mTarget, "caps", caps, "leaky-type", dropOldest, "max-bytes", guint64{0}, "max-buffers",
                 guint64{waitingSounds}, nullptr);
    gst_caps_unref(caps);
    return SUCCESS;
}

void GraphAudioSink::deliver(GstSample* sample)
{
    pushNow(mTarget, sample);
}

} // namespace QVXSDK::Sink
