// Capture devices by the path text that the suite hands around. It names the product and, by serial number
// or port, the one device, and ends with the node as it was when the path was made:
//
//     \\?\usb#vid_3a9f&pid_…#SER123#/dev/video0
//     \\?\pci#ven_…&dev_…&subsys_…#0000:03:00.0#/dev/video0
//     /dev/video0                                              neither on USB nor on PCI
//
// Plugged in again, the device may get another node; the rest of the path still finds it.
#pragma once
#include "platform/api.h"
#include "platform/devices/hardware.h"
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace vc::devices {

struct CaptureNode {
    std::string node; // "/dev/video0"
    std::string path;
    int index = 0; // which node of the device; those behind the first often carry no picture
    Hardware hardware;
    std::string unique; // of this node: that of the device, and the index behind the first
};

// What sysfs lists now, in the order of the numbers.
VC_API std::vector<CaptureNode> captureNodes(const std::string& sysfs = "/sys");
VC_API std::optional<CaptureNode> captureNode(const std::string& node, const std::string& sysfs = "/sys");

// The node to open for a device path; none when the device is gone or the text is no such path.
VC_API std::optional<std::string> findCaptureNode(const std::string& path);

// Reserves the camera for a moment, which succeeds while others only look at it or change its controls. May
// take as long as the camera takes to wake up.
enum class Start { Works, Busy, Fails };
VC_API Start tryToStart(const std::string& node);
// The same for who will use it: from then on the camera is busy for all others in this process, also as long
// as no picture flows, until the answer is let go. Null when it is busy.
VC_API std::shared_ptr<void> reserve(const std::string& node);

// Tells when this user gains or loses the right to open a camera: the system gives it to whoever sits at the
// screen, and no device comes or goes for that. Called on a thread of its own.
class VC_API AccessWatch {
public:
    explicit AccessWatch(std::function<void()> changed);
    ~AccessWatch(); // waits for a running call

private:
    struct State;
    std::unique_ptr<State> m_state;
};

} // namespace vc::devices
