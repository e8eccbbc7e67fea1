// Sends commands through one channel, one at a time. Any thread may call.
#pragma once
#include "helpers/QorvARGateway/command.h"
#include <chrono>
#include <condition_variable>
#include <mutex>

namespace vc::argateway {

using Clock = std::chrono::steady_clock;

// When Mirthwell last showed that it is alive. Once it has, it must do so every second.
class Heartbeat {
public:
    void beat() { last_ = Clock::now().time_since_epoch().count(); }
    void reset() { last_ = 0; }
    bool isOverdue() const
    {
        const Clock::rep last = last_;
        return last && Clock::now().time_since_epoch() - Clock::duration(last) > std::chrono::seconds(1);
    }

private:
    std::atomic<Clock::rep> last_ = 0;
};

class Sender {
public:
    Sender(const char* channel, Heartbeat& heartbeat) : mapping_(channel), heartbeat_(heartbeat) {}

    // Return false when Mirthwell is not there, does not respond in time or reports a failure. When it is
    // closing, they send nothing and return true.
    [[nodiscard]] bool send(const Command& command, std::uint32_t headerSize, Clock::duration patience);
    // The same without waiting until the command was carried out.
    [[nodiscard]] bool post(const Command& command, std::uint32_t headerSize, Clock::duration patience);
    void withdraw(); // tells Mirthwell that nobody is going to send

private:
    class Turn;
    enum class Posted { Yes, No, Closing };
    Posted hand(const Command& command, std::uint32_t headerSize, Clock::time_point deadline);
    bool waitFor(Flag flag, Clock::duration interval, Clock::time_point deadline);

    Mapping mapping_;
    Heartbeat& heartbeat_;
    std::mutex mutex_;
    std::condition_variable turnEnded_;
    bool isBusy_ = false;
};

} // namespace vc::argateway
