// The frames of one live input, and the choice of the frame to show in an output slot. Not thread-safe.
//
// Timestamps jitter. To avoid repeating one frame and dropping the next near a slot boundary, the choice has
// a hysteresis of one slot: a frame may be half a slot early once its predecessor has been shown for its
// duration, and otherwise must be half a slot overdue.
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

    // Whether the slot needs a frame that has not arrived yet.
    bool expects(Slot slot) const;
    // Advances to the slot and returns its frame, or null before the first.
    const Frame* select(Slot slot);

private:
    void advance(GstClockTime shownSince);
    bool isCurrentExpired(Slot slot) const;

    std::deque<Frame> waiting_;
    std::optional<Frame> current_;
    GstClockTime shownSince_ = 0;
};

} // namespace vc::elements
