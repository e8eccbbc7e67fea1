// The connection from a shared encoder to one recording or stream. It starts with a key frame and rebases
// the timestamps to it. Each output has its own bounded queues: when its reader is too slow, it drops video
// up to the next key frame, and neither the encoder nor its other outputs wait. Thread-safe.
#pragma once
#include "platform/gst/ptr.h"
#include <atomic>
#include <deque>
#include <functional>
#include <mutex>
#include <optional>

namespace QVXSDK::Encoder {

enum Stream : int { Video = 0, Audio = 1 };

class EncodedOutput {
public:
    enum Event {
        InputStalled,
        EncoderFailed, // the output has ended after the data so far
        EndedEmpty,    // the output has ended without any data; its sources send no EOS
    };
    // The appsrc elements that the output feeds; null for a stream that it lacks.
    struct Sources {
        GstElement* video = nullptr;
        GstElement* audio = nullptr;
    };

    // `maxQueued`: how much video may wait for the reader. Audio may wait longer, so video is dropped first.
    EncodedOutput(bool video, bool audio, GstClockTime maxQueued);
    EncodedOutput(const EncodedOutput&) = delete;

    // --- For the sink -----------------------------------------------------------------------------------
    bool hasVideo() const { return mTracks[Video].exists; }
    bool hasAudio() const { return mTracks[Audio].exists; }
    [[nodiscard]] std::optional<Sources> createSources(GstElement* pipeline) const;
    // Feeds these sources from the next key frame on, with timestamps that start at zero.
    void attach(const Sources& sources);
    void detach() { attach({}); }
    // Feeds these sources from the next possible key frame on, with timestamps that start at zero, and ends
    // the previous ones right before it: nothing is lost, and nothing is in both.
    void continueIn(const Sources& sources);
    bool isAboutToContinue() const; // those sources have not received anything yet
    // The listener runs on any thread and must not block. After it is replaced, it is no longer running.
    void setListener(std::function<void(Event)> listener);
    bool hasStarted() const; // since attach()
    // The time of the newest video packet, or G_MININT64. It stops advancing when the video track has ended.
    GstClockTimeDiff getVideoProgress() const;
    bool isDropping() const; // whether data was dropped within the last two seconds
    bool hasEnded() const;   // nothing more follows; the sources may still hold data
    std::uint64_t getSentBytes() const { return mSentBytes; } // to the current sources, as they fill a file
    void close(); // ends both streams now; queued data is still delivered

    // --- For the encoder. Times are running times with pauses removed. ----------------------------------
    void startAfter(GstClockTime time); // ignores earlier key frames that the encoder still holds
    void push(Stream stream, GstSample* sample, GstClockTimeDiff time);
    // It could take video, but has no key frame to start from. `from`, the current time, is moved to the
    // earliest one of use.
    bool needsKeyFrame(GstClockTime& from) const;
    void end(Stream stream);
    void endAfter(Stream stream, GstClockTime time);
    void fail();
    void notify(Event event);

private:
    struct Track {
        bool exists = false;
        GstClockTime maxQueued = 0;
        GstPtr<GstElement> appsrc;
        GstClockTime packetDuration = 0;
        GstClockTimeDiff last = G_MININT64;
        GstClockTimeDiff endAfter = G_MAXINT64;
        bool ended = false;
        bool dropping = false;
    };
    struct Packet {
        GstPtr<GstSample> sample;
        GstClockTimeDiff time;
    };
    void start(GstClockTimeDiff time);
    bool mayContinue() const;
    void switchSources(GstClockTimeDiff time);
    void sendEarlyAudio(GstClockTimeDiff last);
    void send(Stream stream, GstSample* sample, GstClockTimeDiff time);
    void finish(Track& track);
    static bool isFull(const Track& track, GstClockTime ahead = 0); // of the other stream

    std::atomic<gint64> mLastDrop = 0;
    std::atomic<std::uint64_t> mSentBytes = 0;

    std::mutex mListenerLock;
    std::function<void(Event)> mListener;

    mutable std::mutex mLock;
    Track mTracks[2];
    bool mStarted = false;
    GstClockTimeDiff mEarliest = 0;
    GstClockTimeDiff mStart = 0;
    std::deque<Packet> mEarlyAudio; // video takes longer through its encoder
    GstClockTimeDiff mSentAudio = G_MININT64;
    std::optional<Sources> mNext; // continueIn()
};

} // namespace QVXSDK::Encoder
