// Microphones and speakers as the sound server describes them (PulseAudio, or PipeWire's replacement).
#pragma once
#include "platform/api.h"
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>

namespace vc::devices {

struct SoundFormat {
    int sampleRate = 0, channels = 0;
    // One bit per speaker, numbered like GStreamer's channel positions: 0 front left, 1 front right, 2 front
    // centre, 3 LFE … The default layout when the server names none; 0 when there is no default either.
    std::uint64_t channelMask = 0;

    bool operator==(const SoundFormat&) const = default;
};

enum class SoundKind { Source, Sink };

// One connection for the whole process. It reconnects when the server restarts.
class VC_API SoundServer {
public:
    static SoundServer& instance(); // waits up to a second for the server

    // Returns the endpoint's native format, or nothing when it or the server is gone.
    std::optional<SoundFormat> formatOf(SoundKind kind, const std::string& name);

    struct Output {
        std::string name;
        SoundFormat format;
    };
    std::optional<Output> defaultOutput(); // cached, so it never blocks
    // The name of the default source. Asks the server and waits up to a second.
    std::optional<std::string> defaultInput();
    // Called on the server's thread when the default input or output changes. Replaces the last callback,
    // which no longer runs when this returns. Must not be called from a callback.
    void onDefaultChange(std::function<void()> callback);
    // The same when anything about any output changes, such as its format or its volume.
    void onOutputChange(std::function<void()> callback);

    // Called on the connection's thread after each reconnection or late first connection.
    void onReturn(std::function<void()> callback);

private:
    SoundServer();
    ~SoundServer() = delete; // lives until the process ends
    struct State;
    State* m_state;
};

} // namespace vc::devices
