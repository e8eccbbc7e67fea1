#include "helpers/QorvARGateway/sender.h"
#include <thread>

namespace vc::argateway {

using namespace std::chrono_literals;

// Holds the channel. Empty when another thread held it until the deadline.
class Sender::Turn {
public:
    Turn(Sender& sender, Clock::time_point deadline) : sender_(sender)
    {
        std::unique_lock lock(sender.mutex_);
        isMine_ = sender.turnEnded_.wait_until(lock, deadline, [&] { return !sender.isBusy_; });
        if (isMine_) sender.isBusy_ = true;
    }
    ~Turn()
    {
        if (!isMine_) return;
        const std::lock_guard lock(sender_.mutex_);
        sender_.isBusy_ = false;
        sender_.turnEnded_.notify_one();
    }
    Turn(const Turn&) = delete;
    explicit operator bool() const { return isMine_; }

private:
    Sender& sender_;
    bool isMine_;
};

bool Sender::send(const Command& command, std::uint32_t headerSize, Clock::duration patience)
{
    const auto deadline = Clock::now() + patience;
    const Turn turn(*this, deadline);
    if (!turn) return false;
    const Posted posted = hand(command, headerSize, deadline);
    if (posted != Posted::Yes) return posted == Posted::Closing;
    return waitFor(Flag::Done, 1ms, deadline) && !mapping_.take(Flag::Failed);
}

bool Sender::post(const Command& command, std::uint32_t headerSize, Clock::duration patience)
{
    const auto deadline = Clock::now() + patience;
    const Turn turn(*this, deadline);
    return turn && hand(command, headerSize, deadline) != Posted::No;
}

void Sender::withdraw()
{
    const Turn turn(*this, Clock::now() + 1s);
    if (turn && mapping_.open()) mapping_.set(Flag::Present, false);
}

Sender::Posted Sender::hand(const Command& command, std::uint32_t headerSize, Clock::time_point deadline)
{
    if (!mapping_.open()) return Posted::No;
    mapping_.set(Flag::Present, !mapping_.has(Flag::Closed));
    if (mapping_.has(Flag::Closed)) return Posted::Closing;
    if (!waitFor(Flag::Taken, 10ms, deadline))
        return mapping_.has(Flag::Closed) ? Posted::Closing : Posted::No;

    RecordHeader header = command.header;
    header.headerSize = headerSize;
    header.bodyLength = std::uint32_t(command.body.size() + command.frame.size());
    const std::vector<std::byte> padding(headerSize - sizeof header);
    // A command that was given up may have been carried out since.
    mapping_.set(Flag::Done, false);
    mapping_.set(Flag::Failed, false);
    if (!mapping_.write({std::as_bytes(std::span(&header, 1)), padding, command.body, command.frame})) {
        mapping_.set(Flag::Taken, true);
        return Posted::No;
    }
    mapping_.set(Flag::Posted, true);
    return Posted::Yes;
}

bool Sender::waitFor(Flag flag, Clock::duration interval, Clock::time_point deadline)
{
    while (!mapping_.take(flag)) {
        if (mapping_.take(Flag::Heartbeat)) heartbeat_.beat();
        if (Clock::now() >= deadline || heartbeat_.isOverdue() || !mapping_.isAlive() ||
            mapping_.has(Flag::Closed))
            return false;
        std::this_thread::sleep_for(interval);
    }
    return true;
}

} // namespace vc::argateway
