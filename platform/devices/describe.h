// A uniform description of cameras, microphones and speakers, combining GStreamer's "v4l2deviceprovider",
// "mfdeviceprovider" and "pulsedeviceprovider" with sysfs and the sound server.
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
    std::string api; // "v4l2", "mediafoundation" (another program's virtual camera) or "pulse"
    // For a camera see capture.h. A microphone has "INTERFACE&&ENDPOINT", a speaker its endpoint.
    std::string path;
    // The same for all interfaces of one physical device, each time it is plugged in at that port, or at any
    // port if it has a serial number.
    std::string uniqueId;
    // The same for this interface alone.
    std::string interfaceId;
    Hardware hardware;
    SoundFormat format; // audio only; the provider reports a camera's formats
};

// Returns nothing for a speaker's monitor source, or for a device that is already gone.
VC_API std::optional<Description> describe(const ReportedDevice& device);

// The PipeWire node of a camera's path; nothing unless it is another program's virtual camera.
VC_API std::optional<std::string> virtualCameraNode(std::string_view path);

} // namespace vc::devices
