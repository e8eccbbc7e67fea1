// A low-latency stream into the virtual microphone's feed. Blocks go straight to the sound server, whose
// queue is the only jitter buffer. When it has run empty, playback waits until there is a new reserve.
#pragma once
#include "apo/microphone/connection.h"
#include "apo/qrnvirtualmicapo/backlog.h"

namespace vc::microphone {

class Playback {
public:
    explicit Playback(Connection& server);
    Playback(const Playback&) = delete;

    bool isReady() const;
    void write(const Block& block);

private:
    // Their callbacks are not called afterwards.
    struct Release {
        void operator()(pa_stream* stream) const;
        void operator()(pa_operation* operation) const;
    };

    Backlog backlog_;
    std::chrono::steady_clock::time_point lastWrite_;
    bool isEmpty_ = true;
    std::vector<Block> reserve_; // collected while the server's queue is empty
    std::unique_ptr<pa_stream, Release> stream_;
    std::unique_ptr<pa_operation, Release> timing_;
};

} // namespace vc::microphone
