// VireocastCameraHost offers the virtual camera through PipeWire and v4l2loopback. The application starts it,
// and it stays afterwards so that other programs can still choose the camera, which starts the application.
// It ends with the user's session, or when neither of the two is available.
#include "filters/QorvSource/name.h"
#include "loopback.h"
#include "pipewirenode.h"
#include "platform/log/log.h"
#include <csignal>

using namespace vc::virtualcamera;
using namespace std::chrono_literals;

namespace {

using Clock = std::chrono::steady_clock;

constexpr auto updateInterval = 200ms;
constexpr auto retryInterval = 2s;
constexpr auto restartTime = 10s; // how long to wait for a front end that went away

class Host {
public:
    Host(pw_loop* loop, HostRegistration& registration) : loop_(loop), registration_(registration) {}

    // Returns false when the process should end.
    bool update()
    {
        const Clock::time_point now = Clock::now();
        registration_.serve([&] { return rename(); });
        // Lists of cameras do not follow a change of properties, so the node is replaced once it is unused.
        if (node_ && (!node_->isConnected() || (node_->name() != name_ && !node_->isCapturing())))
            node_.reset();
        if (loopback_ && !loopback_->update()) loopback_.reset();
        if (now >= nextRetry_) {
            nextRetry_ = now + retryInterval;
            if (node_)
                node_->updateSizes();
            else
                node_ = PipeWireNode::create(loop_, name_);
            if (loopback_ && loopback_->isOutdated()) loopback_.reset();
            if (!loopback_) loopback_ = LoopbackWriter::create(name_);
        }
        if (node_ || loopback_) giveUp_ = now + restartTime;
        std::error_code ignored;
        return now < giveUp_ && std::filesystem::exists(runtimeFolder_, ignored);
    }

private:
    bool rename()
    {
        name_ = displayName();
        if (!node_ || node_->isCapturing() || node_->name() == name_) return true;
        node_.reset();
        node_ = PipeWireNode::create(loop_, name_);
        return node_ != nullptr;
    }

    pw_loop* const loop_;
    HostRegistration& registration_;
    const std::filesystem::path runtimeFolder_ = vc::paths::runtime();
    std::string name_ = displayName();
    std::unique_ptr<PipeWireNode> node_;
    std::unique_ptr<LoopbackWriter> loopback_;
    Clock::time_point nextRetry_, giveUp_;
};

std::atomic<bool> terminated = false;

void run(HostRegistration& registration)
{
    const std::unique_ptr<pw_loop, decltype(&pw_loop_destroy)> loop(pw_loop_new(nullptr), pw_loop_destroy);
    if (!loop) throw std::runtime_error("PipeWire's support library is missing");
    pw_loop_enter(loop.get());
    for (Host host(loop.get(), registration); !terminated && host.update();)
        for (const auto next = Clock::now() + updateInterval; Clock::now() < next;)
            pw_loop_iterate(loop.get(), int(std::max<long>((next - Clock::now()) / 1ms + 1, 0)));
    pw_loop_leave(loop.get());
}

} // namespace

int main()
try {
    HostRegistration registration;
    if (!registration) return errno == EBUSY ? 0 : 1;
    for (const int number : {SIGINT, SIGTERM}) std::signal(number, [](int) { terminated = true; });
    vc::log::start({.root = vc::paths::state() / "VireocastCameraHost", .prefix = "CameraHostLog"});
    pw_init(nullptr, nullptr);
    run(registration);
    pw_deinit();
    vc::log::stop();
    return 0;
} catch (const std::exception& error) {
    VC_LOG(Error, "%s", error.what());
    vc::log::stop();
    return 1;
}
