#include "apo/microphone/lease.h"
#include "apo/microphone/ring.h"
#include "platform/log/log.h"
#include "platform/paths/paths.h"
#include "platform/process/process.h"
#include <utility>

namespace vc::microphone {
namespace {

constexpr auto checkInterval = std::chrono::seconds(1);
constexpr int patientStarts = 10; // a busy machine may need several checks until the host runs
constexpr auto watchInterval = std::chrono::milliseconds(100);

} // namespace

std::string leaseName(std::string_view device)
{
    return "VirtualMicrophoneLease_" + std::string(device);
}

bool isHostRunning()
{
    return Channel::join(hostChannel).hasOwner();
}

Lease::Lease(std::string device, Listener listener)
    : device_(std::move(device)), listener_(std::move(listener))
{
    thread_.post([this] { superviseHost(); });
    if (listener_) thread_.post([this] { watchConsumers(); });
}

void Lease::watchConsumers()
{
    if (hasConsumer(device_) != captured_) listener_(captured_ = !captured_);
    thread_.post([this] { watchConsumers(); }, watchInterval);
}

// A host that is just leaving is replaced at the next check.
void Lease::superviseHost()
{
    if (!channel_) channel_ = Channel::share(leaseName(device_), 0);
    const bool running = isHostRunning();
    starts_ = running ? 0 : starts_ + 1;
    const bool failed =
        !channel_ ||
        (!running && !process::startDetached({paths::program() / "qrnvirtualmicapo", device_})) ||
        starts_ > patientStarts;
    if (failed && !std::exchange(failureLogged_, true))
        VC_LOG(Error, "The virtual microphone's host process does not start, or ends at once");
    thread_.post([this] { superviseHost(); }, checkInterval);
}

} // namespace vc::microphone
