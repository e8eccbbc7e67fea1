// The user's folders. Each exists when its function returns (mode 0700).
#pragma once
#include "platform/api.h"
#include <filesystem>

namespace vc::paths {

VC_API std::filesystem::path config(); // $XDG_CONFIG_HOME/Quorvane: settings
VC_API std::filesystem::path state();  // $XDG_STATE_HOME/Quorvane: logs
VC_API std::filesystem::path cache();  // $XDG_CACHE_HOME/Quorvane: registry of elements, downloads
// $XDG_RUNTIME_DIR/vireocast: channels and sockets. Without a login session it is a folder in /tmp, the same
// for all programs of the user. Throws std::runtime_error if none can be created.
VC_API std::filesystem::path runtime();
VC_API std::filesystem::path program(); // the folder that this library was loaded from (build/dist)

} // namespace vc::paths
