#include "frame-queue.h"

namespace vc::elements {
namespace {

constexpr std::size_t maxFrames = 256; // bounds a source whose timestamps do not advance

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
}

void FrameQueue::clear()
{
    waiting_.clear();
    current_.reset();
}

void FrameQueue::advance(GstClockTime shownSince)
{
    current_ = std::move(waiting_.front());
    waiting_.pop_front();
    shownSince_ = shownSince;
}

bool FrameQueue::isCurrentExpired(Slot slot) const
{
    return !current_ || shownSince_ + current_->duration <= slot.time + slot.duration / 4;
}

bool FrameQueue::expects(Slot slot) const
{
    if (!waiting_.empty() || !current_ || !current_->duration) return false;
    return isCurrentExpired(slot) && current_->time + current_->duration <= slot.time + slot.duration / 2;
}

const FrameQueue::Frame* FrameQueue::select(Slot slot)
{
    const GstClockTime half = slot.duration / 2;
    while (!waiting_.empty()) {
        const GstClockTime time = waiting_.front().time;
        if (isCurrentExpired(slot) ? time > slot.time + half : time + half > slot.time) break;
        advance(slot.time);
    }
    return current_ ? &*current_ : nullptr;
}

} // namespace vc::elements
