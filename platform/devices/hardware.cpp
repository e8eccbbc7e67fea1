#include "platform/devices/hardware.h"
#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>

namespace vc::devices {
namespace {

std::string readLine(const std::string& file)
{
    std::string line;
    std::ifstream stream(file);
    std::getline(stream, line);
    return line;
}

std::uint32_t readHex(const std::string& file)
{
    return static_cast<std::uint32_t>(std::strtoul(readLine(file).c_str(), nullptr, 16));
}

std::string parentOf(const std::string& folder)
{
    return folder.substr(0, folder.rfind('/'));
}

// A serial number comes from the device; it must not break paths and keys into other parts.
std::string plain(std::string text)
{
    std::replace_if(
        text.begin(), text.end(), [](char c) { return c <= ' ' || c > '~' || c == '#' || c == '&'; }, '_');
    return text;
}

std::string nameOf(const std::string& folder)
{
    return folder.substr(folder.rfind('/') + 1);
}

// "0000:00:14.0-ss3" for 1-3. The number of a bus depends on the order in which the system found its
// controllers; the address of the controller stays. Its fast and its slow bus number their ports each for
// itself.
std::string portOf(const std::string& device)
{
    std::string bus = device;
    while (bus.size() > 1 && !nameOf(bus).starts_with("usb")) bus = parentOf(bus);
    std::string port = nameOf(device);
    if (bus.size() <= 1) return port;
    const bool fast = std::atoi(readLine(bus + "/speed").c_str()) >= 5000;
    return nameOf(parentOf(bus)) + (fast ? "-ss" : "-") + port.substr(port.find('-') + 1);
}

int linkGeneration(const std::string& file) // "8.0 GT/s PCIe"
{
    static constexpr double speeds[] = {2.5, 5, 8, 16, 32, 64};
    const double speed = std::strtod(readLine(file).c_str(), nullptr);
    const auto* const found = std::find(std::begin(speeds), std::end(speeds), speed);
    return found == std::end(speeds) ? 0 : static_cast<int>(found - speeds) + 1;
}

// Some makers give all their devices the same serial number. It then belongs to the one that came first.
bool isSerialTaken(const std::string& folder)
{
    const auto identity = [](const std::string& device) {
        return readLine(device + "/idVendor") + readLine(device + "/idProduct") +
               readLine(device + "/serial");
    };
    const auto order = [](const std::string& device) {
        return std::pair(std::atoi(readLine(device + "/busnum").c_str()),
                         std::atoi(readLine(device + "/devnum").c_str()));
    };
    std::error_code error;
    for (const auto& device : std::filesystem::directory_iterator("/sys/bus/usb/devices", error))
        if (order(device.path()) < order(folder) && identity(device.path()) == identity(folder)) return true;
    return false;
}

} // namespace

Hardware findHardware(std::string folder)
{
    for (; folder.size() > 1; folder = parentOf(folder)) {
        if (std::ifstream(folder + "/idProduct")) {
            const std::string serial = plain(readLine(folder + "/serial"));
            return {.transport = Transport::Usb,
                    .vendor = static_cast<int>(readHex(folder + "/idVendor")),
                    .product = static_cast<int>(readHex(folder + "/idProduct")),
                    .unique = serial.empty() || isSerialTaken(folder) ? portOf(folder) : serial,
                    .folder = folder};
        }
        if (std::ifstream(folder + "/subsystem_device"))
            return {.transport = Transport::Pci,
                    .vendor = static_cast<int>(readHex(folder + "/vendor")),
                    .product = static_cast<int>(readHex(folder + "/device")),
                    .subsystem =
                        readHex(folder + "/subsystem_device") << 16 | readHex(folder + "/subsystem_vendor"),
                    .unique = nameOf(folder),
                    .folder = folder};
    }
    return {};
}

UsbFacts usbFacts(const Hardware& device)
{
    UsbFacts facts;
    if (device.transport != Transport::Usb) return facts;
    const std::string release = readLine(device.folder + "/bcdDevice");
    for (const char digit : release)
        facts.release += (facts.release.empty() ? "" : ".") +
                         std::to_string(std::strtol(std::string(1, digit).c_str(), nullptr, 16));
    const double megabits = std::strtod(readLine(device.folder + "/speed").c_str(), nullptr);
    facts.speed = megabits >= 10000 ? 5 : megabits >= 5000 ? 4 : megabits >= 480 ? 3 : megabits > 0 ? 2 : 0;
    return facts;
}

PciLink pciLink(const Hardware& device)
{
    for (std::string folder = device.folder; folder.size() > 1; folder = parentOf(folder))
        if (std::ifstream(folder + "/current_link_speed"))
            return {.speed = linkGeneration(folder + "/current_link_speed"),
                    .width = std::atoi(readLine(folder + "/current_link_width").c_str()),
                    .maxSpeed = linkGeneration(folder + "/max_link_speed"),
                    .maxWidth = std::atoi(readLine(folder + "/max_link_width").c_str())};
    return {};
}

} // namespace vc::devices
