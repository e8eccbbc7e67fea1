#include "VideoDeviceStateProbe.h"
#include "platform/devices/capture.h"
#include "platform/files/files.h"
#include "platform/process/process.h"
#include "platform/settings/settings.h"
#include "platform/text/text.h"
#include <algorithm>
#include <unistd.h>

namespace {

using vc::devices::Start;

constexpr size_t textSize = 260;

void write(char* buffer, const std::string& text)
{
    if (!buffer) return;
    const std::string_view shortened = vc::text::truncated(text, textSize - 1);
    std::memcpy(buffer, shortened.data(), shortened.size());
    buffer[shortened.size()] = 0;
}

std::string root(const char* setting, const char* otherwise)
{
    return vc::settings::store().get(std::string("VideoDeviceStateProbe/") + setting, otherwise);
}

class CVideoDeviceStateProbe {
public:
    int refresh()
    {
        const std::string sysfs = root("Sysfs", "/sys"), dev = root("Dev", "/dev");
        m_devices.clear();
        for (const vc::devices::CaptureNode& found : vc::devices::captureNodes(sysfs)) {
            if (found.index != 0 || found.path.find("vid_3a9f") == std::string::npos) continue;
            const std::string node = found.node.substr(found.node.rfind('/'));
            m_devices.push_back({.name = vc::files::firstLine(sysfs + "/class/video4linux" + node + "/name"),
                                 .path = found.path,
                                 .node = dev + node});
        }
        return int(m_devices.size());
    }

    bool describe(int index, char* name, char* path) const
    {
        if (!has(index)) return false;
        write(name, m_devices[size_t(index)].name);
        write(path, m_devices[size_t(index)].path);
        return true;
    }

    bool occupied(int index, char* packages, char* program) const
    {
        if (!has(index)) return false;
        const std::string& node = m_devices[size_t(index)].node;
        const Start start = vc::devices::tryToStart(node);
        // Scan afterwards, when the process that made it busy is certain to be listed.
        std::vector<int> holders = vc::process::holders(node);
        const bool heldHere = std::erase(holders, getpid()) > 0;
        // Vireocast may only have the controls of a camera open that another program shows.
        std::ranges::stable_partition(holders, [](int id) { return vc::process::name(id) != "Vireocast"; });
        // Busy without a visible holder: another user's process, unless this one is streaming.
        if (start == Start::Works || (holders.empty() && (start == Start::Fails || heldHere))) return false;

        std::string names;
        for (const int holder : holders)
            if (const std::string package = vc::process::package(holder); !package.empty())
                names += (names.empty() ? "" : "#") + package;
        write(packages, names);
        write(program, holders.empty() ? "" : vc::process::name(holders.front()));
        return true;
    }

private:
    struct Device {
        std::string name, path, node;
    };
    bool has(int index) const { return index >= 0 && size_t(index) < m_devices.size(); }

    std::vector<Device> m_devices;
};

// Several cameras can fail at once, each on a thread of its own.
std::mutex s_mutex;
std::unique_ptr<CVideoDeviceStateProbe> s_probe;

} // namespace

bool initializeVideoDeviceChecker()
{
    const std::lock_guard guard(s_mutex);
    if (!s_probe) s_probe = std::make_unique<CVideoDeviceStateProbe>();
    return true;
}

bool unInitializeVideoDeviceChecker()
{
    const std::lock_guard guard(s_mutex);
    s_probe.reset();
    return true;
}

int getDeviceCount()
{
    const std::lock_guard guard(s_mutex);
    return s_probe ? s_probe->refresh() : 0;
}

bool getDeviceNameByIndex(int index, char name[260], char path[260])
{
    const std::lock_guard guard(s_mutex);
    return s_probe && s_probe->describe(index, name, path);
}

bool isDeviceOccupied(int index, char packages[260], char program[260])
{
    const std::lock_guard guard(s_mutex);
    return s_probe && s_probe->occupied(index, packages, program);
}
