// qrnvirtualmicapo DEVICE: the virtual microphone's host process. It puts "Vireocast Virtual Microphone" into
// the sound server and plays the device's ring into it while some program records.
//
// vc::microphone::Lease starts it. It is a process of its own so that it can remove the microphone again
// however the application ends. A program that still records then would be moved to a real microphone, and
// stay there, so the virtual one goes with its last recorder. Until then it is silent.
#include "apo/microphone/endpoint.h"
#include "apo/microphone/lease.h"
#include "apo/qrnvirtualmicapo/playback.h"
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
    explicit Host(std::string_view device) : lease_(vc::Channel::join(leaseName(device))), ring_(device) {}

    bool run()
    {
        if (!ring_ || !lease_) return false;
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

    // Returns when the microphone is no longer wanted, or the server fails.
    void serve(Connection& server, Endpoint& endpoint)
    {
        if (!server.isReady()) return report("waiting for a sound server");
        std::optional<Playback> playback;
        bool isLeased = true;
        while (!isTerminated() && server.isReady()) {
            const bool leaseChanged = isLeased != lease_.hasOthers();
            if (leaseChanged) isLeased = !isLeased;
            if (server.takeChange() || leaseChanged || (playback && !playback->isReady())) {
                if (!isLeased && !endpoint.isOpen()) break;
                if (!isLeased) releaseOutput();
                if (!endpoint.setUp()) {
                    report("the sound server refuses the microphone");
                    break;
                }
                if (!isLeased || !endpoint.isCaptured()) {
                    ring_.stop();
                    playback.reset();
                } else if (!playback || !playback->isReady()) {
                    if (!playback.emplace(server).isReady()) break;
                    ring_.start();
                }
            }
            if (Block block; playback && ring_.read(block, 20ms)) {
                server.dispatch(0ms); // the queue may have run empty
                playback->write(block);
            }
            server.dispatch(playback ? 0ms : 100ms);
        }
        ring_.stop();
    }

    const vc::Channel lease_;
    RingReader ring_;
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
    return instance && Host(argv[1]).run() ? 0 : 1;
}
