// Naming and pruning of a run's log files. Internal to the log service.
#pragma once
#include <filesystem>
#include <string>

namespace vc::log {

struct RunFiles {
    std::filesystem::path folder; // of the day on which the run began
    std::string prefix;           // "VireocastLog_417_"

    // Takes a run id that no file of the day uses; two programs that start at once get two.
    static RunFiles claim(const std::filesystem::path& root, const std::string& prefix);

    std::filesystem::path file(int index) const;
    // Leaves the first file and the last three.
    void removeOld(int index) const;
};

// Removes every folder below root but those of today and the two days before.
void removeOldDays(const std::filesystem::path& root);

} // namespace vc::log
