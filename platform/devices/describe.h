// One description of every camera, microphone and loudspeaker, made from what GStreamer's device providers
// "v4l2deviceprovider" and "pulsedeviceprovider" report and what sysfs and the sound server add.
#pragma once
#include "platform/api.h"
#include "platform/devices/hardware.h"
#include "platform/devices/sound.h"
#include <map>
#include <optional>
#include <string>

namespace vc::devices {

enum class DeviceKind { Camera = 1, Microphone = 2, Speaker = 3 };

struct ReportedDevice {
    DeviceKind kind = DeviceKind::Camera;
    std::string displayName;
    std::string endpoint;                          // the node, or the sound server's name for it
    std::map<std::string, std::string> properties; // as the provider calls them
};

struct Description {
    std::string api; // "v4l2" or "pulse"
    // Of a camera: capture.h. Of a microphone: "INTERFACE&&ENDPOINT"; of a loudspeaker: its endpoint.
    std::string path;
    // The same for all interfaces of one physical device, each time it is plugged in at that port, or at any
    // port if it has a serial number.
    std::string uniqueId;
    // The same for this interface alone.
    std::string interfaceId;
    Hardware hardware;
    SoundFormat format; // of sound; of a camera the provider knows it
};

// None for what is no device of its own (the monitor of a loudspeaker), or has gone already.
VC_API std::optional<Description> describe(const ReportedDevice& device);

} // namespace vc::devices
