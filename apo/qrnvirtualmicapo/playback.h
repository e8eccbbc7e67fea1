// A low-latency stream into the virtual microphone's feed. Blocks go straight to the sound server, whose
// queue is the only jitter buffer. When it runs empty the server plays silence and fills it again.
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
    struct Release {
        void operator()(pa_stream* stream) const;
    };
    void fillReserve();

    Backlog backlog_;
    std::chrono::steady_clock::time_point lastWrite_;
    std::unique_ptr<pa_stream, Release> stream_;
};

} // namespace vc::microphone
