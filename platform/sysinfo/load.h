// The load of all processors together.
#pragma once
#include "platform/api.h"
#include <cstdint>
#include <filesystem>

namespace vc::sysinfo {

class VC_API ProcessorLoad {
public:
    explicit ProcessorLoad(std::filesystem::path statistics = "/proc/stat");

    // 0 to 100, since the previous call or the construction. While that is too short a time to measure, it
    // returns the previous result, at first the average since the system started.
    int percent();

private:
    std::filesystem::path statistics_;
    std::uint64_t busy_ = 0, total_ = 0; // in clock ticks
    int percent_ = 0;
};

} // namespace vc::sysinfo
