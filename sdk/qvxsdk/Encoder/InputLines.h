// What stands between a graph and an encoder. A graph's picture and sound may jitter, lose frames, stand
// still or be paused; an encoder gets one frame for each slot of its frame grid, and sound without a hole:
//
//     appsink -> VideoLine -> appsrc ! encoder      take() on streaming threads, fill() from a timer
//     appsink -> SoundLine -> appsrc ! encoder
//
// Both follow the same PauseCuts, so picture and sound stay together however often a recording is paused.
// An encoder that is too slow loses frames, which are counted; what comes before it never waits.
#pragma once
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
    // Pauses last a whole number of frames, so that those after them fall into the grid of those before.
    explicit PauseCuts(GstClockTime frame = 0) : mFrame(frame) {}
    void start(GstClockTime now); // what was shown before is cut out
    void pause(GstClockTime now);
    void resume(GstClockTime now);
    // From the running time of the graph to that of the recording; false for a moment that is cut out.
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
    std::atomic<std::uint64_t> frames = 0;
    std::atomic<std::uint64_t> drops = 0;
};

class InputLine {
public:
    virtual ~InputLine();
    InputLine(const InputLine&) = delete;

    void take(GstSample* sample); // stays the caller's
    // Goes on with what there is when nothing has come for a while. True when that begins.
    bool fill(GstClockTime now);
    void end();
    // Until all that was shown before this moment has arrived, and at least something, but not for long.
    void waitFor(GstClockTime moment);
    virtual GstClockTime getStep() const { return 0; } // from one picture to the next
    GstClockTime getLastTime() const; // of what entered the encoder last, in the recording; NONE before that

protected:
    // `target` is an appsrc that outlives this.
    InputLine(const PauseCuts& cuts, GstElement* target) : mCuts(cuts), mTarget(target) {}
    virtual void add(GstSample* sample, GstClockTime time) = 0;
    virtual void repeat(GstClockTime until) = 0;
    bool push(GstBuffer* buffer, GstClockTime time, GstClockTime duration); // takes the buffer over

    const PauseCuts& mCuts;
    GstElement* const mTarget;

private:
    mutable std::mutex mLock; // held by take, fill and end
    std::condition_variable mArrived;
    GstClockTime mInputEnd = 0; // of what came last
    GstClockTime mLastTime = GST_CLOCK_TIME_NONE;
    bool mStalled = false;
    bool mEnded = false;
};

class VideoLine final : public InputLine {
public:
    // `inputDuration`: of the frames that are expected, to notice those that were lost before; 0: unknown.
    VideoLine(const PauseCuts& cuts, GstElement* target, GstClockTime inputDuration, QvxFrameRate output,
              Counters& counters);
    ~VideoLine() override;
    GstClockTime getStep() const override
    {
        return gst_util_uint64_scale(GST_SECOND, mRate.mDenominator, mRate.mNumerator);
    }

private:
    void add(GstSample* sample, GstClockTime time) override;
    void repeat(GstClockTime until) override;
    void pushFrame(); // mFrame into the next slot
    GstClockTime timeOf(std::uint64_t slot) const;

    const QvxFrameRate mRate;
    const GstClockTime mInputDuration;
    Counters& mCounters;
    GstBuffer* mFrame = nullptr;
    GstClockTime mBase = 0;
    GstClockTime mLastFrame = 0;
    std::uint64_t mNextSlot = 0;
};

class SoundLine final : public InputLine {
public:
    SoundLine(const PauseCuts& cuts, GstElement* target) : InputLine(cuts, target) {}

private:
    void add(GstSample* sample, GstClockTime time) override;
    void repeat(GstClockTime until) override;
    void pushSamples(GstBuffer* buffer);

    GstAudioInfo mInfo{};
    GstClockTime mBase = GST_CLOCK_TIME_NONE;
    std::uint64_t mSamples = 0; // since mBase
};

} // namespace QVXSDK::Encoder
