#include "apo/microphone/lease.h"
#include "platform/log/log.h"
#include "platform/paths/paths.h"
#include "platform/process/process.h"
#include <utility>

namespace vc::microphone {
namespace {

constexpr auto checkInterval = std::chrono::seconds(1);

} // namespace

std::string leaseName(std::string_view device)
{
    return "VirtualMicrophoneLease_" + std::string(device);
}

bool isHostRunning()
{
    return Channel::join(hostChannel).hasOwner();
}

Lease::Lease(std::string device) : device_(std::move(device))
{
    thread_.post([this] { superviseHost(); });
}

// A host that is just leaving is replaced at the next check.
void Lease::superviseHost()
{
    if (!channel_) channel_ = Channel::share(leaseName(device_), 0);
    const bool running =
        channel_ &&
        (isHostRunning() || process::startDetached({paths::program() / "qrnvirtualmicapo", device_}));
    if (!running && !std::exchange(failureLogged_, true))
        VC_LOG(Error, "Cannot start the virtual microphone's host process");
    thread_.post([this] { superviseHost(); }, checkInterval);
}

} // namespace vc::microphone
