// qrnvirtualmicapo DEVICE: the virtual microphone's host process. It puts "Vireocast Virtual Microphone" into
// the sound server, which gets the audio of the device's ring while some program listens.
//
// vc::microphone::Lease starts it. It is a process of its own so that it can remove the microphone again
// however the application ends. A program that still records then would be moved to a real microphone, and
// stay there, so the virtual one goes with its last recorder. Until then it is silent.
#include "apo/microphone/endpoint.h"
#include "apo/microphone/lease.h"
#include "apo/qrnvirtualmicapo/player.h"
#include "platform/session/session.h"
#include <cstdio>
#include <fcntl.h>
#include <poll.h>
#include <unistd.h>
#include <utility>

using namespace std::chrono_literals;
using namespace vc::microphone;

namespace {

constexpr auto retryInterval = 500ms;

class Host {
public:
    Host(std::string_view device, const vc::Channel& instance)
        : instance_(instance), lease_(vc::Channel::join(leaseName(device))), feed_(device)
    {
    }

    bool run()
    {
        if (!feed_ || !lease_) return false;
        while (isWanted()) {
            Connection server;
            Endpoint endpoint(server);
            serve(server, endpoint);
            if (server.isReady() && !endpoint.remove()) report("cannot remove the microphone");
            if (isWanted()) isTerminated(retryInterval);
        }
        return true;
    }

private:
    static bool isTerminated(std::chrono::milliseconds wait = {})
    {
        pollfd request{vc::session::terminationDescriptor(), POLLIN, 0};
        return poll(&request, 1, int(wait.count())) > 0;
    }

    bool isWanted() const { return !isTerminated() && lease_.hasOthers(); }

    void report(const char* problem)
    {
        if (!std::exchange(reported_, true)) std::fprintf(stderr, "qrnvirtualmicapo: %s\n", problem);
    }

    // The application's terminal or log would wait for their last writer.
    static void releaseOutput()
    {
        const int null = open("/dev/null", O_RDWR | O_CLOEXEC);
        for (const int stream : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO}) dup2(null, stream);
        close(null);
    }

    // Returns when the microphone is no longer wanted, has gone, or is to be set up again.
    void serve(Connection& server, Endpoint& endpoint)
    {
        if (!server.isReady()) return report("waiting for a sound server");
        const std::uint32_t renewals = instance_.signalCount();
        if (!endpoint.setUp()) return report("the sound server refuses the microphone");
        const auto createPlayer = server.isPipeWire() ? createPipeWirePlayer : createPulsePlayer;
        std::unique_ptr<Player> player;
        bool isLeased = true;
        while (!isTerminated() && server.isReady() && instance_.signalCount() == renewals) {
            const bool leaseChanged = isLeased != lease_.hasOthers();
            if (leaseChanged) isLeased = !isLeased;
            if (server.takeChange() || leaseChanged) {
                if (!endpoint.exists() || (!isLeased && !endpoint.isOpen())) break;
                if (!isLeased) releaseOutput();
                const bool isCaptured = endpoint.isCaptured();
                feed_.setOpen(isLeased && isCaptured);
                if (isCaptured != bool(player)) player = isCaptured ? createPlayer(feed_) : nullptr;
                if (isCaptured && !player) report("cannot play into the microphone");
            }
            server.dispatch(100ms);
        }
        feed_.setOpen(false);
    }

    const vc::Channel& instance_;
    const vc::Channel lease_;
    Feed feed_;
    bool reported_ = false;
};

} // namespace

int main(int argc, char** argv)
{
    if (argc != 2) {
        std::fputs("usage: qrnvirtualmicapo DEVICE\n", stderr);
        return 2;
    }
    const vc::Channel instance = vc::Channel::own(hostChannel);
    return instance && Host(argv[1], instance).run() ? 0 : 1;
}
