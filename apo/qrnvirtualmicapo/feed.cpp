#include "apo/qrnvirtualmicapo/feed.h"
#include "platform/devices/soundcapture.h"

namespace vc::microphone {

void Feed::setOpen(bool open)
{
    const std::lock_guard lock(mutex_);
    if ((state_ != State::Closed) == open) return;
    if (!open) ring_.stop();
    state_ = open ? State::Opened : State::Closed;
    rest_ = {};
}

void Feed::read(std::span<std::int16_t> samples)
{
    const std::lock_guard lock(mutex_);
    const int frames = int(samples.size()) / channels;
    // Not earlier: what the program delivers before the server reads would stay as a delay.
    if (state_ == State::Opened) {
        ring_.start();
        state_ = State::Gathering;
    }
    // A microphone on PipeWire delivers a whole fragment at once, and the reserve has to last until the next.
    constexpr int fragmentBlocks = devices::SoundCapture::fragment.count() / blockFrames;
    constexpr int startFrames = Backlog::reserveFrames + fragmentBlocks * blockFrames;
    if (state_ == State::Gathering && ring_.waitingFrames() >= startFrames) {
        state_ = State::Playing;
        backlog_ = {};
    }
    while (state_ == State::Playing && !samples.empty()) {
        if (rest_.empty() && !fetchBlock()) state_ = State::Gathering;
        const std::size_t count = std::min(samples.size(), rest_.size());
        std::ranges::copy(rest_.first(count), samples.begin());
        samples = samples.subspan(count);
        rest_ = rest_.subspan(count);
    }
    std::ranges::fill(samples, 0);
    backlog_.observe(frames, ring_.waitingFrames());
}

bool Feed::fetchBlock()
{
    // A block that nothing follows is not repeated: once the program has stopped, it would never end.
    if (ring_.waitingFrames() > 0 && backlog_.repeats(block_)) {
        rest_ = block_;
        return true;
    }
    do {
        if (!ring_.read(block_)) return false;
    } while (backlog_.drops(block_));
    rest_ = block_;
    return true;
}

} // namespace vc::microphone
