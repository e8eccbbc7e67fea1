// The frames of one live input, and the choice of the frame to show in an output slot. Not thread-safe.
//
// Timestamps jitter. To avoid repeating one frame and dropping the next near a slot boundary, the choice has
// a hysteresis of one slot: a frame may be half a slot early once its predecessor has been shown for its
// duration, and otherwise must be half a slot overdue.
//
// The hysteresis alone would keep a stream a whole slot behind its audio once a frame has come late, as the
// first one does. So the queue catches up at the start and after a pause, and when frames are late for longer
// than jitter explains. Inputs faster than the output lose frames anyway and have no hysteresis.
#pragma once
#include "platform/gst/ptr.h"
#include <deque>
#include <gst/video/video.h>
#include <optional>

namespace vc::elements {

class FrameQueue {
public:
    struct Frame {
        GstPtr<GstBuffer> buffer;
        GstVideoInfo info;
        GstClockTime time;     // running time
        GstClockTime duration; // 0 for a still, which is never waited for
    };
    struct Slot {
        GstClockTime time, duration;
    };

    // Keeps at most `span` of frames; the oldest beyond that become the current one.
    void push(Frame frame, GstClockTime span);
    // Makes the newest frame the current one, for an input that nobody mixes.
    void skipToNewest();
    void clear();

    // The frame of the last slot, or null before the first.
    const Frame* current() const { return current_ ? &*current_ : nullptr; }
    // Whether the slot needs a frame that has not arrived yet.
    bool expects(Slot slot) const;
    // Advances to the slot and returns its frame, or null before the first.
    const Frame* select(Slot slot);

private:
    void advance(GstClockTime shownSince);
    bool isCurrentExpired(Slot slot) const;
    void watchLag(Slot slot);

    std::deque<Frame> waiting_;
    std::optional<Frame> current_;
    GstClockTime shownSince_ = 0;
    bool catchingUp_ = true; // the hysteresis is off
    int lateFrames_ = 0;     // consecutive ones
};

} // namespace vc::elements
