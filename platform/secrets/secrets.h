// Passwords, stream keys and tokens among the settings. The settings file never holds them in a form
// that somebody else can read: they are encrypted with a random key of this user, which lies apart
// from the settings ($XDG_STATE_HOME/Quorvane/secrets.key, mode 0600).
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

// Empty when there is no value, or when its key is lost; the stored bytes then stay as they are.
// Plain text that an older version left is protected on the way.
VC_API std::string get(settings::Store& store, std::string_view key);
// False: it cannot be protected (there is no place for the user's key), and nothing was stored.
VC_API bool set(settings::Store& store, std::string_view key, std::string_view text);

// The same for text that is kept elsewhere. Empty text stays empty.
VC_API std::optional<std::string> protect(std::string_view text);
VC_API bool isProtected(std::string_view stored);
VC_API std::optional<std::string> reveal(std::string_view stored); // nothing: not ours, or the key is lost

} // namespace vc::secrets
