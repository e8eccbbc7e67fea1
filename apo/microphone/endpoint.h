// The virtual microphone in the sound server: a null sink (the feed) into which the host plays, and a source
// that remaps the feed's monitor, because most programs do not offer monitors as microphones.
//
// The two modules stay loaded when a program ends, so they are found by their arguments and not remembered.
#pragma once
#include "apo/microphone/connection.h"
#include <string>
#include <vector>

namespace vc::microphone {

inline constexpr char sourceName[] = "vireocast_virtual_microphone";

class VC_API Endpoint {
public:
    explicit Endpoint(Connection& server) : server_(server) {}

    bool isComplete();
    // Keeps a complete endpoint, so that programs that record from it are not disturbed, and replaces
    // anything less.
    [[nodiscard]] bool setUp();
    [[nodiscard]] bool remove();
    [[nodiscard]] bool removeSource(); // a running host then sets up the whole endpoint again
    bool isCaptured();                 // some program records from it
    bool isOpen();                     // or has paused its recording

private:
    struct Modules {
        std::vector<std::uint32_t> sources, feeds;
    };
    Modules findModules();
    bool load(const char* module, const std::string& arguments);
    bool unload(const std::vector<std::uint32_t>& modules);

    Connection& server_;
};

} // namespace vc::microphone
