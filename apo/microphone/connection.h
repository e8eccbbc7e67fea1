// A connection to the sound server (PulseAudio, or PipeWire's replacement) for a program with one thread.
// Callbacks run inside dispatch() and await() only. It does not reconnect: make a new one.
#pragma once
#include "platform/api.h"
#include <chrono>
#include <functional>
#include <memory>
#include <pulse/pulseaudio.h>

namespace vc::microphone {

class VC_API Connection {
public:
    Connection();
    Connection(const Connection&) = delete;

    bool isReady() const;
    bool isPipeWire(); // and not PulseAudio itself
    pa_context* context() const { return context_.get(); }

    // Handles what the server has sent, waiting at most `limit` for it.
    void dispatch(std::chrono::milliseconds limit);
    // Dispatches until the condition holds. Returns false when the server is gone or does not respond.
    bool await(const std::function<bool()>& condition);
    // The same until the operation is done. Takes ownership; its callback is not called afterwards.
    bool await(pa_operation* operation);

    // Whether a module or a source has changed since the last call; true the first time.
    bool takeChange();

private:
    struct Release {
        void operator()(pa_mainloop* loop) const { pa_mainloop_free(loop); }
        void operator()(pa_context* context) const;
    };
    const std::unique_ptr<pa_mainloop, Release> loop_;
    const std::unique_ptr<pa_context, Release> context_;
    bool changed_ = true;
};

} // namespace vc::microphone
