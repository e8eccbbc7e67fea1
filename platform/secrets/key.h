// The user's key. Internal to the secrets service.
#pragma once
#include <array>
#include <optional>

namespace vc::secrets {

using Key = std::array<unsigned char, 32>;

// Creates the key if needed. Returns nothing when it can be neither read nor written.
std::optional<Key> userKey();

} // namespace vc::secrets
