#include "qvxsdk/Source/Audio/AudioTaps.h"
#include "platform/gst/ptr.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Pipeline/GstHelper.h"
#include "qvxsdk/Pipeline/TeeBranch.h"
#include "qvxsdk/Sink/AudioMonitorSink.h"
#include <algorithm>
#include <gst/app/gstappsink.h>
#include <vector>

namespace QVXSDK::Source {
namespace {

const char logTag[] = "AudioSourceInterface";
constexpr unsigned queuedBuffers = 20; // of about 10 ms
constexpr int levelTopic = 1001;       // of the source's reports in the queue

// `level` reports at EOS and divides by the sample rate, which is 0 when the device failed to start.
void bypassEarlyEos(GstElement* level)
{
    const auto onEvent = [](GstPad* pad, GstPadProbeInfo* info, gpointer) {
        GstEvent* const event = GST_PAD_PROBE_INFO_EVENT(info);
        if (GST_EVENT_TYPE(event) != GST_EVENT_EOS || gst_pad_has_current_caps(pad)) return GST_PAD_PROBE_OK;
        gst_pad_event_default(pad, GST_OBJECT_PARENT(pad), event);
        return GST_PAD_PROBE_HANDLED;
    };
    const GstPtr<GstPad> pad(gst_element_get_static_pad(level, "sink"));
    gst_pad_add_probe(pad.get(), GST_PAD_PROBE_TYPE_EVENT_DOWNSTREAM, onEvent, nullptr, nullptr);
}

} // namespace

struct AudioTaps::Level {
    std::mutex lock;
    QvxFeature<QvxSoundLevel> param;

    QvxFeature<QvxSoundLevel> get()
    {
        std::lock_guard guard(lock);
        return param;
    }
};

AudioTaps::AudioTaps(BasePipeline& source, CallbackQueue& callbacks, int sourceId,
                     const QvxFeature<QvxSoundLevel>& level, bool monitorOn)
    : mSource(source), mCallbacks(callbacks), mOwner{CallbackQueue::SourceCall, sourceId},
      mLevel(std::make_shared<Level>()), mMonitorOn(monitorOn)
{
    mLevel->param = level;
}

AudioTaps::~AudioTaps() = default;

GstElement* AudioTaps::addTaps(Chain& chain, int channels)
{
    mChannels = channels;
    // The element stays in the pipeline while the meter is off: it costs almost nothing, and toggling never
    // blocks the stream.
    mLevelElement = chain.add("level");
    mTee = chain.add("tee");
    if (!mTee) return nullptr;
    bypassEarlyEos(mLevelElement);
    applyLevel();
    return mTee;
}

void AudioTaps::applyLevel()
{
    const QvxFeature<QvxSoundLevel> level = mLevel->get();
    g_object_set(mLevelElement, "interval", guint64(std::max(level.mValue.mIntervalMS, 1)) * GST_MSECOND,
                 "post-messages", level.mEnabled, nullptr);
}

QvxFeature<QvxSoundLevel> AudioTaps::getLevelParam() const
{
    return mLevel->get();
}

QvxResult AudioTaps::setLevelParam(const QvxFeature<QvxSoundLevel>& level)
{
    {
        std::lock_guard guard(mLevel->lock);
        mLevel->param = level;
    }
    if (mSource.getState() != BasePipeline::NotCreated && mLevelElement) applyLevel();
    return SUCCESS;
}

void AudioTaps::onLevelMessage(GstMessage* message)
{
    const GstStructure* const structure = gst_message_get_structure(message);
    if (GST_MESSAGE_TYPE(message) != GST_MESSAGE_ELEMENT || !gst_structure_has_name(structure, "level"))
        return;
    const GValue* const rms = gst_structure_get_value(structure, "rms");
    if (!rms) return;
    std::vector<double> values;
    G_GNUC_BEGIN_IGNORE_DEPRECATIONS
    const auto* const channels = static_cast<const GValueArray*>(g_value_get_boxed(rms));
    for (guint i = 0; i < channels->n_values; ++i) values.push_back(g_value_get_double(&channels->values[i]));
    G_GNUC_END_IGNORE_DEPRECATIONS

    // A slow host gets only the newest level.
    mCallbacks.postLatest(mOwner, levelTopic, [level = mLevel, id = mOwner.id, values = std::move(values)] {
        const QvxFeature<QvxSoundLevel> param = level->get();
        if (!param.mEnabled || !param.mValue.mCallback) return;
        QvxList<double> list;
        for (const double value : values) list.pushBack(value);
        param.mValue.mCallback(id, 0, list, param.mValue.mUserData);
    });
}

QvxResult AudioTaps::setMonitorState(bool on)
{
    mMonitorOn = on;
    if (mSource.getState() != BasePipeline::Running) return SUCCESS;
    if (!on) {
        stopMonitor();
        return SUCCESS;
    }
    const QvxResult result = startMonitor();
    mMonitorOn = result == SUCCESS;
    return result;
}

QvxResult AudioTaps::startMonitor()
{
    if (!mMonitorOn || mMonitor || !mTee) return SUCCESS;
    mMonitor = std::make_unique<Sink::AudioMonitorSink>(mSource.getName(), mChannels, true, true);
    QvxResult result = mMonitor->createPipeline();
    if (result == SUCCESS) {
        mMonitor->followClock(mSource);
        result = mMonitor->runPipeline();
    }
    if (result != SUCCESS) {
        QVX_LOG(WARNING, "Failed to run monitor pipeline.");
        mMonitor.reset();
        return result;
    }
    mMonitorBranch = gst_bin_new(nullptr);
    mSource.addElement(mMonitorBranch);
    Chain chain(mMonitorBranch);
    GstElement* const queue = chain.addQueue(queuedBuffers);
    GstElement* const sink = chain.add("appsink");
    if (!chain.isComplete() || !addGhostPad(mMonitorBranch, queue, "sink")) {
        stopMonitor();
        return CREATE_FAILED;
    }
    g_object_set(sink, "sync", FALSE, "async", FALSE, nullptr);
    GstAppSinkCallbacks callbacks{};
    callbacks.new_sample = [](GstAppSink* sink, gpointer data) {
        const auto* const self = static_cast<AudioTaps*>(data);
        const GstPtr<GstSample> sample(gst_app_sink_pull_sample(sink));
        if (!sample) return GST_FLOW_EOS;
        if (!self->wouldFeedBack()) self->mMonitor->pushBuffer(gst_sample_get_buffer(sample.get()));
        return GST_FLOW_OK;
    };
    gst_app_sink_set_callbacks(GST_APP_SINK(sink), &callbacks, this, nullptr);
    gst_element_sync_state_with_parent(mMonitorBranch);
    Graph::linkToTee(mTee, mMonitorBranch);
    return SUCCESS;
}

void AudioTaps::stopMonitor()
{
    if (mMonitorBranch) {
        Graph::unlinkFromTee(mMonitorBranch);
        GstHelper::dropElement(mMonitorBranch);
        mMonitorBranch = nullptr;
    }
    mMonitor.reset();
}

} // namespace QVXSDK::Source
