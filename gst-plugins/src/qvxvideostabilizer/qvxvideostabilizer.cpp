/*
qvxvideostabilizer evens out the pacing of live video. It adds "latency" (in nanoseconds) to each timestamp
and releases the buffer at that running time, so frames that arrive with jitter leave at regular intervals.

Serialised events keep their place between the buffers. When the queue spans the latency plus half a second,
upstream waits. Buffers without a timestamp leave as soon as it is their turn.

    gst-launch-1.0 d3d11testsrc num-buffers=30 ! qvxvideostabilizer latency=100000000 ! d3d11videosink
*/
#include "gst-plugins/src/elementcommon/plugin.h"
#include "platform/gst/ptr.h"
#include <atomic>
#include <condition_variable>
#include <deque>
#include <mutex>

GST_DEBUG_CATEGORY_STATIC(stabilizer_debug);
#define GST_CAT_DEFAULT stabilizer_debug

namespace {

GstClockTime addSaturating(GstClockTime a, GstClockTime b)
{
    constexpr GstClockTime most = G_MAXINT64;
    return std::min(std::min(a, most) + std::min(b, most), most);
}

// The buffers and events between the two streaming threads. Flushing ends every wait.
class DelayQueue {
public:
    struct Release {
        void operator()(GstMiniObject* item) const { gst_mini_object_unref(item); }
    };
    using Item = std::unique_ptr<GstMiniObject, Release>;

    // Returns false when flushing.
    bool push(Item item, GstClockTime latency)
    {
        std::unique_lock lock(mutex_);
        changed_.wait(lock, [&] { return flushing_ || hasRoom(item.get(), latency); });
        if (flushing_) return false;
        items_.push_back(std::move(item));
        changed_.notify_all();
        return true;
    }

    // Returns null when flushing.
    Item pop()
    {
        std::unique_lock lock(mutex_);
        changed_.wait(lock, [&] { return flushing_ || !items_.empty(); });
        if (flushing_) return nullptr;
        Item item = std::move(items_.front());
        items_.pop_front();
        changed_.notify_all();
        return item;
    }

    // Returns false when flushing.
    bool waitUntil(GstClock* clock, GstClockTime time)
    {
        std::unique_lock lock(mutex_);
        if (flushing_) return false;
        const std::unique_ptr<void, void (*)(void*)> entry(gst_clock_new_single_shot_id(clock, time),
                                                           gst_clock_id_unref);
        waiting_ = entry.get();
        lock.unlock();
        if (gst_clock_id_wait(entry.get(), nullptr) > GST_CLOCK_EARLY)
            GST_DEBUG("Wait failed or interrupted");
        lock.lock();
        waiting_ = nullptr;
        return !flushing_;
    }

    void setFlushing(bool flushing)
    {
        std::deque<Item> dropped;
        const std::lock_guard lock(mutex_);
        flushing_ = flushing;
        dropped.swap(items_);
        if (waiting_) gst_clock_id_unschedule(waiting_);
        changed_.notify_all();
    }

private:
    static GstClockTime timeOf(GstMiniObject* item)
    {
        return GST_IS_BUFFER(item) ? GST_BUFFER_PTS(item) : GST_CLOCK_TIME_NONE;
    }

    bool hasRoom(GstMiniObject* item, GstClockTime latency) const
    {
        const GstClockTime limit = addSaturating(latency, GST_SECOND / 2), newest = timeOf(item);
        // Timestamps may be missing or stand still, so also limit the count to that of 250 frames per second.
        if (items_.size() >= limit / (4 * GST_MSECOND)) return false;
        if (!GST_CLOCK_TIME_IS_VALID(newest)) return true;
        for (const Item& queued : items_)
            if (const GstClockTime oldest = timeOf(queued.get()); GST_CLOCK_TIME_IS_VALID(oldest))
                return newest < addSaturating(oldest, limit);
        return true;
    }

