#include "apo/microphone/endpoint.h"
#include "apo/qrnvirtualmicapo/player.h"
#include "platform/descriptor.h"
#include <fcntl.h>
#include <unistd.h>

namespace vc::microphone {
namespace {

using namespace std::chrono_literals;

// PulseAudio passes on what the pipe holds at once, so the audio is written at the pace of the clock.
class PulsePlayer : public Player {
public:
    PulsePlayer(Feed& feed, Descriptor pipe)
        : feed_(feed), pipe_(std::move(pipe)), thread_([this](const std::stop_token& stop) { run(stop); })
    {
    }

private:
    void run(const std::stop_token& stop)
    {
        Block block;
        while (read(pipe_.get(), block.data(), sizeof block) > 0) continue; // what the last recording left
        for (auto time = std::chrono::steady_clock::now(); !stop.stop_requested();
             std::this_thread::sleep_until(time += 10ms)) {
            feed_.read(block);
            std::ignore = write(pipe_.get(), block.data(), sizeof block);
        }
    }

    Feed& feed_;
    const Descriptor pipe_;
    std::jthread thread_;
};

} // namespace

std::unique_ptr<Player> createPulsePlayer(Feed& feed)
{
    Descriptor pipe(open(Endpoint::pipe().c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC));
    // What the server does not take soon would stay late.
    if (!pipe || fcntl(pipe.get(), F_SETPIPE_SZ, 4 * sizeof(Block)) < 0) return nullptr;
    return std::make_unique<PulsePlayer>(feed, std::move(pipe));
}

} // namespace vc::microphone
