#include "platform/sysinfo/graphics.h"
#include <filesystem>
#include <fstream>

namespace vc::sysinfo {

std::vector<std::string> graphicsCards()
{
    std::vector<std::string> names;
    std::error_code none;
    for (const auto& card : std::filesystem::directory_iterator("/proc/driver/nvidia/gpus", none)) {
        std::ifstream information(card.path() / "information");
        for (std::string line; std::getline(information, line);) {
            if (!line.starts_with("Model:")) continue;
            const size_t name = line.find_first_not_of(" \t", 6);
            if (name == line.npos) continue;
            // The driver omits the vendor for some cards, such as "Quadro RTX 4000".
            names.push_back((line.find("NVIDIA") == line.npos ? "NVIDIA " : "") + line.substr(name));
        }
    }
    return names;
}

std::string graphicsDriverVersion()
{
    std::string version;
    std::ifstream("/sys/module/nvidia/version") >> version;
    return version;
}

} // namespace vc::sysinfo
