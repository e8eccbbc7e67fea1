// The user's key. Inside of the secrets service.
#pragma once
#include <array>
#include <optional>

namespace vc::secrets {

using Key = std::array<unsigned char, 32>;

// Made when there is none. Nothing when it can be neither read nor written.
std::optional<Key> userKey();

} // namespace vc::secrets
