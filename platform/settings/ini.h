// The text of a settings file, as QSettings reads and writes INI files. Inside of the settings service.
#pragma once
#include "platform/settings/tree.h"

namespace vc::settings {

std::string toIni(const Tree& tree);
// Takes what it understands; a damaged line costs that line.
Tree fromIni(std::string_view text);

} // namespace vc::settings
