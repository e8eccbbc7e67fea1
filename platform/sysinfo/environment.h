// The machine-wide environment. A process inherits it at login, so an installer's later additions are only
// found here.
#pragma once
#include "platform/api.h"
#include <filesystem>
#include <optional>
#include <string>

namespace vc::sysinfo {

/// The last value that `file` assigns to `name`, without quotes. Nothing is expanded.
VC_API std::optional<std::string> machineVariable(std::string_view name,
                                                  const std::filesystem::path& file = "/etc/environment");

} // namespace vc::sysinfo
