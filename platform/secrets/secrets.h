// Passwords, stream keys and tokens in the settings. They are stored encrypted with a random per-user key,
// which is kept apart from the settings ($XDG_STATE_HOME/Quorvane/secrets.key, mode 0600).
//
//   vc::secrets::set(store(), "StreamProfile/17/Key", streamKey);
//   vc::secrets::get(store(), "StreamProfile/17/Key")
//
// Any thread may call.
#pragma once
#include "platform/api.h"
#include "platform/settings/settings.h"
#include <optional>

namespace vc::secrets {

// Returns an empty string when there is no value or its key is lost; the stored bytes are then kept. Plain
// text that was written into the file by hand is protected in passing.
VC_API std::string get(settings::Store& store, std::string_view key);
// Returns false and stores nothing when the user's key cannot be created.
VC_API bool set(settings::Store& store, std::string_view key, std::string_view text);

// The same for text that is kept elsewhere. Empty text stays empty.
VC_API std::optional<std::string> protect(std::string_view text);
VC_API bool isProtected(std::string_view stored);
VC_API std::optional<std::string>
reveal(std::string_view stored); // nothing if it is not protected or the key is lost

} // namespace vc::secrets
