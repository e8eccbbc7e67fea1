// Capture devices, identified by the device path that the suite uses. It names the product and, by serial
// number or port, the unit, and ends with the node at the time the path was made:
//
//     \\?\usb#vid_3a9f&pid_…#SER123#/dev/video0
//     \\?\pci#ven_…&dev_…&subsys_…#0000:03:00.0#/dev/video0
//     /dev/video0                                              neither on USB nor on PCI
//
// After replugging, the device may get another node; the rest of the path still finds it.
#pragma once
#include "platform/api.h"
#include "platform/devices/hardware.h"
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace vc::devices {

struct CaptureNode {
    std::string node; // "/dev/video0"
    std::string path;
    int index = 0; // the node's index within the device; later ones often carry only metadata
    Hardware hardware;
    std::string unique; // the device's unique id, plus the index if it is not 0
};

// The nodes currently in sysfs, in numerical order.
VC_API std::vector<CaptureNode> captureNodes(const std::string& sysfs = "/sys");
VC_API std::optional<CaptureNode> captureNode(const std::string& node, const std::string& sysfs = "/sys");

// The modules through which a program offers its video as a camera: v4l2loopback, and DroidCam's own.
inline bool isLoopbackDriver(std::string_view driver)
{
    return driver == "v4l2 loopback" || driver == "Droidcam";
}

// Returns the node for a device path, or nothing when the device is gone or the path is invalid.
VC_API std::optional<std::string> findCaptureNode(const std::string& path);

// Acquires the camera briefly, which succeeds while others only query it or change its controls. Blocks until
// the camera has woken up.
enum class Start { Works, Busy, Fails };
VC_API Start tryToStart(const std::string& node);
// Like tryToStart, but keeps the camera busy for the rest of this process, even before it streams, until the
// returned token is released. Returns null when it is busy.
VC_API std::shared_ptr<void> reserve(const std::string& node);

// Reports when this user gains or loses permission to open a camera. The system grants it to the active
// seat's user, without a hot-plug event. The callback runs on its own thread.
class VC_API AccessWatch {
public:
    explicit AccessWatch(std::function<void()> changed);
    ~AccessWatch(); // waits for a running call

private:
    struct State;
    std::unique_ptr<State> m_state;
};

} // namespace vc::devices
