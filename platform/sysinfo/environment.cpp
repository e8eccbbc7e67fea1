#include "platform/sysinfo/environment.h"
#include <fstream>

namespace vc::sysinfo {

std::optional<std::string> machineVariable(std::string_view name, const std::filesystem::path& file)
{
    const std::string assignment = std::string(name) + '=';
    std::optional<std::string> value;
    std::ifstream lines(file);
    for (std::string line; std::getline(lines >> std::ws, line);) {
        if (line.starts_with("export ")) line.erase(0, line.find(' ') + 1);
        if (!line.starts_with(assignment)) continue;
        line.erase(line.find_last_not_of(" \t\r") + 1).erase(0, assignment.size());
        const bool quoted = line.size() > 1 && (line[0] == '"' || line[0] == '\'') && line.back() == line[0];
        value = quoted ? line.substr(1, line.size() - 2) : line;
    }
    return value;
}

} // namespace vc::sysinfo
