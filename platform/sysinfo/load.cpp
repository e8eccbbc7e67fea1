#include "platform/sysinfo/load.h"
#include <algorithm>
#include <fstream>

namespace vc::sysinfo {

ProcessorLoad::ProcessorLoad(std::filesystem::path statistics) : statistics_(std::move(statistics))
{
    percent();
}

int ProcessorLoad::percent()
{
    constexpr std::uint64_t shortestSample = 10;
    std::string label;
    std::uint64_t user = 0, nice = 0, system = 0, idle = 0, ioWait = 0, irq = 0, softIrq = 0, steal = 0;
    std::ifstream(statistics_) >> label >> user >> nice >> system >> idle >> ioWait >> irq >> softIrq >>
        steal;
    const std::uint64_t busy = user + nice + system + irq + softIrq + steal, total = busy + idle + ioWait;
    if (total < total_ + shortestSample) return percent_;
    // The kernel's counters can step back, so the share is clamped.
    percent_ =
        int(std::clamp(100 * (double(busy) - double(busy_)) / double(total - total_), 0.0, 100.0) + 0.5);
    busy_ = busy;
    total_ = total;
    return percent_;
}

} // namespace vc::sysinfo
