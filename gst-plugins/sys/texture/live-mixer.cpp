#include "live-mixer.h"
#include "platform/rows/rows.h"
#include <algorithm>
#include <set>
#include <utility>

namespace vc::elements {
namespace {

// How long a slot waits for a frame beyond the latency that its source reports.
constexpr GstClockTime arrivalReserve = 50 * GST_MSECOND;
// How far past its deadline a slot is still mixed. Older slots are skipped.
constexpr GstClockTime maxLag = 100 * GST_MSECOND;
// An input that was silent for this long is not waited for.
constexpr GstClockTime stallTime = 250 * GST_MSECOND;
// How long a picture stands in for an input that has ended, and for one that has not begun: on a busy
// computer a large photo is decoded for seconds.
constexpr GstClockTime coverTime = 2 * GST_SECOND;
constexpr GstClockTime openingTime = 10 * GST_SECOND;
constexpr GstClockTime latencyQueryInterval = GST_SECOND;

GstClockTime before(GstClockTime time, GstClockTime span)
{
    return time - std::min(time, span);
}

} // namespace

struct LiveMixer::Layer {
    std::shared_ptr<Input> input;
    guint zorder;
    PadLayer::Settings settings;
    bool hasBegun;
    GstVideoFrame frame{}; // holds a reference to its buffer while it is mapped
    bool mapped = false;
};

LiveMixer::LiveMixer(GstElement* element, GstPad* output, Listener listener)
    : element_(element), output_(output), listener_(std::move(listener))
{
}

// ---- inputs

void LiveMixer::addInput(const std::shared_ptr<Input>& input)
{
    const Lock lock(mutex_);
    gst_segment_init(&input->segment, GST_FORMAT_TIME);
    input->zorder = inputs_.empty() ? 1 : std::min(inputs_.back()->zorder, guint(G_MAXINT - 1)) + 1;
    inputs_.push_back(input);
}

void LiveMixer::removeInput(const std::shared_ptr<Input>& input)
{
    const Lock lock(mutex_);
    std::erase(inputs_, input);
    input->frames.clear();
    changed_.notify_all();
}

void LiveMixer::setZOrder(Input& input, guint zorder)
{
    const Lock lock(mutex_);
    input.zorder = zorder;
    std::ranges::stable_sort(inputs_, {}, &Input::zorder);
}

guint LiveMixer::zOrder(const Input& input) const
{
    const Lock lock(mutex_);
    return input.zorder;
}

bool LiveMixer::handleEvent(Input& input, GstEvent* event)
{
    const Lock lock(mutex_);
    if (GST_EVENT_TYPE(event) == GST_EVENT_CAPS) {
        GstCaps* caps = nullptr;
        gst_event_parse_caps(event, &caps);
        GstVideoInfo info;
        if (!gst_video_info_from_caps(&info, caps)) return false;
        input.info = info;
        nextLatencyQuery_ = 0;
    } else if (GST_EVENT_TYPE(event) == GST_EVENT_SEGMENT) {
        gst_event_copy_segment(event, &input.segment);
    } else if (GST_EVENT_TYPE(event) == GST_EVENT_EOS) {
        input.info.reset();
        input.frames.clear();
    }
    return true;
}

void LiveMixer::push(Input& input, GstPtr<GstBuffer> buffer)
{
    const GstClockTime arrival = now();
    const Lock lock(mutex_);
    if (!input.info) return;
    const GstVideoInfo& info = *input.info;
    // While effects are switched, a frame can arrive under caps of a larger size. It cannot be read, and
    // would take the input out of the mix until the next frame.
    const GstVideoMeta* const meta = gst_buffer_get_video_meta(buffer.get());
    if (meta && (int(meta->width) < info.width || int(meta->height) < info.height)) return;
    GstClockTime time = GST_CLOCK_TIME_NONE, duration = 0;
    if (input.segment.format == GST_FORMAT_TIME)
        time = gst_segment_to_running_time(&input.segment, GST_FORMAT_TIME, GST_BUFFER_PTS(buffer.get()));
    if (!GST_CLOCK_TIME_IS_VALID(time))
        time = before(arrival, latency_);
    else if (info.fps_n > 0)
        duration = gst_util_uint64_scale_int(GST_SECOND, info.fps_d, info.fps_n);
    input.frames.push({std::move(buffer), info, time, duration}, deadline() + maxLag + arrivalReserve);
    input.lastArrival = arrival;
    if (paused_) input.frames.skipToNewest();
    if (awaitsFrames_) changed_.notify_all();
}

// ---- settings and state

void LiveMixer::setInterval(GstClockTimeDiff interval)
{
    const Lock lock(mutex_);
    interval_ = interval;
    changed_.notify_all();
}

GstClockTimeDiff LiveMixer::interval() const
{
    const Lock lock(mutex_);
    return interval_;
}

void LiveMixer::setLatency(GstClockTime latency)
{
    const Lock lock(mutex_);
    latency_ = latency;
}

GstClockTime LiveMixer::latency() const
{
    const Lock lock(mutex_);
    return latency_;
}

GstClockTime LiveMixer::maxDelay() const
{
    const Lock lock(mutex_);
    return deadline() + maxLag;
}

void LiveMixer::start()
{
    const Lock lock(mutex_);
    stopping_ = false;
    paused_ = true;
    slot_ = lastMixed_ = 0;
    thread_ = std::thread([this] { run(); });
}

void LiveMixer::setPlaying(bool playing)
{
    const Lock lock(mutex_);
    playing_ = playing;
    changed_.notify_all();
}

void LiveMixer::stop()
{
    Lock lock(mutex_);
    stopping_ = true;
    changed_.notify_all();
    for (const auto& input : inputs_) input->frames.clear();
    lock.unlock();
    if (thread_.joinable()) thread_.join();
    pool_.reset();
    shown_.clear();
    isNegotiated_ = false;
}

// ---- time

GstClockTime LiveMixer::deadline() const
{
    return latency_ + upstreamLatency_ + arrivalReserve;
}

GstClockTime LiveMixer::now() const
{
    const GstClockTime time = gst_element_get_current_running_time(element_);
    return GST_CLOCK_TIME_IS_VALID(time) ? time : 0;
}

GstClockTime LiveMixer::timeOf(guint64 slot) const
{
    return gst_util_uint64_scale(slot, GST_SECOND * info_.fps_d, info_.fps_n);
}

guint64 LiveMixer::slotAt(GstClockTime time) const
{
    return gst_util_uint64_scale(time, info_.fps_n, GST_SECOND * info_.fps_d);
}

void LiveMixer::waitUntil(Lock& lock, GstClockTime time, const std::function<bool()>& done)
{
    const std::chrono::nanoseconds remaining(before(time, now()));
    if (remaining.count()) changed_.wait_for(lock, remaining, [&] { return !isActive() || done(); });
}

// ---- the mixing thread

void LiveMixer::run()
{
    pthread_setname_np(pthread_self(), "vc-mixer");
    const rows::Unhurried unhurried;
    Lock lock(mutex_);
    while (waitForDemand(lock)) {
        if (!isNegotiated_) {
            lock.unlock();
            if (!negotiate()) return;
            isNegotiated_ = true;
            lock.lock();
        }
        updateUpstreamLatency(lock);
        if (paused_)
            resume(lock);
        else
            waitForSlot(lock);
        if (isActive()) mix(lock);
    }
}

// Returns false when the mixer stops.
bool LiveMixer::waitForDemand(Lock& lock)
{
    while (!stopping_) {
        if (isActive() && interval_ == 0) return true;
        paused_ = true;
        shown_.clear();
        for (const auto& input : inputs_) input->frames.skipToNewest();
        if (isActive()) {
            const GstClockTimeDiff interval = interval_;
            if (lastMixed_) waitUntil(lock, lastMixed_ + interval, [&] { return interval_ != interval; });
            if (isActive() && interval_ == interval) return true;
        } else {
            pool_.reset(); // frees the frames
            copies_.pause();
            changed_.wait(lock, [this] { return stopping_ || isActive(); });
        }
    }
    return false;
}

// Sources may have held their frames back during the pause. The first frame waits for them, so that it shows
// nothing stale. It starts where a running mixer is, so that a consumer that switches between two mixers
// misses no slot: one slot in the past, or at the newest frame of the slowest source.
void LiveMixer::resume(Lock& lock)
{
    const GstClockTime start = now();
    lock.unlock();
    listener_.resumed();
    lock.lock();
    awaitsFrames_ = true;
    waitUntil(lock, start + maxLag, [&] {
        return std::ranges::all_of(inputs_, [&](const auto& input) {
            return !input->info || input->layer.settings().hasImage ||
                   input->lastArrival + arrivalReserve >= start;
        });
    });
    awaitsFrames_ = false;
    paused_ = false;

    GstClockTime time = before(start, latency_ + timeOf(1));
    for (const auto& input : inputs_) {
        const FrameQueue::Frame* const newest = input->frames.current();
        if (newest && newest->duration && input->lastArrival + stallTime > start)
            time = std::min(time, std::max(newest->time + timeOf(1) / 2, before(now(), deadline())));
    }
    slot_ = std::max(slot_, slotAt(time));
}

void LiveMixer::waitForSlot(Lock& lock)
{
    const GstClockTime time = now();
    slot_ = std::max(slot_, slotAt(before(time, deadline() + maxLag)));
    const FrameQueue::Slot slot = currentSlot();
    if (time > slot.time + deadline() + maxLag / 2) {
        lock.unlock();
        listener_.late();
        lock.lock();
    }
    waitUntil(lock, slot.time + latency_ + slot.duration / 2, [] { return false; });
    awaitsFrames_ = true;
    waitUntil(lock, slot.time + deadline(), [&] {
        return std::ranges::none_of(inputs_, [&](const auto& input) {
            return input->lastArrival + stallTime > time && input->frames.expects(slot);
        });
    });
    awaitsFrames_ = false;
}

void LiveMixer::updateUpstreamLatency(Lock& lock)
{
    const GstClockTime time = now();
    if (time < nextLatencyQuery_) return;
    nextLatencyQuery_ = time + latencyQueryInterval;
    std::vector<GstPtr<GstPad>> pads;
    for (const auto& input : inputs_)
        if (input->info) pads.push_back(addRef(input->pad));
    lock.unlock();
    GstClockTime longest = 0;
    for (const auto& pad : pads) {
        const GstPtr<GstQuery> query(gst_query_new_latency());
        gboolean live = FALSE;
        GstClockTime latency = 0;
        if (gst_pad_peer_query(pad.get(), query.get()))
            gst_query_parse_latency(query.get(), &live, &latency, nullptr);
        if (live && GST_CLOCK_TIME_IS_VALID(latency)) longest = std::max(longest, latency);
    }
    pads.clear();
    lock.lock();
    upstreamLatency_ = longest;
}

// The inputs and their settings are read together: the host hides a source once its successor is there, and a
// frame that found neither would show what lies beneath them.
void LiveMixer::mix(Lock& lock)
{
    const FrameQueue::Slot slot = currentSlot();
    ++slot_;
    lastMixed_ = now();
    std::vector<Layer> layers;
    for (const auto& input : inputs_) {
        Layer& layer =
            layers.emplace_back(Layer{input, input->zorder, input->layer.settings(), input->lastArrival > 0});
        if (const FrameQueue::Frame* frame = input->frames.select(slot))
            layer.mapped = mapForMixer(layer.frame, frame->info, frame->buffer.get());
    }
    lock.unlock();

    coverGaps(layers, slot.time);
    if (!pool_) pool_ = std::make_unique<const FramePool>(info_.size);
    GstPtr<GstBuffer> buffer = pool_->acquire();
    if (buffer) {
        Composition composition;
        for (Layer& layer : layers)
            composition.add(layer.input->layer, layer.settings, layer.mapped ? &layer.frame : nullptr);
        if (!composition.render(element_, background, mixer_, copies_, info_, buffer.get())) buffer.reset();
    }
    for (Layer& layer : layers)
        if (layer.mapped) gst_video_frame_unmap(&layer.frame);
    layers.clear();
    if (buffer) {
        GST_BUFFER_PTS(buffer.get()) = slot.time;
        GST_BUFFER_DURATION(buffer.get()) = slot.duration;
        // A failing consumer reports its own error; the others keep receiving frames.
        if (gst_pad_push(output_, buffer.release()) == GST_FLOW_EOS)
            gst_pad_push_event(output_, gst_event_new_eos());
    }
    lock.lock();
}

// Keeps what was last seen in the place of a source that is replaced; see the header.
void LiveMixer::coverGaps(std::vector<Layer>& layers, GstClockTime time)
{
    std::vector<Layer*> waiting;
    for (Layer& layer : layers) {
        const bool isVisible = layer.settings.isVisible() && !layer.settings.hasImage;
        const auto place = isVisible ? std::optional(layer.zorder) : std::nullopt;
        const auto before = std::exchange(layer.input->place, place);
        if (isVisible && layer.mapped)
            remember(layer, time);
        else if (isVisible && before.value_or(layer.zorder) == layer.zorder)
            waiting.push_back(&layer);
    }
    std::set<guint> needed; // covered once each, since a second translucent copy would show
    for (Layer* layer : waiting)
        if (!needed.contains(layer->zorder) && cover(*layer, time)) needed.insert(layer->zorder);
    std::erase_if(shown_, [&](const auto& entry) {
        return entry.second.time != time && !needed.contains(entry.first);
    });
}

void LiveMixer::remember(const Layer& layer, GstClockTime time)
{
    std::erase_if(shown_, [&](const auto& entry) {
        return entry.second.input == layer.input && entry.first != layer.zorder;
    });
    Shown& shown = shown_[layer.zorder];
    shown.input = layer.input;
    shown.buffer = addRef(layer.frame.buffer);
    shown.info = layer.frame.info;
    shown.settings = layer.settings;
    shown.time = time;
}

bool LiveMixer::cover(Layer& layer, GstClockTime time)
{
    const auto found = shown_.find(layer.zorder);
    if (found == shown_.end()) return false;
    const Shown& shown = found->second;
    if (shown.time == time || shown.time + (layer.hasBegun ? coverTime : openingTime) < time) return false;
    layer.settings = shown.settings;
    return layer.mapped = gst_video_frame_map(&layer.frame, &shown.info, shown.buffer.get(), GST_MAP_READ);
}

// The output format is fixed for the whole run.
bool LiveMixer::negotiate()
{
    GstPtr<GstCaps> caps(gst_pad_get_allowed_caps(output_));
    if (caps && !gst_caps_is_empty(caps.get())) {
        caps.reset(gst_caps_make_writable(gst_caps_truncate(caps.release())));
        GstStructure* const fields = gst_caps_get_structure(caps.get(), 0);
        gst_structure_fixate_field_nearest_fraction(fields, "framerate", 30, 1);
        caps.reset(fixateNearest(caps.release(), 1280, 720));
    }
    if (!caps || !gst_caps_is_fixed(caps.get()) || !gst_video_info_from_caps(&info_, caps.get()) ||
        info_.fps_n <= 0) {
        GST_ELEMENT_ERROR(element_, CORE, NEGOTIATION, (nullptr), ("no usable output format"));
        return false;
    }
    GstEvent* const start = gst_event_new_stream_start(("mix-" + std::to_string(g_random_int())).c_str());
    gst_event_set_group_id(start, gst_util_group_id_next());
    GstSegment segment;
    gst_segment_init(&segment, GST_FORMAT_TIME);
    for (GstEvent* event : {start, gst_event_new_caps(caps.get()), gst_event_new_segment(&segment)})
        gst_pad_push_event(output_, event);
    return true;
}

} // namespace vc::elements
