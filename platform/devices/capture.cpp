#include "platform/devices/capture.h"
#include <algorithm>
#include <cerrno>
#include <climits>
#include <condition_variable>
#include <cstdio>
#include <cstdlib>
#include <dirent.h>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <linux/videodev2.h>
#include <mutex>
#include <set>
#include <sys/ioctl.h>
#include <unistd.h>

namespace vc::devices {
namespace {

std::string realPath(const std::string& path)
{
    char buffer[PATH_MAX];
    return realpath(path.c_str(), buffer) ? buffer : "";
}

std::string pathOf(const CaptureNode& capture)
{
    const Hardware& hardware = capture.hardware;
    char product[80] = "";
    if (hardware.transport == Transport::Usb)
        std::snprintf(product, sizeof product, "usb#vid_%04x&pid_%04x", hardware.vendor, hardware.product);
    else if (hardware.transport == Transport::Pci)
        std::snprintf(product, sizeof product, "pci#ven_%04x&dev_%04x&subsys_%08x", hardware.vendor,
                      hardware.product, hardware.subsystem);
    else
        return capture.node;
    return std::string("\\\\?\\") + product + "#" + capture.unique + "#" + capture.node;
}

// The part that stays when the device is plugged in again.
std::string identityOf(const std::string& path)
{
    return path.substr(0, path.rfind('#'));
}

// The cameras that this process probes or has reserved. A probe acquires the camera briefly, so it must not
// overlap with another probe or with starting it.
struct Own {
    std::mutex lock;
    std::condition_variable changed;
    std::set<std::string> tried, reserved; // nodes
};

Own& own()
{
    static Own* const instance = new Own; // a thread may still use it when the process ends
    return *instance;
}

Start start(const std::string& node)
{
    const int camera = open(node.c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC);
    if (camera < 0) return errno == EBUSY ? Start::Busy : Start::Fails;
    v4l2_format format{};
    format.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    v4l2_requestbuffers buffers{};
    buffers.count = 1;
    buffers.type = format.type;
    buffers.memory = V4L2_MEMORY_MMAP;
    const bool works = ioctl(camera, VIDIOC_G_FMT, &format) == 0 &&
                       ioctl(camera, VIDIOC_S_FMT, &format) == 0 &&
                       ioctl(camera, VIDIOC_REQBUFS, &buffers) == 0;
    const Start result = works ? Start::Works : errno == EBUSY ? Start::Busy : Start::Fails;
    close(camera); // also frees the buffers
    return result;
}

Start tryToStart(const std::string& node, bool reserve)
{
    Own& mine = own();
    std::unique_lock guard(mine.lock);
    mine.changed.wait(guard, [&] { return !mine.tried.contains(node); });
    if (mine.reserved.contains(node)) return Start::Busy;
    mine.tried.insert(node);
    guard.unlock();
    const Start result = start(node);
    guard.lock();
    mine.tried.erase(node);
    if (reserve && result != Start::Busy) mine.reserved.insert(node);
    mine.changed.notify_all();
    return result;
}

// A laptop's camera and its infrared sensor are two functions of one USB device, and the kernel counts the
// nodes of each from 0. From the second function on its number belongs to the identity; empty for the first.
std::string laterFunction(const std::string& interface)
{
    const std::size_t slash = interface.rfind('/');
    const std::string name = interface.substr(slash + 1), folder = interface.substr(0, slash);
    const auto hasEarlierCamera = [&](const std::filesystem::directory_entry& other) {
        const std::string otherName = other.path().filename();
        // Of 1-2:1.0 and 1-2:1.2 the shorter one, or else the smaller one, is the earlier.
        return otherName.find(':') != otherName.npos &&
               std::pair(otherName.size(), otherName) < std::pair(name.size(), name) &&
               std::filesystem::exists(other.path() / "video4linux");
    };
    std::error_code none;
    const std::filesystem::directory_iterator siblings(folder, none);
    const bool isLater = std::any_of(begin(siblings), std::filesystem::end(siblings), hasEarlierCamera);
    return isLater ? "&" + name.substr(name.rfind(':') + 1) : "";
}

} // namespace

std::optional<CaptureNode> captureNode(const std::string& node, const std::string& sysfs)
{
    const std::string name = node.substr(node.rfind('/') + 1), folder = sysfs + "/class/video4linux/" + name;
    if (!name.starts_with("video") || access(folder.c_str(), F_OK)) return std::nullopt;
    CaptureNode capture{.node = node,
                        .path = {},
                        .index = 0,
                        .hardware = findHardware(realPath(folder + "/device")),
                        .unique = {}};
    std::ifstream(folder + "/index") >> capture.index;
    capture.unique = capture.hardware.transport == Transport::Unknown ? name : capture.hardware.unique;
    if (capture.hardware.transport == Transport::Usb)
        capture.unique += laterFunction(realPath(folder + "/device"));
    if (capture.index > 0) capture.unique += "&" + std::to_string(capture.index);
    capture.path = pathOf(capture);
    return capture;
}

std::vector<CaptureNode> captureNodes(const std::string& sysfs)
{
    std::vector<CaptureNode> nodes;
    const std::unique_ptr<DIR, int (*)(DIR*)> entries(opendir((sysfs + "/class/video4linux").c_str()),
                                                      [](DIR* dir) { return closedir(dir); });
    while (const dirent* entry = entries ? readdir(entries.get()) : nullptr)
        if (auto capture = captureNode(std::string("/dev/") + entry->d_name, sysfs))
            nodes.push_back(*capture);
    // By number: video9 before video10.
    std::sort(nodes.begin(), nodes.end(), [](const CaptureNode& a, const CaptureNode& b) {
        return std::pair(a.node.size(), a.node) < std::pair(b.node.size(), b.node);
    });
    return nodes;
}

std::optional<std::string> findCaptureNode(const std::string& path)
{
    std::optional<std::string> other;
    for (const CaptureNode& candidate : captureNodes()) {
        if (candidate.path == path) return candidate.node;
        if (!other && identityOf(candidate.path) == identityOf(path) && path.starts_with("\\\\?\\"))
            other = candidate.node;
    }
    return other;
}

Start tryToStart(const std::string& node)
{
    return tryToStart(node, false);
}

std::shared_ptr<void> reserve(const std::string& node)
{
    if (tryToStart(node, true) == Start::Busy) return nullptr;
    return {new std::string(node), [](std::string* node) {
                const std::lock_guard guard(own().lock);
                own().reserved.erase(*node);
                delete node;
            }};
}

} // namespace vc::devices
