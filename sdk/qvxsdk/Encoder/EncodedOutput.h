// What one recording or stream takes from an encoder, which others may use too. It begins with a key frame
// and counts its time from there. Its queue is its own: when whoever reads it is too slow, whole groups of
// pictures are left out, and nobody else notices.
#pragma once
#include <atomic>
#include <deque>
#include <functional>
#include <gst/gst.h>
#include <mutex>

namespace QVXSDK::Encoder {

enum Stream : int { Video = 0, Audio = 1 };

class EncodedOutput {
public:
    enum Event { Stalled, Failed }; // of the encoder

    explicit EncodedOutput(GstClockTime maxWaiting) : mMaxWaiting(maxWaiting) {}
    ~EncodedOutput();
    EncodedOutput(const EncodedOutput&) = delete;

    // An appsrc that takes the stream; before the first push. The output keeps it alive.
    void attach(Stream stream, GstElement* appsrc);
    // It may be called as long as it is set, and must not wait.
    void setListener(std::function<void(Event)> listener);

    // It begins with the first key frame from here on; an encoder may still hold one from before.
    void beginAfter(GstClockTime time);
    void push(Stream stream, GstSample* sample, GstClockTimeDiff time); // `time`: in the recording
    void end(Stream stream);                                            // nothing more comes
    void endAfter(Stream stream, GstClockTime time);
    void close(); // ends both now; what waits is still written
    void report(Event event);
    // Whether something was left out within the last seconds.
    bool isDropping() const;

private:
    struct Line {
        GstElement* appsrc = nullptr;
        GstClockTimeDiff last = G_MININT64;
        GstClockTimeDiff endAfter = G_MAXINT64;
        bool ended = false;
        bool dropping = false;
    };
    struct Sound {
        GstSample* sample;
        GstClockTimeDiff time;
    };
    void begin(GstClockTimeDiff time);
    void send(Stream stream, GstSample* sample, GstClockTimeDiff time);
    void finish(Line& line);
    bool isFull(const Line& line) const;

    const GstClockTime mMaxWaiting;
    std::atomic<gint64> mLastDrop = 0;

    std::mutex mListenerLock;
    std::function<void(Event)> mListener;

    std::mutex mLock;
    Line mLines[2];
    bool mBegun = false;
    GstClockTimeDiff mEarliest = 0;
    GstClockTimeDiff mStart = 0;
    std::deque<Sound> mEarlySound; // the picture takes longer through its encoder
};

} // namespace QVXSDK::Encoder
