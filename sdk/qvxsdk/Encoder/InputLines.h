// The stage between a graph and an encoder. The graph's video and audio may jitter, lose buffers, stall or be
// paused; the encoder gets one frame for each slot of its frame grid, and audio without gaps:
//
//     appsink -> VideoLine -> appsrc ! encoder      take() on streaming threads, fill() from a timer
//     appsink -> AudioLine -> appsrc ! encoder
//
// Both follow the same PauseCuts, so they stay in sync however often a recording is paused. A slow encoder
// loses frames, which are counted; upstream never waits.
#pragma once
#include "platform/gst/ptr.h"
#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <gst/audio/audio.h>
#include <gst/gst.h>
#include <mutex>
#include <qvxsdk/QvxFrameRate.h>
#include <vector>

namespace QVXSDK::Encoder {

class PauseCuts {
public:
    // Pauses last a whole number of frames, so that the frame grid continues across them.
    explicit PauseCuts(GstClockTime frame = 0) : mFrame(frame) {}
    void start(GstClockTime now); // cuts out everything earlier
    void pause(GstClockTime now);
    void resume(GstClockTime now);
    // Maps the graph's running time to the recording's. Returns false for a time that is cut out.
    bool map(GstClockTime& time) const;

private:
    struct Cut {
        GstClockTime from, to; // NONE: still paused
    };
    const GstClockTime mFrame;
    mutable std::mutex mLock;
    GstClockTime mStart = 0;
    std::vector<Cut> mCuts;
};

struct Counters {
    std::atomic<std::uint64_t> frames = 0; // due at the encoder's frame rate, whether it takes them or not
    std::atomic<std::uint64_t> drops = 0;
};

class InputLine {
public:
    virtual ~InputLine();
    InputLine(const InputLine&) = delete;

    void take(GstSample* sample); // does not take ownership
    // Repeats the last frame, or adds silence, while the input is stalled. Returns true when a stall begins.
    bool fill(GstClockTime now);
    void end();
    // Waits briefly until the input has reached `moment` and at least one buffer has been passed on.
    void waitFor(GstClockTime moment);
    virtual GstClockTime getStep() const { return 0; } // the frame duration
    GstClockTime getLastTime() const;                  // of the last buffer passed on; NONE before the first

protected:
    // `target` is an appsrc that outlives this object.
    InputLine(const PauseCuts& cuts, GstElement* target) : mCuts(cuts), mTarget(target) {}
    virtual void add(GstSample* sample, GstClockTime time) = 0;
    virtual void repeat(GstClockTime until) = 0;
    bool push(GstPtr<GstBuffer> buffer, GstClockTime time, GstClockTime duration); // false: dropped

    const PauseCuts& mCuts;
    GstElement* const mTarget;
    mutable std::mutex mLock; // held by take, fill and end
    GstClockTime mLastTime = GST_CLOCK_TIME_NONE;

private:
    std::condition_variable mArrived;
    GstClockTime mInputEnd = 0; // of the last buffer received
    bool mStalled = false;
    bool mEnded = false;
};

class VideoLine final : public InputLine {
public:
    // `inputDuration`: the expected frame duration, used to count frames lost upstream; 0 if unknown.
    VideoLine(const PauseCuts& cuts, GstElement* target, GstClockTime inputDuration, QvxFrameRate output,
              Counters& counters);
    GstClockTime getStep() const override
    {
        return gst_util_uint64_scale(GST_SECOND, mRate.mDenominator, mRate.mNumerator);
    }

    // While paused: makes the encoder deliver the frames after `delivered` that it still holds. They are
    // followed by copies of the last one, for which isCopy() is true.
    void pushOut(GstClockTimeDiff delivered);
    bool isCopy(GstClockTime time) const;

private:
    void add(GstSample* sample, GstClockTime time) override;
    void repeat(GstClockTime until) override;
    double getBacklog() const; // the seconds of video that wait for the encoder
    bool pushFrame();          // mFrame into the next slot; false: dropped
    void fillSlots(GstClockTime until);
    GstClockTime takeSlot(); // returns its time
    GstClockTime timeOf(std::uint64_t slot) const;

    const QvxFrameRate mRate;
    const GstClockTime mInputDuration;
    Counters& mCounters;
    GstPtr<GstBuffer> mFrame;
    GstClockTime mBase = 0;
    GstClockTime mLastFrame = 0;
    std::uint64_t mNextSlot = 0;
    std::atomic<GstClockTime> mCopied = GST_CLOCK_TIME_NONE; // the time of the frame that pushOut() repeated
    unsigned mCopies = 0;
};

class AudioLine final : public InputLine {
public:
    AudioLine(const PauseCuts& cuts, GstElement* target) : InputLine(cuts, target) {}

private:
    void add(GstSample* sample, GstClockTime time) override;
    void repeat(GstClockTime until) override;
    void pushSamples(GstPtr<GstBuffer> buffer);

    GstAudioInfo mInfo{};
    GstClockTime mBase = GST_CLOCK_TIME_NONE;
    std::uint64_t mSamples = 0; // since mBase
};

} // namespace QVXSDK::Encoder
