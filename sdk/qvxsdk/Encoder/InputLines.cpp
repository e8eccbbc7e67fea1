#include "qvxsdk/Encoder/InputLines.h"
#include <algorithm>
#include <gst/app/gstappsrc.h>
#include <utility>

namespace QVXSDK::Encoder {
namespace {

// A graph's latency stays far below stallAfter; filling ends well before any data that may still arrive.
constexpr GstClockTime stallAfter = 1200 * GST_MSECOND;
constexpr GstClockTime fillBehind = 600 * GST_MSECOND;
// The encoder's queue bridges a short overload, but must not exhaust memory.
constexpr double maxBacklog = 1; // seconds of video; audio is small
constexpr guint64 maxWaitingBytes = 400 << 20;
// Timestamps of capture devices jitter; correct only audible gaps.
constexpr GstClockTimeDiff audioTolerance = 4 * GST_MSECOND;
constexpr unsigned maxCopies = 500;
// The graph's timestamps are rounded down to nanoseconds. Without a margin av1enc, which rounds them down to
// whole frames, would take some for the frame before and spend twice the data rate.
constexpr GstClockTime slotMargin = 100;
constexpr GstClockTime copyStep = GST_USECOND;
// How much longer than real time the last data before a moment may take to arrive.
constexpr auto arrivalTimeout = std::chrono::milliseconds(200);

} // namespace

void PauseCuts::start(GstClockTime now)
{
    std::lock_guard lock(mLock);
    mStart = now;
}

void PauseCuts::pause(GstClockTime now)
{
    std::lock_guard lock(mLock);
    if (mCuts.empty() || mCuts.back().to != GST_CLOCK_TIME_NONE) mCuts.push_back({now, GST_CLOCK_TIME_NONE});
}

void PauseCuts::resume(GstClockTime now)
{
    std::lock_guard lock(mLock);
    if (mCuts.empty() || mCuts.back().to != GST_CLOCK_TIME_NONE) return;
    Cut& cut = mCuts.back();
    cut.to = mFrame ? cut.from + (now - cut.from + mFrame / 2) / mFrame * mFrame : now;
}

bool PauseCuts::map(GstClockTime& time) const
{
    std::lock_guard lock(mLock);
    if (time < mStart) return false;
    GstClockTime cut = 0;
    for (const Cut& one : mCuts) {
        if (time < one.from) break;
        if (time < one.to) return false;
        cut += one.to - one.from;
    }
    time -= cut;
    return true;
}

InputLine::~InputLine() = default;

void InputLine::take(GstSample* sample)
{
    const GstSegment* const segment = gst_sample_get_segment(sample);
    GstClockTime time =
        gst_segment_to_running_time(segment, GST_FORMAT_TIME, GST_BUFFER_PTS(gst_sample_get_buffer(sample)));
    if (!GST_CLOCK_TIME_IS_VALID(time)) return;
    const GstClockTime duration = GST_BUFFER_DURATION(gst_sample_get_buffer(sample));
    std::lock_guard lock(mLock);
    mInputEnd = time + (GST_CLOCK_TIME_IS_VALID(duration) ? duration : 0);
    if (!mEnded && mCuts.map(time)) add(sample, time);
    mArrived.notify_all();
}

void InputLine::waitFor(GstClockTime moment)
{
    std::unique_lock lock(mLock);
    // Usually 50 ms, but a mixer or a camera with a latency of its own can be a second behind.
    const GstClockTime missing = std::min(moment - std::min(moment, mInputEnd), stallAfter);
    mArrived.wait_for(lock, arrivalTimeout + std::chrono::nanoseconds(missing), [&] {
        return mEnded || mStalled || (mInputEnd >= moment && mLastTime != GST_CLOCK_TIME_NONE);
    });
}

bool InputLine::fill(GstClockTime now)
{
    std::lock_guard lock(mLock);
    if (mEnded || mLastTime == GST_CLOCK_TIME_NONE) return false;
    if (now < mInputEnd + stallAfter) return mStalled = false;
    GstClockTime until = now - fillBehind;
    if (!mCuts.map(until)) return false;
    repeat(until);
    return !std::exchange(mStalled, true);
}

void InputLine::end()
{
    std::lock_guard lock(mLock);
    if (!std::exchange(mEnded, true)) gst_app_src_end_of_stream(GST_APP_SRC(mTarget));
}

GstClockTime InputLine::getLastTime() const
{
    std::lock_guard lock(mLock);
    return mLastTime;
}

bool InputLine::push(GstPtr<GstBuffer> buffer, GstClockTime time, GstClockTime duration)
{
    GST_BUFFER_PTS(buffer.get()) = time;
    GST_BUFFER_DTS(buffer.get()) = GST_CLOCK_TIME_NONE;
    GST_BUFFER_DURATION(buffer.get()) = duration;
    if (gst_app_src_get_current_level_bytes(GST_APP_SRC(mTarget)) >= maxWaitingBytes) return false;
    mLastTime = time;
    gst_app_src_push_buffer(GST_APP_SRC(mTarget), buffer.release());
    return true;
}

VideoLine::VideoLine(const PauseCuts& cuts, GstElement* target, GstClockTime inputDuration,
                     QvxFrameRate output, Counters& counters)
    : InputLine(cuts, target), mRate(output), mInputDuration(inputDuration), mCounters(counters)
{
}

GstClockTime VideoLine::timeOf(std::uint64_t slot) const
{
    return mBase + gst_util_uint64_scale(slot, GST_SECOND * mRate.mDenominator, mRate.mNumerator);
}

// A frame goes to the nearest slot. The slot of a lost frame repeats the previous one, so that later frames
// keep their timestamps.
void VideoLine::add(GstSample* sample, GstClockTime time)
{
    if (!mFrame) {
        const GstPtr<GstCaps> caps(gst_caps_copy(gst_sample_get_caps(sample)));
        gst_caps_set_simple(caps.get(), "framerate", GST_TYPE_FRACTION, int(mRate.mNumerator),
                            int(mRate.mDenominator), nullptr);
        gst_app_src_set_caps(GST_APP_SRC(mTarget), caps.get());
        mBase = time + slotMargin;
        mLastFrame = time;
    }
    const GstClockTime since = time > mLastFrame ? time - mLastFrame : 0;
    const std::uint64_t steps = mInputDuration ? (since + mInputDuration / 2) / mInputDuration : 0;
    if (steps > 1) mCounters.drops += steps - 1;
    // The graph has repeated this frame in place of a missing one.
    if (GST_BUFFER_FLAG_IS_SET(gst_sample_get_buffer(sample), GST_BUFFER_FLAG_DROPPABLE)) ++mCounters.drops;
    mLastFrame = std::max(time, mLastFrame);
    const GstClockTime halfSlot = (timeOf(1) - mBase) / 2;
    if (time + halfSlot <= timeOf(mNextSlot)) return; // its slot is taken
    if (mFrame) fillSlots(time - std::min(time, halfSlot));
    mFrame = vc::addRef(gst_sample_get_buffer(sample));
    if (!pushFrame()) ++mCounters.drops;
}

void VideoLine::repeat(GstClockTime until)
{
    const std::uint64_t first = mNextSlot;
    fillSlots(until);
    if (mInputDuration) mCounters.drops += mNextSlot - first;
    mLastFrame = std::max(timeOf(mNextSlot - 1), mLastFrame);
}

// Counts frames, not the time that they span. A slow encoder then gets one frame for each that it takes,
// evenly spaced, instead of bursts between long gaps.
double VideoLine::getBacklog() const
{
    return double(gst_app_src_get_current_level_buffers(GST_APP_SRC(mTarget)) * getStep()) / GST_SECOND;
}

// Repeats the last frame, unless the encoder is falling behind: it then spends its time on new frames only.
void VideoLine::fillSlots(GstClockTime until)
{
    const bool isBehind = timeOf(mNextSlot) < until && getBacklog() >= maxBacklog / 2;
    while (timeOf(mNextSlot) < until) isBehind ? void(takeSlot()) : void(pushFrame());
}

GstClockTime VideoLine::takeSlot()
{
    ++mCounters.frames;
    return timeOf(mNextSlot++);
}

bool VideoLine::pushFrame()
{
    const GstClockTime time = takeSlot();
    return getBacklog() < maxBacklog &&
           push(GstPtr<GstBuffer>(gst_buffer_copy(mFrame.get())), time, timeOf(mNextSlot) - time);
}

// The copies fit between two frames, since the next one after the pause follows the last one before it.
void VideoLine::pushOut(GstClockTimeDiff delivered)
{
    const std::lock_guard lock(mLock);
    if (!mFrame || !GST_CLOCK_TIME_IS_VALID(mLastTime)) return;
    if (mCopied.exchange(mLastTime) != mLastTime) mCopies = 0;
    const GstClockTimeDiff held = GstClockTimeDiff(mLastTime) - delivered;
    for (GstClockTimeDiff time = 0; time < held && mCopies < maxCopies; time += GstClockTimeDiff(getStep())) {
        GstBuffer* const copy = gst_buffer_copy(mFrame.get());
        GST_BUFFER_PTS(copy) = mLastTime + ++mCopies * copyStep;
        GST_BUFFER_DTS(copy) = GST_CLOCK_TIME_NONE;
        GST_BUFFER_DURATION(copy) = copyStep;
        gst_app_src_push_buffer(GST_APP_SRC(mTarget), copy);
    }
}

bool VideoLine::isCopy(GstClockTime time) const
{
    const GstClockTime copied = mCopied;
    return GST_CLOCK_TIME_IS_VALID(copied) && time > copied && time <= copied + maxCopies * copyStep;
}

void AudioLine::add(GstSample* sample, GstClockTime time)
{
    if (mBase == GST_CLOCK_TIME_NONE) {
        if (!gst_audio_info_from_caps(&mInfo, gst_sample_get_caps(sample))) return;
        gst_app_src_set_caps(GST_APP_SRC(mTarget), gst_sample_get_caps(sample));
        mBase = time;
    }
    const GstClockTime next = mBase + gst_util_uint64_scale(mSamples, GST_SECOND, mInfo.rate);
    const GstClockTimeDiff gap = GST_CLOCK_DIFF(next, time);
    if (gap > audioTolerance) repeat(time);
    const gsize overlap =
        gap < -audioTolerance ? gst_util_uint64_scale_round(-gap, mInfo.rate, GST_SECOND) : 0;
    GstBuffer* const buffer = gst_sample_get_buffer(sample);
    if (overlap * mInfo.bpf >= gst_buffer_get_size(buffer)) return;
    GstBuffer* const rest = gst_audio_buffer_truncate(gst_buffer_ref(buffer), mInfo.bpf, overlap, gsize(-1));
    pushSamples(GstPtr<GstBuffer>(gst_buffer_make_writable(rest)));
}

// Fills the gap with silence.
void AudioLine::repeat(GstClockTime until)
{
    const std::uint64_t samples = gst_util_uint64_scale_round(until - mBase, mInfo.rate, GST_SECOND);
    while (until > mBase && samples > mSamples) {
        const gsize size = std::min<std::uint64_t>(samples - mSamples, mInfo.rate / 10) * mInfo.bpf;
        GstPtr<GstBuffer> silence(gst_buffer_new_allocate(nullptr, size, nullptr));
        gst_buffer_memset(silence.get(), 0, 0, size);
        pushSamples(std::move(silence));
    }
}

void AudioLine::pushSamples(GstPtr<GstBuffer> buffer)
{
    const auto timeOf = [&](std::uint64_t sample) {
        return mBase + gst_util_uint64_scale(sample, GST_SECOND, mInfo.rate);
    };
    const GstClockTime time = timeOf(mSamples);
    mSamples += gst_buffer_get_size(buffer.get()) / mInfo.bpf;
    push(std::move(buffer), time, timeOf(mSamples) - time);
}

} // namespace QVXSDK::Encoder
