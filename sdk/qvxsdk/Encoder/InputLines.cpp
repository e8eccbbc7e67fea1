#include "qvxsdk/Encoder/InputLines.h"
#include <gst/app/gstappsrc.h>
#include <utility>

namespace QVXSDK::Encoder {
namespace {

// A graph's own delay stays far below the first; what is filled in ends well before what may still come.
constexpr GstClockTime stallAfter = 1200 * GST_MSECOND;
constexpr GstClockTime fillBehind = 600 * GST_MSECOND;
// What may wait for the encoder: a moment in which the computer was busy, but not all its memory.
constexpr GstClockTime maxWaitingTime = GST_SECOND;
constexpr guint64 maxWaitingBytes = 400 << 20;
// Capture devices' times tremble; sound is only mended where a listener would notice.
constexpr GstClockTimeDiff soundTolerance = 4 * GST_MSECOND;
// Usually some 50 ms pass from the moment that is shown until it is here.
constexpr auto arrivalLimit = std::chrono::milliseconds(200);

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
    mStalled = false;
    if (!mEnded && mCuts.map(time)) add(sample, time);
    mArrived.notify_all();
}

void InputLine::waitFor(GstClockTime moment)
{
    std::unique_lock lock(mLock);
    mArrived.wait_for(lock, arrivalLimit, [&] {
        return mEnded || mStalled || (mInputEnd >= moment && mLastTime != GST_CLOCK_TIME_NONE);
    });
}

bool InputLine::fill(GstClockTime now)
{
    std::lock_guard lock(mLock);
    if (mEnded || mLastTime == GST_CLOCK_TIME_NONE || now < mInputEnd + stallAfter) return false;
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

bool InputLine::push(GstBuffer* buffer, GstClockTime time, GstClockTime duration)
{
    GST_BUFFER_PTS(buffer) = time;
    GST_BUFFER_DTS(buffer) = GST_CLOCK_TIME_NONE;
    GST_BUFFER_DURATION(buffer) = duration;
    if (gst_app_src_get_current_level_time(GST_APP_SRC(mTarget)) >= maxWaitingTime ||
        gst_app_src_get_current_level_bytes(GST_APP_SRC(mTarget)) >= maxWaitingBytes) {
        gst_buffer_unref(buffer);
        return false;
    }
    mLastTime = time;
    gst_app_src_push_buffer(GST_APP_SRC(mTarget), buffer);
    return true;
}

VideoLine::VideoLine(const PauseCuts& cuts, GstElement* target, GstClockTime inputDuration,
                     QvxFrameRate output, Counters& counters)
    : InputLine(cuts, target), mRate(output), mInputDuration(inputDuration), mCounters(counters)
{
}

VideoLine::~VideoLine()
{
    if (mFrame) gst_buffer_unref(mFrame);
}

GstClockTime VideoLine::timeOf(std::uint64_t slot) const
{
    return mBase + gst_util_uint64_scale(slot, GST_SECOND * mRate.mDenominator, mRate.mNumerator);
}

// A frame belongs to the nearest slot. One that was lost leaves its slot to the frame before it, so that all
// later ones keep their time.
void VideoLine::add(GstSample* sample, GstClockTime time)
{
    if (!mFrame) {
        GstCaps* const caps = gst_caps_copy(gst_sample_get_caps(sample));
        gst_caps_set_simple(caps, "framerate", GST_TYPE_FRACTION, int(mRate.mNumerator),
                            int(mRate.mDenominator), nullptr);
        gst_app_src_set_caps(GST_APP_SRC(mTarget), caps);
        gst_caps_unref(caps);
        mBase = mLastFrame = time;
    }
    const GstClockTime since = time > mLastFrame ? time - mLastFrame : 0;
    const std::uint64_t steps = mInputDuration ? (since + mInputDuration / 2) / mInputDuration : 0;
    if (steps > 1 && since < GST_SECOND) mCounters.drops += steps - 1;
    mLastFrame = std::max(time, mLastFrame);
    const GstClockTime halfSlot = (timeOf(1) - mBase) / 2;
    if (time + halfSlot <= timeOf(mNextSlot)) return; // its slot is taken
    while (mFrame && timeOf(mNextSlot) + halfSlot < time) pushFrame();
    gst_buffer_replace(&mFrame, gst_sample_get_buffer(sample));
    pushFrame();
}

void VideoLine::repeat(GstClockTime until)
{
    while (timeOf(mNextSlot) < until) pushFrame();
}

void VideoLine::pushFrame()
{
    const GstClockTime time = timeOf(mNextSlot++);
    ++(push(gst_buffer_copy(mFrame), time, timeOf(mNextSlot) - time) ? mCounters.frames : mCounters.drops);
}

void SoundLine::add(GstSample* sample, GstClockTime time)
{
    if (mBase == GST_CLOCK_TIME_NONE) {
        if (!gst_audio_info_from_caps(&mInfo, gst_sample_get_caps(sample))) return;
        gst_app_src_set_caps(GST_APP_SRC(mTarget), gst_sample_get_caps(sample));
        mBase = time;
    }
    const GstClockTime next = mBase + gst_util_uint64_scale(mSamples, GST_SECOND, mInfo.rate);
    const GstClockTimeDiff hole = GST_CLOCK_DIFF(next, time);
    GstBuffer* buffer = gst_buffer_ref(gst_sample_get_buffer(sample));
    if (hole > soundTolerance) repeat(time);
    if (hole < -soundTolerance) {
        const gsize overlap = gst_util_uint64_scale_round(-hole, mInfo.rate, GST_SECOND);
        if (overlap * mInfo.bpf >= gst_buffer_get_size(buffer)) {
            gst_buffer_unref(buffer);
            return;
        }
        buffer = gst_audio_buffer_truncate(buffer, mInfo.bpf, overlap, gsize(-1));
    }
    pushSamples(gst_buffer_make_writable(buffer));
}

// Silence.
void SoundLine::repeat(GstClockTime until)
{
    const std::uint64_t samples = gst_util_uint64_scale_round(until - mBase, mInfo.rate, GST_SECOND);
    while (until > mBase && samples > mSamples) {
        const gsize size = std::min<std::uint64_t>(samples - mSamples, mInfo.rate / 10) * mInfo.bpf;
        GstBuffer* const silence = gst_buffer_new_allocate(nullptr, size, nullptr);
        gst_buffer_memset(silence, 0, 0, size);
        pushSamples(silence);
    }
}

void SoundLine::pushSamples(GstBuffer* buffer)
{
    const auto timeOf = [&](std::uint64_t sample) {
        return mBase + gst_util_uint64_scale(sample, GST_SECOND, mInfo.rate);
    };
    const GstClockTime time = timeOf(mSamples);
    mSamples += gst_buffer_get_size(buffer) / mInfo.bpf;
    push(buffer, time, timeOf(mSamples) - time);
}

} // namespace QVXSDK::Encoder
