// The INI format as QSettings reads and writes it. Internal to the settings service.
#pragma once
#include "platform/settings/tree.h"

namespace vc::settings {

std::string toIni(const Tree& tree);
// Skips damaged lines.
Tree fromIni(std::string_view text);

} // namespace vc::settings
