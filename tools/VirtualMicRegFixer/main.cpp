// VirtualMicRegFixer: sets up "Vireocast Virtual Microphone" again. While Vireocast does not run, it only
// removes what is left of the microphone in the sound server. Exits with 0, or with 1 when that fails.
#include "apo/microphone/endpoint.h"
#include "apo/microphone/lease.h"
#include <cstdio>

using namespace vc::microphone;

namespace {

constexpr int maxPasses = 100;
constexpr auto passInterval = std::chrono::milliseconds(100);

int finish(bool success, const char* text)
{
    std::fprintf(stderr, "[VirtualMicRegFixerTool] %s\n", text);
    return success ? 0 : 1;
}

} // namespace

int main()
{
    Connection server;
    if (!server.isReady()) return finish(false, "There is no sound server.");
    Endpoint endpoint(server);
    const std::uint32_t before = endpoint.index();
    vc::Channel::join(hostChannel).signal();
    for (int pass = 0; pass < maxPasses; ++pass) {
        if (!isHostRunning()) // also one that only waited for a recording to end
            return endpoint.remove() ? finish(true, "The microphone is set up when Vireocast starts.")
                                     : finish(false, "The old microphone cannot be removed.");
        const std::uint32_t now = endpoint.index();
        if (now != PA_INVALID_INDEX && now != before) return finish(true, "The microphone was set up again.");
        std::this_thread::sleep_for(passInterval);
    }
    return finish(false, "The microphone did not come back.");
}
