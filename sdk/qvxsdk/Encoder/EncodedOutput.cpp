#include "qvxsdk/Encoder/EncodedOutput.h"
#include "qvxsdk/Pipeline/GstHelper.h"
#include <algorithm>
#include <gst/app/gstappsrc.h>
#include <utility>

namespace QVXSDK::Encoder {
namespace {

constexpr gint64 recentDrop = 2 * G_USEC_PER_SEC;
constexpr std::size_t maxEarlyAudio = 3000; // packets: about a minute
constexpr std::uint64_t muxerBytes = 40; // for each packet, in the tables of a fragmented file and its index
// A muxer holds audio back while it waits for video, as it does across a dropped group of pictures.
constexpr GstClockTime extraAudioQueue = 5 * GST_SECOND;

} // namespace

EncodedOutput::EncodedOutput(bool video, bool audio, GstClockTime maxQueued)
{
    mTracks[Video].exists = video;
    mTracks[Video].maxQueued = maxQueued;
    mTracks[Audio].exists = audio;
    mTracks[Audio].maxQueued = maxQueued + (video ? extraAudioQueue : 0);
}

std::optional<EncodedOutput::Sources> EncodedOutput::createSources(GstElement* pipeline) const
{
    GstElement* sources[2]{};
    for (const Stream stream : {Video, Audio}) {
        if (!mTracks[stream].exists) continue;
        sources[stream] = GstHelper::createElement(pipeline, "appsrc");
        if (!sources[stream]) return std::nullopt;
        g_object_set(sources[stream], "format", GST_FORMAT_TIME, "max-bytes", guint64{0}, nullptr);
    }
    return Sources{sources[Video], sources[Audio]};
}

void EncodedOutput::attach(const Sources& sources)
{
    std::lock_guard lock(mLock);
    mTracks[Video].appsrc = vc::addRef(sources.video);
    mTracks[Audio].appsrc = vc::addRef(sources.audio);
    mTracks[Video].dropping = true; // until the first key frame
    mTracks[Audio].dropping = false;
    mStarted = false;
    mLastDrop = 0;
    mNext.reset();
    mSentBytes = 0;
}

void EncodedOutput::continueIn(const Sources& sources)
{
    std::lock_guard lock(mLock);
    mNext = sources;
}

void EncodedOutput::startAfter(GstClockTime time)
{
    std::lock_guard lock(mLock);
    mEarliest = GstClockTimeDiff(time);
}

void EncodedOutput::push(Stream stream, GstSample* sample, GstClockTimeDiff time)
{
    std::lock_guard lock(mLock);
    Track& track = mTracks[stream];
    if (!track.exists || track.ended) return;
    track.last = time;
    const bool followsVideo = stream == Audio && hasVideo() && !mTracks[Video].ended;
    if (followsVideo && (!mStarted || (mayContinue() && time > mTracks[Video].last))) {
        mEarlyAudio.push_back({vc::addRef(sample), time});
        if (mEarlyAudio.size() > maxEarlyAudio) mEarlyAudio.pop_front();
        if (mStarted && time >= track.endAfter) finish(track);
        return;
    }
    if (!track.appsrc) return;
    const bool isKey = !GST_BUFFER_FLAG_IS_SET(gst_sample_get_buffer(sample), GST_BUFFER_FLAG_DELTA_UNIT);
    if (mayContinue()) {
        if (!followsVideo && isKey && (stream == Audio || time > mSentAudio))
            switchSources(time);
        else if (stream == Video)
            sendEarlyAudio(time);
    }
    const bool canResume = stream == Audio || (isKey && time >= mEarliest);
    // An encoder that is too slow delivers its video late. Audio that only waits for it says nothing about
    // the reader.
    const GstClockTime ahead = followsVideo ? std::max<GstClockTimeDiff>(time - mTracks[Video].last, 0) : 0;
    track.dropping = isFull(track, ahead) || (track.dropping && !canResume);
    if (!track.dropping) {
        if (!mStarted) start(time);
        send(stream, sample, time);
    } else if (mStarted) {
        mLastDrop = g_get_monotonic_time();
    }
    // Even the shortest recording gets one frame.
    if (mStarted && time >= track.endAfter) finish(track);
}

bool EncodedOutput::needsKeyFrame(GstClockTime& from) const
{
    std::lock_guard lock(mLock);
    const Track& video = mTracks[Video];
    if (mayContinue()) from = GstClockTime(std::max(GstClockTimeDiff(from), mSentAudio + 1));
    return video.appsrc && !video.ended && (mayContinue() || (video.dropping && !isFull(video)));
}

bool EncodedOutput::mayContinue() const
{
    return mNext && mStarted && !mTracks[Video].ended && !mTracks[Audio].ended;
}

void EncodedOutput::switchSources(GstClockTimeDiff time)
{
    sendEarlyAudio(time - 1);
    for (const Stream stream : {Video, Audio}) {
        Track& track = mTracks[stream];
        if (track.appsrc) gst_app_src_end_of_stream(GST_APP_SRC(track.appsrc.get()));
        track.appsrc = vc::addRef(stream == Video ? mNext->video : mNext->audio);
        track.dropping = false;
    }
    mNext.reset();
    mStart = time;
    mSentBytes = 0;
    sendEarlyAudio(G_MAXINT64);
}

void EncodedOutput::sendEarlyAudio(GstClockTimeDiff last)
{
    for (; !mEarlyAudio.empty() && mEarlyAudio.front().time <= last; mEarlyAudio.pop_front())
        send(Audio, mEarlyAudio.front().sample.get(), mEarlyAudio.front().time);
}

// Counts packets, because the level in time would include the gaps of earlier drops. After a drop half of
// the queue must be free again: one long gap is better than many short ones.
bool EncodedOutput::isFull(const Track& track, GstClockTime ahead)
{
    GstAppSrc* const appsrc = GST_APP_SRC(track.appsrc.get());
    const GstClockTime queued = track.packetDuration
                                    ? gst_app_src_get_current_level_buffers(appsrc) * track.packetDuration
                                    : gst_app_src_get_current_level_time(appsrc);
    return queued >= ahead + (track.dropping ? track.maxQueued / 2 : track.maxQueued);
}

void EncodedOutput::start(GstClockTimeDiff time)
{
    mStarted = true;
    mStart = time;
    for (const Packet& packet : std::exchange(mEarlyAudio, {})) {
        send(Audio, packet.sample.get(), packet.time);
        if (packet.time >= mTracks[Audio].endAfter) break;
    }
    if (mTracks[Audio].last >= mTracks[Audio].endAfter) finish(mTracks[Audio]);
}

void EncodedOutput::send(Stream stream, GstSample* sample, GstClockTimeDiff time)
{
    Track& track = mTracks[stream];
    if (time < mStart || !track.appsrc) return;
    GstAppSrc* const appsrc = GST_APP_SRC(track.appsrc.get());
    gst_app_src_set_caps(appsrc, gst_sample_get_caps(sample));
    GstBuffer* const buffer = gst_buffer_copy(gst_sample_get_buffer(sample));
    GST_BUFFER_PTS(buffer) = GST_BUFFER_DTS(buffer) = time - mStart;
    if (GST_BUFFER_DURATION_IS_VALID(buffer)) track.packetDuration = GST_BUFFER_DURATION(buffer);
    mSentBytes += gst_buffer_get_size(buffer) + muxerBytes;
    if (stream == Audio) mSentAudio = time;
    gst_app_src_push_buffer(appsrc, buffer);
}

void EncodedOutput::finish(Track& track)
{
    if (mStarted && !track.ended) sendEarlyAudio(G_MAXINT64);
    if (!std::exchange(track.ended, true) && track.appsrc)
        gst_app_src_end_of_stream(GST_APP_SRC(track.appsrc.get()));
}

void EncodedOutput::end(Stream stream)
{
    std::unique_lock lock(mLock);
    Track& track = mTracks[stream];
    Track& other = mTracks[stream == Video ? Audio : Video];
    if (!track.exists || track.ended) return;
    // Audio is worth keeping even if no video ever came.
    if (!mStarted && stream == Video && !mEarlyAudio.empty()) start(mEarlyAudio.front().time);
    if (mStarted) return finish(track);
    if (stream == Audio && !mEarlyAudio.empty()) {
        track.endAfter = std::min(track.endAfter, track.last); // start() sends it and ends it
        return;
    }
    if (other.exists && !other.ended) {
        finish(track);
        return;
    }
    track.ended = true;
    lock.unlock();
    notify(EndedEmpty);
}

void EncodedOutput::endAfter(Stream stream, GstClockTime time)
{
    std::lock_guard lock(mLock);
    Track& track = mTracks[stream];
    track.endAfter = GST_CLOCK_TIME_IS_VALID(time) ? GstClockTimeDiff(time) : track.last;
    if (mStarted && track.last >= track.endAfter) finish(track);
}

void EncodedOutput::close()
{
    end(Video);
    end(Audio);
}

// Without a start, pending audio is discarded: a few packets are no reason to replace an existing file.
void EncodedOutput::fail()
{
    std::unique_lock lock(mLock);
    const bool started = mStarted;
    for (Track& track : mTracks) {
        if (started) finish(track);
        track.ended = true;
    }
    mEarlyAudio.clear();
    lock.unlock();
    notify(started ? EncoderFailed : EndedEmpty);
}

void EncodedOutput::setListener(std::function<void(Event)> listener)
{
    std::lock_guard lock(mListenerLock);
    mListener = std::move(listener);
}

void EncodedOutput::notify(Event event)
{
    std::lock_guard lock(mListenerLock);
    if (mListener) mListener(event);
}

bool EncodedOutput::hasStarted() const
{
    std::lock_guard lock(mLock);
    return mStarted;
}

GstClockTimeDiff EncodedOutput::getVideoProgress() const
{
    std::lock_guard lock(mLock);
    return mTracks[Video].last;
}

bool EncodedOutput::isAboutToContinue() const
{
    std::lock_guard lock(mLock);
    return mNext.has_value();
}

bool EncodedOutput::hasEnded() const
{
    std::lock_guard lock(mLock);
    return std::ranges::all_of(mTracks, [](const Track& track) { return track.ended || !track.exists; });
}

bool EncodedOutput::isDropping() const
{
    const gint64 lastDrop = mLastDrop;
    return lastDrop && g_get_monotonic_time() - lastDrop < recentDrop;
}

} // namespace QVXSDK::Encoder
