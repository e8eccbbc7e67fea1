// The mix at the pace of the sound server, which reads it on a thread of its own. It begins with a reserve
// for the mixer's jitter. Should that run out, it is gathered anew: one gap is heard, and not a gap before
// each of the blocks that follow.
#pragma once
#include "apo/microphone/ring.h"
#include "apo/qrnvirtualmicapo/backlog.h"
#include <mutex>
#include <span>

namespace vc::microphone {

class Feed {
public:
    explicit Feed(std::string_view device) : ring_(device) {}
    explicit operator bool() const { return bool(ring_); } // false when the device has a host already

    // An open feed takes audio from the program from the first reading on.
    void setOpen(bool open);
    void read(std::span<std::int16_t> samples); // interleaved

private:
    enum class State { Closed, Opened, Gathering, Playing };

    bool fetchBlock();

    std::mutex mutex_;
    RingReader ring_;
    Backlog backlog_;
    State state_ = State::Closed;
    Block block_;
    std::span<const std::int16_t> rest_; // of the block
};

} // namespace vc::microphone