    std::mutex mutex_;
    std::condition_variable changed_;
    std::deque<Item> items_;
    GstClockID waiting_ = nullptr;
    bool flushing_ = true;
};

struct State {
    std::atomic<guint64> latency = 0;
    DelayQueue queue;
    GstSegment segment; // source pad's task only
};

struct GstVideoStabilizer {
    GstElement parent;
    GstPad *sinkpad, *srcpad;
    State* state;
};
struct GstVideoStabilizerClass {
    GstElementClass parent;
};

G_DEFINE_TYPE(GstVideoStabilizer, stabilizer, GST_TYPE_ELEMENT)

GstStaticPadTemplate sinkTemplate =
    GST_STATIC_PAD_TEMPLATE("sink", GST_PAD_SINK, GST_PAD_ALWAYS, GST_STATIC_CAPS_ANY);
GstStaticPadTemplate srcTemplate =
    GST_STATIC_PAD_TEMPLATE("src", GST_PAD_SRC, GST_PAD_ALWAYS, GST_STATIC_CAPS_ANY);

GstVideoStabilizer& selfOf(void* object)
{
    return *static_cast<GstVideoStabilizer*>(object);
}

// Returns false when flushing.
bool waitUntilDue(GstVideoStabilizer& self, GstClockTime timestamp)
{
    const GstPtr<GstClock> clock(gst_element_get_clock(&self.parent));
    if (!clock || self.state->segment.format != GST_FORMAT_TIME) return true;
    const GstClockTime running =
        gst_segment_to_running_time(&self.state->segment, GST_FORMAT_TIME, timestamp);
    if (!GST_CLOCK_TIME_IS_VALID(running)) return true;
    const GstClockTime due = addSaturating(gst_element_get_base_time(&self.parent), running);
    return due <= gst_clock_get_time(clock.get()) + GST_MSECOND ||
           self.state->queue.waitUntil(clock.get(), due);
}

void forwardNext(void* object)
{
    GstVideoStabilizer& self = selfOf(object);
    DelayQueue::Item item = self.state->queue.pop();
    if (!item) {
        gst_pad_pause_task(self.srcpad);
    } else if (GST_IS_EVENT(item.get())) {
        GstEvent* const event = GST_EVENT_CAST(item.release());
        if (GST_EVENT_TYPE(event) == GST_EVENT_SEGMENT) gst_event_copy_segment(event, &self.state->segment);
        gst_pad_push_event(self.srcpad, event);
    } else {
        GstPtr<GstBuffer> buffer(gst_buffer_make_writable(GST_BUFFER_CAST(item.release())));
        if (GstClockTime& timestamp = buffer->pts; GST_CLOCK_TIME_IS_VALID(timestamp)) {
            timestamp = addSaturating(timestamp, self.state->latency);
            if (!waitUntilDue(self, timestamp)) return;
        }
        gst_pad_push(self.srcpad, buffer.release()); // a failed push loses this buffer only
    }
}

bool startForwarding(GstVideoStabilizer& self)
{
    gst_segment_init(&self.state->segment, GST_FORMAT_TIME);
    self.state->queue.setFlushing(false);
    return gst_pad_start_task(self.srcpad, forwardNext, &self, nullptr);
}

gboolean activateSource(GstPad* pad, GstObject* parent, GstPadMode mode, gboolean active)
{
    if (mode != GST_PAD_MODE_PUSH) return FALSE;
    if (active) return startForwarding(selfOf(parent));
    selfOf(parent).state->queue.setFlushing(true);
    return gst_pad_stop_task(pad);
}

bool enqueue(GstObject* parent, void* item)
{
    State& state = *selfOf(parent).state;
    return state.queue.push(DelayQueue::Item(GST_MINI_OBJECT_CAST(item)), state.latency);
}

GstFlowReturn chain(GstPad*, GstObject* parent, GstBuffer* buffer)
{
    return enqueue(parent, buffer) ? GST_FLOW_OK : GST_FLOW_FLUSHING;
}

// A flush drops queued events too, and upstream does not repeat its caps or tags.
void restoreStickyEvents(GstVideoStabilizer& self)
{
    const auto store = [](GstPad*, GstEvent** event, void* srcpad) -> gboolean {
        return gst_pad_store_sticky_event(GST_PAD(srcpad), *event) == GST_FLOW_OK;
    };
    gst_pad_sticky_events_foreach(self.sinkpad, store, self.srcpad);
}

gboolean sinkEvent(GstPad* pad, GstObject* parent, GstEvent* event)
{
    GstVideoStabilizer& self = selfOf(parent);
    const GstEventType type = GST_EVENT_TYPE(event);
    if (type != GST_EVENT_FLUSH_START && type != GST_EVENT_FLUSH_STOP)
        return GST_EVENT_IS_SERIALIZED(event) ? enqueue(parent, event)
                                              : gst_pad_event_default(pad, parent, event);
    // The task must be idle before the flush ends, and only a flush that has started downstream frees it.
    if (type == GST_EVENT_FLUSH_START) gst_pad_push_event(self.srcpad, event);
    self.state->queue.setFlushing(true);
    gst_pad_pause_task(self.srcpad);
    if (type == GST_EVENT_FLUSH_START) return TRUE;
    gst_pad_push_event(self.srcpad, event);
    restoreStickyEvents(self);
    return gst_pad_is_active(self.srcpad) && startForwarding(self);
}

// Downstream has not seen the queued caps yet, and its pool need not be large enough for the delay.
gboolean sinkQuery(GstPad* pad, GstObject* parent, GstQuery* query)
{
    return GST_QUERY_TYPE(query) != GST_QUERY_ALLOCATION && gst_pad_query_default(pad, parent, query);
}

void stabilizer_class_init(GstVideoStabilizerClass* type)
{
    GST_DEBUG_CATEGORY_INIT(stabilizer_debug, "qvxvideostabilizer", 0, "QVX Video Stabilizer");
    auto* object = G_OBJECT_CLASS(type);
    object->set_property = [](GObject* self, guint, const GValue* value, GParamSpec*) {
        selfOf(self).state->latency = g_value_get_uint64(value);
        GST_INFO_OBJECT(self, "Latency set to %" G_GUINT64_FORMAT, g_value_get_uint64(value));
    };
    object->get_property = [](GObject* self, guint, GValue* value, GParamSpec*) {
        g_value_set_uint64(value, selfOf(self).state->latency);
    };
    object->finalize = [](GObject* self) {
        delete selfOf(self).state;
        G_OBJECT_CLASS(stabilizer_parent_class)->finalize(self);
    };
    g_object_class_install_property(
        object, 1,
        g_param_spec_uint64("latency", "Latency", "Maximum latency (ms) to tolerate", 0, G_MAXUINT64, 0,
                            GParamFlags(G_PARAM_READWRITE | G_PARAM_STATIC_STRINGS)));
    auto* element = GST_ELEMENT_CLASS(type);
    gst_element_class_add_static_pad_template(element, &sinkTemplate);
    gst_element_class_add_static_pad_template(element, &srcTemplate);
    gst_element_class_set_static_metadata(element, "Video Stabilizer", "Filter/Effect/Video",
                                          "Stabilize video with latency property",
                                          "Quorvane Technologies Inc. " VC_MAKER_URL);
}

void stabilizer_init(GstVideoStabilizer* self)
{
    self->state = new State;
    self->sinkpad = gst_pad_new_from_static_template(&sinkTemplate, "sink");
    gst_pad_set_chain_function(self->sinkpad, chain);
    gst_pad_set_event_function(self->sinkpad, sinkEvent);
    gst_pad_set_query_function(self->sinkpad, sinkQuery);
    self->srcpad = gst_pad_new_from_static_template(&srcTemplate, "src");
    gst_pad_set_activatemode_function(self->srcpad, activateSource);
    for (GstPad* pad : {self->sinkpad, self->srcpad}) {
        GST_PAD_SET_PROXY_CAPS(pad);
        gst_element_add_pad(&self->parent, pad);
    }
}

gboolean registerPlugin(GstPlugin* plugin)
{
    return gst_element_register(plugin, "qvxvideostabilizer", GST_RANK_NONE, stabilizer_get_type());
}

} // namespace

VC_PLUGIN_DEFINE(qvxvideostabilizer, "Quorvane Video Stabilizer", registerPlugin)
