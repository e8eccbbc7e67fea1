// "Vireocast Virtual Microphone" in the sound server. It is a source and nothing else: when an output goes
// away, the server moves what plays there into any other, also into one that only feeds a microphone.
//
// It belongs to a module of the server, so the programs that record from it keep it when its host ends or is
// killed. The module is found by its arguments and not remembered.
#pragma once
#include "apo/microphone/connection.h"
#include <string>

namespace vc::microphone {

inline constexpr char sourceName[] = "vireocast_virtual_microphone";

class VC_API Endpoint {
public:
    explicit Endpoint(Connection& server) : server_(server) {}

    std::uint32_t index(); // PA_INVALID_INDEX when there is no microphone; a new one has another
    bool exists() { return index() != PA_INVALID_INDEX; }
    // Keeps what it would load itself, so that programs that record are not disturbed, and replaces anything
    // else.
    [[nodiscard]] bool setUp();
    [[nodiscard]] bool remove();
    bool isCaptured(); // some program records from it, or is linked to it
    bool isOpen();     // or has paused its recording

    // Where PulseAudio reads the audio. PipeWire has it from a stream that is linked to the source.
    static std::string pipe();

private:
    Connection& server_;
};

} // namespace vc::microphone
