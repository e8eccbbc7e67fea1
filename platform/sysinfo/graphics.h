// The machine's graphics cards.
#pragma once
#include "platform/api.h"
#include <filesystem>
#include <string>
#include <vector>

namespace vc::sysinfo {

/// Full names, such as "NVIDIA GeForce RTX 3080". Only NVIDIA's driver reports them, so other cards are not
/// listed.
VC_API std::vector<std::string> graphicsCards();

/// The one that has this folder in /proc/driver/nvidia/gpus; empty if there is none.
std::string graphicsCard(const std::filesystem::path& folder);

/// The version of NVIDIA's driver, such as "535.54.03"; empty if it is not loaded.
VC_API std::string graphicsDriverVersion();

} // namespace vc::sysinfo
