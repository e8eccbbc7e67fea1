// Captures interleaved little-endian samples from one endpoint of the sound server. They are bit-exact when
// the endpoint has this format and its volume is 100 %.
//
//     const SoundCapture capture(endpoint, SoundCapture::Int16, 48000, 2, onBytes, onLost);
//
// The callbacks run on a thread of the capture's own, and no longer once the destructor has returned.
#pragma once
#include "platform/api.h"
#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>

namespace vc::devices {

class VC_API SoundCapture {
public:
    enum SampleType { Int16, Float32 };
    // The receiver gets blocks of `period` unless it asks for others. They are cut from the larger fragments
    // in which the server delivers, and what is left of one waits for the next. PipeWire serves a device to
    // all programs in the smallest fragments that one of them asks for, as a power of two. Below 1024 frames
    // they all crackle on a busy machine, and a little more than that would arrive irregularly.
    static constexpr std::chrono::milliseconds period{10};
    using Frames = std::chrono::duration<std::int64_t, std::ratio<1, 48000>>;
    static constexpr Frames fragment{1024};
    // `age` is how long ago the last of these samples was heard.
    using Receiver = std::function<void(std::span<const std::uint8_t> bytes, std::chrono::nanoseconds age)>;

    // Does not wait for the server. `onLost` reports that the endpoint is missing, or that it or the server
    // has gone; the capture never moves to another endpoint. Throws std::runtime_error for an empty endpoint
    // and when no connection can be attempted.
    //
    // Bluetooth headphones play a quarter of a second after the server has rendered the sound, and players
    // delay the video for it. What they have yet to play is held back until it is heard, less `lead`; its age
    // is negative then.
    SoundCapture(const std::string& endpoint, SampleType type, int sampleRate, int channels,
                 Receiver receiver, std::function<void()> onLost,
                 std::chrono::milliseconds lead = std::chrono::milliseconds(20),
                 Frames period = SoundCapture::period);
    ~SoundCapture();

private:
    struct State;
    const std::unique_ptr<State> state_;
};

} // namespace vc::devices
