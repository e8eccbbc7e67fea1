#include "platform/devices/hardware.h"
#include "platform/files/files.h"
#include "platform/settings/settings.h"
#include <algorithm>
#include <charconv>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <mutex>
#include <set>

namespace vc::devices {

using files::firstLine;

namespace {

std::uint32_t readHex(const std::string& file)
{
    return static_cast<std::uint32_t>(std::strtoul(firstLine(file).c_str(), nullptr, 16));
}

// The number that the file begins with, independent of the locale; 0 when there is none.
double readNumber(const std::string& file)
{
    const std::string line = firstLine(file);
    double number = 0;
    std::from_chars(line.data(), line.data() + line.size(), number);
    return number;
}

std::string parentOf(const std::string& folder)
{
    return folder.substr(0, folder.rfind('/'));
}

// A serial number is untrusted; it must not contain the separators of paths and keys.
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

// "0000:00:14.0-ss3" for 1-3. Bus numbers depend on enumeration order, whereas the controller's address is
// stable. Its SuperSpeed and high-speed buses number their ports independently.
std::string portOf(const std::string& device)
{
    std::string bus = device;
    while (bus.size() > 1 && !nameOf(bus).starts_with("usb")) bus = parentOf(bus);
    std::string port = nameOf(device);
    if (bus.size() <= 1) return port;
    const bool fast = std::atoi(firstLine(bus + "/speed").c_str()) >= 5000;
    return nameOf(parentOf(bus)) + (fast ? "-ss" : "-") + port.substr(port.find('-') + 1);
}

int linkGeneration(const std::string& file) // "8.0 GT/s PCIe"
{
    static constexpr double speeds[] = {2.5, 5, 8, 16, 32, 64};
    const double speed = readNumber(file);
    const auto* const found = std::find(std::begin(speeds), std::end(speeds), speed);
    return found == std::end(speeds) ? 0 : static_cast<int>(found - speeds) + 1;
}

// Some makers give all their devices the same serial number. It identifies one of them, and the others are
// identified by their port. Both are stored, because they may be plugged in again in another order, or while
// no program runs.
bool isSerialTaken(const std::string& folder)
{
    const auto identity = [](const std::string& device) {
        return firstLine(device + "/idVendor") + ' ' + firstLine(device + "/idProduct") + ' ' +
               firstLine(device + "/serial");
    };
    const std::string own = identity(folder), port = portOf(folder);
    settings::Store& store = settings::store("Devices");
    const std::string group = "SerialNumbers/" + settings::segment(own), ownerKey = group + "/Owner",
                      othersKey = group + "/Others"; // ports

    static std::mutex lock;
    const std::lock_guard guard(lock);
    settings::List others = store.get(othersKey, settings::List());
    const auto isOther = [&](const std::string& port) { return std::ranges::count(others, port) > 0; };
    if (isOther(port)) return true;
    std::set<std::string> connected{port};
    std::error_code error;
    for (const auto& entry : std::filesystem::directory_iterator("/sys/bus/usb/devices", error))
        if (identity(entry.path()) == own) connected.insert(portOf(std::filesystem::canonical(entry, error)));
    std::string owner = store.get(ownerKey, "");
    if (!connected.contains(owner))
        store.set(ownerKey, owner = *std::ranges::find_if_not(connected, isOther));
    if (owner == port) return false;
    // An empty port is that of a device that has moved here. The owner may come to use it.
    const auto left =
        std::ranges::find_if_not(others, [&](const std::string& other) { return connected.contains(other); });
    if (left == others.end())
        others.push_back(port);
    else
        *left = port;
    store.set(othersKey, others);
    return true;
}

} // namespace

Hardware findHardware(std::string folder)
{
    for (; folder.size() > 1; folder = parentOf(folder)) {
        if (std::ifstream(folder + "/idProduct")) {
            const std::string serial = plain(firstLine(folder + "/serial"));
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
    const std::string release = firstLine(device.folder + "/bcdDevice");
    for (const char digit : release)
        facts.release += (facts.release.empty() ? "" : ".") +
                         std::to_string(std::strtol(std::string(1, digit).c_str(), nullptr, 16));
    const double megabits = readNumber(device.folder + "/speed");
    facts.speed = megabits >= 10000 ? 5 : megabits >= 5000 ? 4 : megabits >= 480 ? 3 : megabits > 0 ? 2 : 0;
    return facts;
}

PciLink pciLink(const Hardware& device)
{
    for (std::string folder = device.folder; folder.size() > 1; folder = parentOf(folder))
        if (std::ifstream(folder + "/current_link_speed"))
            return {.speed = linkGeneration(folder + "/current_link_speed"),
                    .width = std::atoi(firstLine(folder + "/current_link_width").c_str()),
                    .maxSpeed = linkGeneration(folder + "/max_link_speed"),
                    .maxWidth = std::atoi(firstLine(folder + "/max_link_width").c_str())};
    return {};
}

} // namespace vc::devices
