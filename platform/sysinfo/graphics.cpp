#include "platform/sysinfo/graphics.h"
#include <fstream>

namespace vc::sysinfo {

std::string graphicsCard(const std::filesystem::path& folder)
{
    std::ifstream information(folder / "information");
    for (std::string line; std::getline(information, line);) {
        if (!line.starts_with("Model:")) continue;
        const size_t name = line.find_first_not_of(" \t", 6);
        // The driver omits the vendor for some cards, such as "Quadro RTX 4000".
        if (name != line.npos) return (line.find("NVIDIA") == line.npos ? "NVIDIA " : "") + line.substr(name);
    }
    return {};
}

std::vector<std::string> graphicsCards()
{
    std::vector<std::string> names;
    std::error_code none;
    for (const auto& card : std::filesystem::directory_iterator("/proc/driver/nvidia/gpus", none))
        if (std::string name = graphicsCard(card.path()); !name.empty()) names.push_back(std::move(name));
    return names;
}

std::string graphicsDriverVersion()
{
    std::string version;
    std::ifstream("/sys/module/nvidia/version") >> version;
    return version;
}

} // namespace vc::sysinfo
