#include "qvxsdk/Source/Audio/AudioReader.h"
#include "platform/gst/ptr.h"
#include "platform/tsan.h"
#include "qvxsdk/Pipeline/Chain.h"
#include "qvxsdk/Pipeline/GstHelper.h"
#include "qvxsdk/Pipeline/TeeBranch.h"
#include <atomic>
#include <gst/app/gstappsink.h>

namespace QVXSDK::Source {
namespace {

constexpr unsigned queuedBuffers = 20; // of about 10 ms, in the branch
constexpr int maxPendingBuffers = 200; // queued for the host

} // namespace

struct AudioReader::Listener {
    CallbackQueue& queue;
    const CallbackQueue::Owner owner;
    const QvxAudioFormat format;
    const int sampleRate, channels;
    const Callback callback;
    void* const user;
    std::atomic<int> pending = 0;
    std::atomic<bool> stopped = false;

    void deliver(GstBuffer* buffer)
    {
        GstMapInfo bytes;
        if (!stopped && gst_buffer_map(buffer, &bytes, GST_MAP_READ)) {
            callback(format, sampleRate, channels, bytes.data, bytes.size, GST_BUFFER_PTS(buffer), user);
            gst_buffer_unmap(buffer, &bytes);
        }
        --pending;
    }

    static GstFlowReturn take(GstAppSink* sink, gpointer data)
    {
        const auto self = *static_cast<std::shared_ptr<Listener>*>(vc::tsan::acquire(data));
        const std::shared_ptr<GstSample> sample(gst_app_sink_pull_sample(sink), [](GstSample* pulled) {
            if (pulled) gst_sample_unref(pulled);
        });
        if (!sample) return GST_FLOW_EOS;
        if (self->stopped || self->pending >= maxPendingBuffers) return GST_FLOW_OK;
        ++self->pending;
        self->queue.post(self->owner, [self, sample] { self->deliver(gst_sample_get_buffer(sample.get())); });
        return GST_FLOW_OK;
    }
};

QvxResult AudioReader::start(GstElement* tee, QvxAudioFormat format, int sampleRate, int channels,
                             Callback callback, void* user)
{
    GstCaps* const caps = GstHelper::createCaps(format, sampleRate, unsigned(channels));
    if (!caps) return INVALID_PARAMETER;
    const GstPtr<GstObject> pipeline(gst_object_get_parent(GST_OBJECT(tee)));
    mBranch = gst_bin_new(nullptr);
    gst_bin_add(GST_BIN(pipeline.get()), mBranch);
    Chain chain(mBranch);
    GstElement* const queue = chain.addQueue(queuedBuffers);
    chain.add("audioconvert");
    chain.add("audioresample");
    chain.addCaps(caps);
    GstElement* const sink = chain.add("appsink");
    if (!chain.isComplete() || !addGhostPad(mBranch, queue, "sink")) {
        stop();
        return CREATE_FAILED;
    }
    g_object_set(sink, "sync", FALSE, "async", FALSE, nullptr);
    mListener.reset(new Listener{mQueue, mOwner, format, sampleRate, channels, callback, user});
    GstAppSinkCallbacks callbacks{};
    callbacks.new_sample = Listener::take;
    gst_app_sink_set_callbacks(GST_APP_SINK(sink), &callbacks,
                               vc::tsan::release(new std::shared_ptr<Listener>(mListener)),
                               [](gpointer data) { delete static_cast<std::shared_ptr<Listener>*>(data); });
    gst_element_sync_state_with_parent(mBranch);
    Graph::linkToTee(tee, mBranch);
    return SUCCESS;
}

void AudioReader::stop()
{
    if (mListener) mListener->stopped = true;
    mListener.reset();
    if (!mBranch) return;
    Graph::unlinkFromTee(mBranch);
    GstHelper::dropElement(mBranch);
    mBranch = nullptr;
}

} // namespace QVXSDK::Source
