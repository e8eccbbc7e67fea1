// The name under which clients list the camera. It is kept in Filters/VCVirtualCamInfo.ini (UTF-16) below the
// program folder, or in the user's configuration folder when the user may not write there.
#pragma once
#include "platform/api.h"
#include "platform/channel/channel.h"
#include "platform/paths/paths.h"

namespace vc::virtualcamera {

// The built-in name when the file is missing or incomplete.
VC_API std::string displayName(const std::filesystem::path& programFolder = paths::program());

// Returns false, leaving the name as it was, when neither file can be written, the program folder has no
// folder "Filters", or the name is blank, longer than 259 UTF-16 code units or contains a control character.
[[nodiscard]] VC_API bool storeDisplayName(const std::filesystem::path& programFolder, std::string_view name);

// The host process's claim to be the only one, through which it also learns of a new name.
class VC_API HostRegistration {
public:
    HostRegistration();
    explicit operator bool() const { return bool(channel_); } // false when another host runs

    // Calls `reload` if a reload was requested, and confirms the request when that returns true.
    void serve(const std::function<bool()>& reload);

    // Has the running host read the name again. Returns true when it did, or when there is none.
    [[nodiscard]] static bool requestReload();

private:
    Channel channel_;
};

} // namespace vc::virtualcamera
