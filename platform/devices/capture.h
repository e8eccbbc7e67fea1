// Capture devices by the path text that the suite hands around. It names the product and, by serial number
// or port, the one device, and ends with the node as it was when the path was made:
//
//     \\?\usb#vid_3a9f&pid_…#SER123#/dev/video0
//     \\?\pci#ven_…&dev_…&subsys_…#0000:03:00.0#/dev/video0
//
// Plugged in again, the device may get another node; the rest of the path still finds it.
#pragma once
#include "platform/api.h"
#include <optional>
#include <string>
#include <vector>

namespace vc::devices {

struct CaptureNode {
    std::string node; // "/dev/video0"
    std::string path;
    int index = 0; // which node of the device; those behind the first often carry no picture
};

// What sysfs lists now, in the order of the numbers. Nodes that are neither on USB nor on PCI are left out.
VC_API std::vector<CaptureNode> captureNodes(const std::string& sysfs = "/sys");

// The node to open for a device path; none when the device is gone or the text is no such path.
VC_API std::optional<std::string> findCaptureNode(const std::string& path);

} // namespace vc::devices
