#include "platform/devices/describe.h"
#include "platform/devices/capture.h"
#include <climits>
#include <cstdio>
#include <cstdlib>

namespace vc::devices {
namespace {

constexpr std::string_view virtualCameraPrefix = "pipewire:";

std::string property(const ReportedDevice& device, const char* name)
{
    const auto found = device.properties.find(name);
    return found == device.properties.end() ? "" : found->second;
}

Hardware soundCard(const ReportedDevice& device)
{
    const std::string path = property(device, "sysfs.path"), card = property(device, "alsa.card");
    if (!path.empty()) return findHardware("/sys" + path);
    if (card.empty()) return {};
    char folder[PATH_MAX]; // the card's folder is a link
    return realpath(("/sys/class/sound/card" + card).c_str(), folder) ? findHardware(folder) : Hardware{};
}

Description describeVirtualCamera(const ReportedDevice& device)
{
    Hardware hardware;
    hardware.transport = Transport::Virtual;
    return {.api = "mediafoundation",
            .path = std::string(virtualCameraPrefix) + device.endpoint,
            .uniqueId = device.endpoint,
            .interfaceId = device.endpoint,
            .hardware = hardware,
            .format = {}};
}

// The application recognizes a USB product by this text in its path.
std::string productPrefix(const Hardware& hardware)
{
    char text[32] = "";
    if (hardware.transport == Transport::Usb)
        std::snprintf(text, sizeof text, "usb#vid_%04x&pid_%04x#", hardware.vendor, hardware.product);
    return text;
}

std::optional<Description> describeCamera(const ReportedDevice& device)
{
    if (property(device, "device.api") == "mediafoundation") return describeVirtualCamera(device);
    const auto node = captureNode(device.endpoint);
    if (!node) return std::nullopt;
    const bool known = node->hardware.transport != Transport::Unknown;
    return Description{.api = "v4l2",
                       .path = node->path,
                       .uniqueId = known ? node->hardware.unique : node->unique,
                       .interfaceId = node->unique,
                       .hardware = node->hardware,
                       .format = {}};
}

std::optional<Description> describeMicrophone(const ReportedDevice& device)
{
    const auto format = SoundServer::instance().formatOf(SoundKind::Source, device.endpoint);
    if (property(device, "device.class") == "monitor" || !format) return std::nullopt;
    Description result{.api = "pulse",
                       .path = {},
                       .uniqueId = device.displayName,
                       .interfaceId = device.endpoint,
                       .hardware = soundCard(device),
                       .format = *format};
    if (result.hardware.transport != Transport::Unknown) result.uniqueId = result.hardware.unique;
    // The server numbers identical USB devices in order of arrival; the port is stable.
    if (result.hardware.transport == Transport::Usb)
        result.interfaceId = result.uniqueId + ":" + property(device, "device.profile.name");
    result.path = productPrefix(result.hardware) + result.interfaceId + "&&" + device.endpoint;
    return result;
}

std::optional<Description> describeSpeaker(const ReportedDevice& device)
{
    const auto format = SoundServer::instance().formatOf(SoundKind::Sink, device.endpoint);
    if (!format) return std::nullopt;
    return Description{.api = "pulse",
                       .path = device.endpoint,
                       .uniqueId = {},
                       .interfaceId = device.endpoint,
                       .hardware = {},
                       .format = *format};
}

} // namespace

std::optional<Description> describe(const ReportedDevice& device)
{
    switch (device.kind) {
    case DeviceKind::Camera:
        return describeCamera(device);
    case DeviceKind::Microphone:
        return describeMicrophone(device);
    case DeviceKind::Speaker:
        return describeSpeaker(device);
    }
    return std::nullopt;
}

std::optional<std::string> virtualCameraNode(std::string_view path)
{
    if (!path.starts_with(virtualCameraPrefix)) return std::nullopt;
    return std::string(path.substr(virtualCameraPrefix.size()));
}

} // namespace vc::devices
