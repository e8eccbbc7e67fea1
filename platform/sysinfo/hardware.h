// Reads what the computer is made of, as /proc and /sys describe it to any user.
//
//   const vc::sysinfo::Hardware computer = vc::sysinfo::readHardware();
//
// Reading takes some milliseconds and blocks. A fact that the system does not reveal is empty or 0: virtual
// machines often have no main board, and only some graphics drivers report their memory.
#pragma once
#include "platform/api.h"
#include <cstdint>
#include <filesystem>
#include <string>
#include <vector>

namespace vc::sysinfo {

struct GraphicsAdapter {
    std::string name;          // such as "NVIDIA Corporation GA104 [GeForce RTX 3070]"
    std::string driver;        // empty while no driver runs it
    std::string driverVersion; // the kernel's, for a driver that is part of it
    std::uint64_t memory = 0;  // in bytes
};

struct Hardware {
    std::string processor; // names of several are separated by commas
    int cores = 0;
    double clock = 0; // the highest, in MHz
    std::string boardMaker, boardName;
    std::uint64_t memory = 0; // in bytes
    bool battery = false;     // that of the computer, not of a mouse
    std::vector<GraphicsAdapter> adapters;
};

/// `root` is the folder that holds proc, sys and usr.
VC_API Hardware readHardware(const std::filesystem::path& root = "/");

} // namespace vc::sysinfo
