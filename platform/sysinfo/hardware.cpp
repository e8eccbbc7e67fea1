#include "platform/sysinfo/hardware.h"
#include "platform/files/files.h"
#include "platform/sysinfo/graphics.h"
#include "platform/text/text.h"
#include <algorithm>
#include <fstream>
#include <map>

namespace vc::sysinfo {
namespace {

namespace fs = std::filesystem;

std::string firstLine(const fs::path& file)
{
    return std::string(text::trimmed(files::firstLine(file)));
}

// 0 for a file that is missing or holds no number.
std::uint64_t number(const fs::path& file, int base = 10)
{
    return std::strtoull(firstLine(file).c_str(), nullptr, base);
}

std::vector<fs::path> entries(const fs::path& folder)
{
    std::vector<fs::path> paths;
    std::error_code none;
    for (const auto& entry : fs::directory_iterator(folder, none)) paths.push_back(entry.path());
    std::ranges::sort(paths);
    return paths;
}

void readProcessors(const fs::path& root, Hardware& hardware)
{
    struct Package {
        std::string name;
        int cores = 0;
    };
    std::map<std::string, Package> packages; // by physical id
    std::map<std::string, std::string> thread;
    const auto finishThread = [&] {
        if (const std::string name = thread["model name"]; !name.empty())
            packages[thread["physical id"]] = {name, std::max(1, std::atoi(thread["cpu cores"].c_str()))};
        hardware.clock = std::max(hardware.clock, std::strtod(thread["cpu MHz"].c_str(), nullptr));
        thread.clear();
    };
    std::ifstream lines(root / "proc/cpuinfo");
    for (std::string line; std::getline(lines, line);) {
        const size_t colon = line.find(':');
        if (line.empty()) finishThread();
        if (colon == line.npos) continue;
        const std::string key = line.substr(0, line.find_last_not_of(" \t", colon - 1) + 1);
        thread[key] = line.substr(std::min(line.size(), colon + 2));
    }
    finishThread();

    for (const auto& [id, package] : packages) {
        hardware.processor += (hardware.processor.empty() ? "" : ",") + package.name;
        hardware.cores += package.cores;
    }
    // "cpu MHz" is the present clock, which is lower while the computer is idle.
    const std::uint64_t highest = number(root / "sys/devices/system/cpu/cpu0/cpufreq/cpuinfo_max_freq");
    if (highest) hardware.clock = double(highest) / 1000;
}

// The memory that is installed; "MemTotal" lacks what the kernel keeps for itself.
std::uint64_t installedMemory(const fs::path& root)
{
    const fs::path folder = root / "sys/devices/system/memory";
    const auto online = std::ranges::count_if(
        entries(folder), [](const fs::path& block) { return firstLine(block / "state") == "online"; });
    if (const std::uint64_t size = online * number(folder / "block_size_bytes", 16)) return size;

    std::ifstream words(root / "proc/meminfo");
    std::string label;
    std::uint64_t kilobytes = 0;
    words >> label >> kilobytes;
    return label == "MemTotal:" ? kilobytes * 1024 : 0;
}

bool hasBattery(const fs::path& root)
{
    return std::ranges::any_of(entries(root / "sys/class/power_supply"), [](const fs::path& supply) {
        return firstLine(supply / "type") == "Battery" && firstLine(supply / "scope") != "Device";
    });
}

// The names of a PCI vendor and its device. Both ids have four digits in lower case.
std::string pciName(const fs::path& root, const std::string& vendor, const std::string& device)
{
    std::string name;
    std::ifstream lines(root / "usr/share/misc/pci.ids");
    for (std::string line; std::getline(lines, line);) {
        if (name.empty()) {
            if (line.starts_with(vendor + "  ")) name = line.substr(6);
        } else if (line.starts_with('\t' + device + "  ")) {
            return name + ' ' + line.substr(7);
        } else if (!line.starts_with('\t') && !line.starts_with('#')) {
            break;
        }
    }
    return (name.empty() ? "PCI" : name) + ' ' + vendor + ':' + device;
}

std::vector<GraphicsAdapter> readAdapters(const fs::path& root)
{
    std::vector<GraphicsAdapter> adapters;
    for (const fs::path& device : entries(root / "sys/bus/pci/devices")) {
        if (!firstLine(device / "class").starts_with("0x03")) continue;
        const auto id = [&](const char* file) {
            const std::string text = firstLine(device / file); // "0x10de"
            return text.substr(std::min<size_t>(2, text.size()));
        };
        // The system's list of names is older than new cards.
        GraphicsAdapter adapter{.name = graphicsCard(root / "proc/driver/nvidia/gpus" / device.filename())};
        if (adapter.name.empty()) adapter.name = pciName(root, id("vendor"), id("device"));
        std::error_code none;
        adapter.driver = fs::read_symlink(device / "driver", none).filename();
        if (!adapter.driver.empty()) {
            adapter.driverVersion = firstLine(root / "sys/module" / adapter.driver / "version");
            if (adapter.driverVersion.empty())
                adapter.driverVersion = firstLine(root / "proc/sys/kernel/osrelease");
        }
        adapter.memory = number(device / "mem_info_vram_total");
        adapters.push_back(std::move(adapter));
    }
    return adapters;
}

} // namespace

Hardware readHardware(const fs::path& root)
{
    Hardware hardware;
    readProcessors(root, hardware);
    hardware.boardMaker = firstLine(root / "sys/class/dmi/id/board_vendor");
    hardware.boardName = firstLine(root / "sys/class/dmi/id/board_name");
    hardware.memory = installedMemory(root);
    hardware.battery = hasBattery(root);
    hardware.adapters = readAdapters(root);
    return hardware;
}

} // namespace vc::sysinfo
