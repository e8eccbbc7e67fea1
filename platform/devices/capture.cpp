#include "platform/devices/capture.h"
#include <algorithm>
#include <climits>
#include <cstdlib>
#include <dirent.h>
#include <fstream>
#include <memory>

namespace vc::devices {
namespace {

std::string readLine(const std::string& file)
{
    std::string line;
    std::ifstream stream(file);
    std::getline(stream, line);
    return line;
}

std::string baseName(const std::string& path)
{
    return path.substr(path.rfind('/') + 1);
}

// sysfs writes PCI ids as 0x1234.
std::string pciId(const std::string& file)
{
    const std::string id = readLine(file);
    return id.starts_with("0x") ? id.substr(2) : id;
}

// A serial number comes from the device; it must not break the path into other parts.
std::string plain(std::string text)
{
    std::replace_if(
        text.begin(), text.end(), [](char c) { return c <= ' ' || c > '~' || c == '#' || c == '&'; }, '_');
    return text;
}

// "usb#vid_…&pid_…#serial" for the first USB or PCI device at or above a folder of sysfs.
std::string identify(std::string folder)
{
    for (; folder.size() > 1; folder.resize(folder.rfind('/'))) {
        const std::string product = readLine(folder + "/idProduct");
        if (!product.empty()) {
            const std::string serial = readLine(folder + "/serial");
            return "usb#vid_" + readLine(folder + "/idVendor") + "&pid_" + product + "#" +
                   plain(serial.empty() ? baseName(folder) : serial);
        }
        const std::string subsystem = pciId(folder + "/subsystem_device");
        if (!subsystem.empty())
            return "pci#ven_" + pciId(folder + "/vendor") + "&dev_" + pciId(folder + "/device") + "&subsys_" +
                   subsystem + pciId(folder + "/subsystem_vendor") + "#" + baseName(folder);
    }
    return {};
}

std::string realPath(const std::string& path)
{
    char buffer[PATH_MAX];
    return realpath(path.c_str(), buffer) ? buffer : "";
}

// The part that stays when the device is plugged in again.
std::string identityOf(const std::string& path)
{
    return path.substr(0, path.rfind('#'));
}

} // namespace

std::vector<CaptureNode> captureNodes(const std::string& sysfs)
{
    const std::string folder = sysfs + "/class/video4linux/";
    std::vector<CaptureNode> nodes;
    const std::unique_ptr<DIR, int (*)(DIR*)> entries(opendir(folder.c_str()),
                                                      [](DIR* dir) { return closedir(dir); });
    while (const dirent* entry = entries ? readdir(entries.get()) : nullptr) {
        const std::string name = entry->d_name, node = "/dev/" + name;
        if (!name.starts_with("video")) continue;
        const std::string identity = identify(realPath(folder + name + "/device"));
        if (identity.empty()) continue;
        const int index = std::atoi(readLine(folder + name + "/index").c_str());
        nodes.push_back({node, "\\\\?\\" + identity + "#" + node, index});
    }
    // By number: video9 before video10.
    std::sort(nodes.begin(), nodes.end(), [](const CaptureNode& a, const CaptureNode& b) {
        return std::pair(a.node.size(), a.node) < std::pair(b.node.size(), b.node);
    });
    return nodes;
}

std::optional<std::string> findCaptureNode(const std::string& path)
{
    std::optional<CaptureNode> best;
    for (const CaptureNode& candidate : captureNodes()) {
        if (candidate.path == path) return candidate.node;
        if (identityOf(candidate.path) != identityOf(path)) continue;
        if (!best || candidate.index < best->index) best = candidate;
    }
    return best ? std::optional(best->node) : std::nullopt;
}

} // namespace vc::devices
