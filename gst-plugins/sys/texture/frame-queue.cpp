#include "frame-queue.h"

namespace vc::elements {
namespace {

constexpr std::size_t maxFrames = 256; // bounds a source whose timestamps do not advance
constexpr int maxLateFrames = 30;

} // namespace

void FrameQueue::push(Frame frame, GstClockTime span)
{
    waiting_.push_back(std::move(frame));
    // A timestamp that jumps back would otherwise wait behind frames that lie in its future.
    const auto isStuck = [&] {
        const GstClockTime oldest = waiting_.front().time, newest = waiting_.back().time;
        return oldest + span < newest || oldest > newest + span;
    };
    while (waiting_.size() > maxFrames || isStuck()) advance(0);
}

void FrameQueue::skipToNewest()
{
    while (!waiting_.empty()) advance(0);
    catchingUp_ = true;
}

void FrameQueue::clear()
{
    waiting_.clear();
    current_.reset();
    catchingUp_ = true;
}

void FrameQueue::advance(GstClockTime shownSince)
{
    current_ = std::move(waiting_.front());
    waiting_.pop_front();
    shownSince_ = shownSince;
}

bool FrameQueue::isCurrentExpired(Slot slot) const
{
    if (!current_ || catchingUp_ || current_->duration < slot.duration * 3 / 4) return true;
    return shownSince_ + current_->duration <= slot.time + slot.duration / 4;
}

bool FrameQueue::expects(Slot slot) const
{
    if (!current_ || !current_->duration) return false;
    const Frame& newest = waiting_.empty() ? *current_ : waiting_.back();
    const bool takesAll = catchingUp_ || newest.duration < slot.duration * 3 / 4;
    if (!takesAll && !(waiting_.empty() && isCurrentExpired(slot))) return false;
    return newest.duration && newest.time + newest.duration <= slot.time + slot.duration / 2;
}

const FrameQueue::Frame* FrameQueue::select(Slot slot)
{
    const GstClockTime half = slot.duration / 2;
    while (!waiting_.empty()) {
        const GstClockTime time = waiting_.front().time;
        if (isCurrentExpired(slot) ? time > slot.time + half : time + half > slot.time) break;
        advance(slot.time);
    }
    if (current_ && shownSince_ == slot.time) watchLag(slot);
    return current();
}

// Called when the current frame is shown for the first time.
void FrameQueue::watchLag(Slot slot)
{
    const GstClockTimeDiff lag = GST_CLOCK_DIFF(current_->time, slot.time);
    lateFrames_ = lag > GstClockTimeDiff(slot.duration * 3 / 4) ? lateFrames_ + 1 : 0;
    catchingUp_ = catchingUp_ ? lag > GstClockTimeDiff(slot.duration / 2) : lateFrames_ >= maxLateFrames;
}

} // namespace vc::elements
