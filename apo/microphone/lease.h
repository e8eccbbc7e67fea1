// Keeps the virtual microphone in the sound server.
//
//     const vc::microphone::Lease lease(deviceId);
//
// It starts the host process, and starts it again should it die. When the last lease ends, even by kill -9,
// the host removes the microphone and exits. While a program still records, it first waits for that to end,
// or for the next lease. The constructor does not wait for the host.
#pragma once
#include "platform/channel/channel.h"
#include "platform/tasks/queue.h"

namespace vc::microphone {

// The channel that leases of this device hold, and the one that the user's only host owns. A signal on that
// makes the host set up the microphone again.
VC_API std::string leaseName(std::string_view device);
inline constexpr std::string_view hostChannel = "VirtualMicrophoneHost";
VC_API bool isHostRunning();

class VC_API Lease {
public:
    // Called on the lease's thread when the first program starts to record, and when the last one stops.
    using Listener = std::function<void(bool captured)>;
    explicit Lease(std::string device, Listener listener = {});

private:
    void superviseHost();
    void watchConsumers();

    const std::string device_;
    const Listener listener_;
    Channel channel_;
    int starts_ = 0; // since the host was last seen running
    bool failureLogged_ = false, captured_ = false;
    tasks::Queue thread_; // last, so that it is joined first
};

} // namespace vc::microphone
