// How much later than it is captured a speaker's sound is heard, as PipeWire knows it: a quarter of a second
// with some Bluetooth headphones. Its Pulse interface does not say so. Follows the speaker while the object
// exists.
#pragma once
#include <atomic>
#include <chrono>
#include <memory>
#include <string>

namespace vc::devices {

class PlaybackDelay {
public:
    explicit PlaybackDelay(std::string speaker);
    ~PlaybackDelay();

    std::chrono::nanoseconds get() const { return std::chrono::nanoseconds(delay_); } // 0 when unknown

private:
    struct Connection;
    std::atomic<std::int64_t> delay_ = 0;
    const std::unique_ptr<Connection> connection_;
};

} // namespace vc::devices
