#include "apo/qrnvirtualmicapo/feed.h"
#include <utility>

namespace vc::microphone {

namespace {

constexpr int startFrames = Backlog::reserveFrames + blockFrames; // the mixer delivers up to as much at once
constexpr int pauseFrames = sampleRate / 5;

} // namespace

void Feed::setOpen(bool open)
{
    const std::lock_guard lock(mutex_);
    if (std::exchange(isOpen_, open) == open) return;
    open ? ring_.start() : ring_.stop();
    missingFrames_ = pauseFrames;
    rest_ = {};
}

void Feed::read(std::span<std::int16_t> samples)
{
    const std::lock_guard lock(mutex_);
    const int frames = int(samples.size()) / channels;
    if (missingFrames_ < pauseFrames || ring_.waitingFrames() >= startFrames)
        while (!samples.empty() && (!rest_.empty() || fetchBlock())) {
            const std::size_t count = std::min(samples.size(), rest_.size());
            std::ranges::copy(rest_.first(count), samples.begin());
            samples = samples.subspan(count);
            rest_ = rest_.subspan(count);
            missingFrames_ = 0;
        }
    // What is missing now makes the delay longer, so that the same jitter causes no second gap.
    std::ranges::fill(samples, 0);
    missingFrames_ += int(samples.size()) / channels;
    backlog_.observe(frames, ring_.waitingFrames());
}

bool Feed::fetchBlock()
{
    do {
        if (!ring_.read(block_)) return false;
    } while (backlog_.drops(block_));
    rest_ = block_;
    return true;
}

} // namespace vc::microphone
