// The USB or PCI device behind a camera node or a sound card, read from sysfs.
//
// sysfs forgets a device before its removal is reported: query it on arrival and keep the result.
#pragma once
#include "platform/api.h"
#include <cstdint>
#include <string>

namespace vc::devices {

enum class Transport { Unknown = 0, Usb = 1, Virtual = 3, Pci = 4 };

struct Hardware {
    Transport transport = Transport::Unknown;
    int vendor = 0, product = 0;
    std::uint32_t subsystem = 0; // PCI only: subsystem id in the upper half, its vendor in the lower
    // The serial number or, where there is none, the port: the same each time it is plugged in there. Without
    // blanks, "#" and "&".
    std::string unique;
    std::string folder; // in sysfs
};

// The nearest device at or above a folder of sysfs, such as that of an interface.
VC_API Hardware findHardware(std::string folder);

struct UsbFacts {
    std::string release; // "0.1.0.5" for a device that reports 0x0105
    int speed = 0;       // 2 full, 3 high, 4 super, 5 super plus and above; 0 unknown
};
VC_API UsbFacts usbFacts(const Hardware& device);

// The PCI Express link of a device or of its USB controller; 0 where there is none.
struct PciLink {
    int speed = 0, width = 0, maxSpeed = 0, maxWidth = 0; // speed: the generation, 3 for 8 GT/s
};
VC_API PciLink pciLink(const Hardware& device);

} // namespace vc::devices
