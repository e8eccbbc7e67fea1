#include "qvxsdk/Encoder/EncodedOutput.h"
#include <gst/app/gstappsrc.h>

namespace QVXSDK::Encoder {
namespace {

constexpr gint64 recentDrop = 2 * G_USEC_PER_SEC;
constexpr std::size_t maxEarlySounds = 3000; // a minute

} // namespace

EncodedOutput::~EncodedOutput()
{
    for (const Sound& sound : mEarlySound) gst_sample_unref(sound.sample);
    for (const Line& line : mLines)
        if (line.appsrc) gst_object_unref(line.appsrc);
}

void EncodedOutput::attach(Stream stream, GstElement* appsrc)
{
    mLines[stream].appsrc = GST_ELEMENT(gst_object_ref(appsrc));
    mLines[stream].dropping = stream == Video; // until the first key frame
}

void EncodedOutput::beginAfter(GstClockTime time)
{
    std::lock_guard lock(mLock);
    mEarliest = GstClockTimeDiff(time);
}

void EncodedOutput::push(Stream stream, GstSample* sample, GstClockTimeDiff time)
{
    std::lock_guard lock(mLock);
    Line& line = mLines[stream];
    if (!line.appsrc || line.ended) return;
    const bool last = time >= line.endAfter;
    if (stream == Audio && !mBegun && mLines[Video].appsrc) {
        mEarlySound.push_back({gst_sample_ref(sample), time});
        if (mEarlySound.size() > maxEarlySounds) {
            gst_sample_unref(mEarlySound.front().sample);
            mEarlySound.pop_front();
        }
        line.last = time;
        return;
    }
    const bool isKey = !GST_BUFFER_FLAG_IS_SET(gst_sample_get_buffer(sample), GST_BUFFER_FLAG_DELTA_UNIT);
    const bool canBegin = stream == Audio || (isKey && time >= mEarliest);
    if (line.dropping && canBegin && !isFull(line))
        line.dropping = false;
    else if (!line.dropping && isFull(line))
        line.dropping = true;
    if (line.dropping) {
        if (mBegun) mLastDrop = g_get_monotonic_time();
    } else {
        if (!mBegun) begin(time);
        send(stream, sample, time);
    }
    line.last = time;
    if (last && mBegun) finish(line); // the shortest recording has one picture
}

bool EncodedOutput::isFull(const Line& line) const
{
    // After a drop, half of the queue must be free again: better one long hole than many short ones.
    return gst_app_src_get_current_level_time(GST_APP_SRC(line.appsrc)) >=
           (line.dropping ? mMaxWaiting / 2 : mMaxWaiting);
}

void EncodedOutput::begin(GstClockTimeDiff time)
{
    mBegun = true;
    mStart = time;
    for (const Sound& sound : mEarlySound) {
        send(Audio, sound.sample, sound.time);
        gst_sample_unref(sound.sample);
    }
    mEarlySound.clear();
    if (mLines[Audio].appsrc && mLines[Audio].last >= mLines[Audio].endAfter) finish(mLines[Audio]);
}

void EncodedOutput::send(Stream stream, GstSample* sample, GstClockTimeDiff time)
{
    if (time < mStart) return;
    GstAppSrc* const appsrc = GST_APP_SRC(mLines[stream].appsrc);
    gst_app_src_set_caps(appsrc, gst_sample_get_caps(sample));
    GstBuffer* const buffer = gst_buffer_copy(gst_sample_get_buffer(sample));
    GST_BUFFER_PTS(buffer) = GST_BUFFER_DTS(buffer) = time - mStart;
    gst_app_src_push_buffer(appsrc, buffer);
}

void EncodedOutput::finish(Line& line)
{
    if (!line.appsrc || line.ended) return;
    line.ended = true;
    gst_app_src_end_of_stream(GST_APP_SRC(line.appsrc));
}

void EncodedOutput::end(Stream stream)
{
    std::lock_guard lock(mLock);
    // Without any picture the sound is worth keeping all the same.
    if (stream == Video && !mBegun) begin(mEarlySound.empty() ? 0 : mEarlySound.front().time);
    if (stream == Audio && !mBegun && mLines[Video].appsrc)
        mLines[Audio].endAfter = mLines[Audio].last; // ends when the first picture has come
    else
        finish(mLines[stream]);
}

void EncodedOutput::endAfter(Stream stream, GstClockTime time)
{
    std::lock_guard lock(mLock);
    Line& line = mLines[stream];
    line.endAfter = GST_CLOCK_TIME_IS_VALID(time) ? GstClockTimeDiff(time) : line.last;
    if (line.last >= line.endAfter && mBegun) finish(line);
}

void EncodedOutput::close()
{
    end(Video);
    end(Audio);
}

void EncodedOutput::setListener(std::function<void(Event)> listener)
{
    std::lock_guard lock(mListenerLock);
    mListener = std::move(listener);
}

void EncodedOutput::report(Event event)
{
    std::lock_guard lock(mListenerLock);
    if (mListener) mListener(event);
}

bool EncodedOutput::isDropping() const
{
    return mLastDrop && g_get_monotonic_time() - mLastDrop < recentDrop;
}

} // namespace QVXSDK::Encoder
