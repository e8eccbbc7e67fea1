#include "qvxsdk/Graph/GraphInputs.h"
#include <algorithm>
#include <cmath>
#include <gst/app/gstappsrc.h>
#include <gst/audio/audio.h>
#include <span>
#include <utility>

using namespace std::chrono_literals;

namespace QVXSDK::Graph {

using DataFlow::Demand;

namespace {

constexpr guint64 maxQueuedFrames = 30;
constexpr guint64 maxQueuedAudioBuffers = 100; // of 10 ms
constexpr gint64 initialLatency = 150 * GST_MSECOND;

// Repeated frames stay this far behind the clock, so that they take no slot that the next feed can fill.
constexpr GstClockTime switchingLag = 100 * GST_MSECOND;
constexpr GstClockTime stallTime = 500 * GST_MSECOND;
constexpr auto watchInterval = 50ms;

constexpr auto audioOverlap = 250ms;
// The first buffers of a mixer that has just started may lack some of its sources.
constexpr GstClockTime audioWarmUp = 30 * GST_MSECOND;
// The next feed waits for this many buffers at most for the previous one to reach the cut.
constexpr std::size_t maxPendingAudioBuffers = 10;

void configure(GstElement* appsrc, guint64 maxBuffers)
{
    g_object_set(appsrc, "is-live", TRUE, "format", GST_FORMAT_TIME, "leaky-type",
                 GST_APP_LEAKY_TYPE_DOWNSTREAM, "max-bytes", guint64{0}, "max-buffers", maxBuffers,
                 "min-latency", initialLatency, "max-latency", gint64{-1}, nullptr);
}

// The latency tells a mixer downstream how long to wait for this input.
void setLatency(GstElement* appsrc, GstClockTime latency)
{
    gst_app_src_set_latency(GST_APP_SRC(appsrc), latency, GST_CLOCK_TIME_NONE);
}

void pushBuffer(GstElement* appsrc, const GstPtr<GstBuffer>& buffer, GstCaps* caps)
{
    const GstPtr<GstSample> sample(gst_sample_new(buffer.get(), caps, nullptr, nullptr));
    gst_app_src_push_sample(GST_APP_SRC(appsrc), sample.get());
}

GstClockTime startOf(GstSample* sample)
{
    return GST_BUFFER_PTS(gst_sample_get_buffer(sample));
}

GstClockTime durationOf(GstSample* sample)
{
    return GST_BUFFER_DURATION(gst_sample_get_buffer(sample));
}

} // namespace

// --- Video ----------------------------------------------------------------------------------------------

GraphVideoInput::GraphVideoInput(GstElement* appsrc, const Demand& demand, bool repeat)
    : mAppSrc(appsrc), mDemand(demand)
{
    configure(appsrc, maxQueuedFrames);
    if (repeat) mDemandObserver = demand.observe([this](Demand::Level level) { onDemand(level); });
}

void GraphVideoInput::attach(const DataFlow::Feed& feed)
{
    mReader.emplace(feed, mDemand,
                    [this](GstSample* sample, GstClockTime latency) { onSample(sample, latency); });
}

void GraphVideoInput::detach()
{
    mReader.reset();
    const std::lock_guard lock(mLock);
    mSwitching = true;
}

void GraphVideoInput::onSample(GstSample* sample, GstClockTime latency)
{
    setLatency(mAppSrc, latency);
    const GstClockTime time = startOf(sample), duration = durationOf(sample);
    const std::lock_guard lock(mLock);
    mLastArrival = gst_element_get_current_running_time(mAppSrc);
    if (std::exchange(mSwitching, false)) repeatUntil(time);
    if (time + duration / 2 < mNextTime) return; // the previous feed has filled this slot
    gst_app_src_push_sample(GST_APP_SRC(mAppSrc), sample);
    mNextTime = time + duration;
    if (mWatching) mLast = vc::addRef(sample);
}

void GraphVideoInput::onDemand(Demand::Level level)
{
    const std::lock_guard lock(mLock);
    if (mWatching == (level == Demand::Full)) return;
    mWatching = !mWatching;
    mLast.reset();
    mWorker.cancel();
    if (mWatching) mWorker.post([this] { watchForStall(); }, watchInterval);
}

void GraphVideoInput::watchForStall()
{
    const std::lock_guard lock(mLock);
    if (!mWatching) return;
    const GstClockTime now = gst_element_get_current_running_time(mAppSrc);
    const GstClockTime lag = mSwitching ? switchingLag : stallTime;
    if (GST_CLOCK_TIME_IS_VALID(now) && now > mLastArrival + lag) repeatUntil(now - lag);
    mWorker.cancel(); // onDemand may have posted while this task waited for the lock
    mWorker.post([this] { watchForStall(); }, watchInterval);
}

void GraphVideoInput::repeatUntil(GstClockTime time)
{
    if (!mLast) return;
    const GstClockTime duration = durationOf(mLast.get());
    for (; mNextTime + duration / 2 < time; mNextTime += duration) {
        const GstPtr<GstBuffer> buffer(gst_buffer_copy(gst_sample_get_buffer(mLast.get())));
        GST_BUFFER_PTS(buffer.get()) = mNextTime;
        GST_BUFFER_FLAG_SET(buffer.get(), GST_BUFFER_FLAG_DROPPABLE);
        pushBuffer(mAppSrc, buffer, gst_sample_get_caps(mLast.get()));
    }
}

// --- Audio ----------------------------------------------------------------------------------------------

GraphAudioInput::GraphAudioInput(GstElement* appsrc, const Demand& demand, int sampleRate, int channels)
    : mAppSrc(appsrc), mDemand(demand), mRate(sampleRate), mChannels(channels)
{
    configure(appsrc, maxQueuedAudioBuffers);
}

void GraphAudioInput::attach(const DataFlow::Feed& feed)
{
    mAttachedTake = std::make_shared<Take>();
    {
        const std::lock_guard lock(mLock);
        mTakes.push_back(mAttachedTake);
    }
    mReader = std::make_shared<DataFlow::FeedReader>(
        feed, mDemand, [this, take = mAttachedTake](GstSample* sample, GstClockTime latency) {
            onSample(*take, sample, latency);
        });
}

void GraphAudioInput::detach()
{
    mWorker.post(
        [this, take = std::move(mAttachedTake), reader = std::move(mReader)] {
            const std::lock_guard lock(mLock);
            std::erase(mTakes, take);
        },
        audioOverlap);
}

void GraphAudioInput::onSample(Take& take, GstSample* sample, GstClockTime latency)
{
    const std::lock_guard lock(mLock);
    const auto found = std::ranges::find(mTakes, &take, &std::shared_ptr<Take>::get);
    if (found == mTakes.end()) return;
    if (found == mTakes.begin()) setLatency(mAppSrc, latency);
    if (!GST_CLOCK_TIME_IS_VALID(take.start)) take.start = startOf(sample) + audioWarmUp;
    take.pending.push_back(vc::addRef(sample));
    playTakes();
}

void GraphAudioInput::playTakes()
{
    // Several switches in quick succession skip the feeds in between.
    const std::shared_ptr<Take> newest = *std::find_if(mTakes.rbegin(), mTakes.rend(), [](const auto& take) {
        return GST_CLOCK_TIME_IS_VALID(take->start);
    });
    if (const std::shared_ptr<Take> playing = mTakes.front(); playing != newest) {
        auto samples = std::exchange(playing->pending, {});
        const auto cut = std::ranges::find_if(
            samples, [&](const auto& sample) { return startOf(sample.get()) >= newest->start; });
        for (auto sample = samples.begin(); sample != cut; ++sample) push(sample->get());
        if (cut != samples.end()) {
            mFading = std::move(*cut);
            mFaded = 0;
        } else if (newest->pending.size() < maxPendingAudioBuffers) {
            return;
        }
        while (mTakes.front() != newest) mTakes.pop_front();
    }
    for (const GstPtr<GstSample>& sample : std::exchange(newest->pending, {})) push(sample.get());
}

// Pushes the part of the sample that follows what was pushed before.
void GraphAudioInput::push(GstSample* sample)
{
    constexpr GstClockTime tolerance = GST_MSECOND / 10; // timestamps are rounded to samples
    GstAudioInfo format; // without a mixer, another source may have taken over
    if (!gst_audio_info_from_caps(&format, gst_sample_get_caps(sample))) return;
    GstSegment segment;
    gst_segment_init(&segment, GST_FORMAT_TIME);
    segment.start = startOf(sample) + tolerance < mNextTime ? mNextTime : 0;
    GstPtr<GstBuffer> buffer(gst_audio_buffer_clip(gst_buffer_copy(gst_sample_get_buffer(sample)), &segment,
                                                   format.rate, format.bpf));
    if (!buffer || !gst_buffer_get_size(buffer.get())) return;
    GST_BUFFER_OFFSET(buffer.get()) = GST_BUFFER_OFFSET_END(buffer.get()) = GST_BUFFER_OFFSET_NONE;
    const bool isDiscont = GST_BUFFER_PTS(buffer.get()) > mNextTime + tolerance;
    if (isDiscont) GST_BUFFER_FLAG_SET(buffer.get(), GST_BUFFER_FLAG_DISCONT);
    if (isDiscont || !fade(buffer.get(), gst_sample_get_caps(sample))) mFading.reset();
    mNextTime = GST_BUFFER_PTS(buffer.get()) + GST_BUFFER_DURATION(buffer.get());
    pushBuffer(mAppSrc, buffer, gst_sample_get_caps(sample));
}

// Fades from the previous feed to this buffer. Returns false when the fade is over.
bool GraphAudioInput::fade(GstBuffer* buffer, GstCaps* caps)
{
    if (!mFading || !gst_caps_is_equal(gst_sample_get_caps(mFading.get()), caps)) return false;
    GST_BUFFER_FLAG_UNSET(buffer, GST_BUFFER_FLAG_GAP);
    const BufferMap previous(gst_sample_get_buffer(mFading.get()), GST_MAP_READ);
    const BufferMap next(buffer, GST_MAP_READWRITE); // copies memory that other readers share
    const std::size_t count = previous.size() / sizeof(float);
    for (float& sample : std::span(next.data<float>(), next.size() / sizeof(float))) {
        if (mFaded == count) return false;
        sample = std::lerp(previous.data<float>()[mFaded], sample, float(mFaded) / float(count));
        ++mFaded;
    }
    return true;
}

} // namespace QVXSDK::Graph
