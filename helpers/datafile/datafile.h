// Reads the suite's encrypted data files (models, stickers) into memory. Plain text never reaches the disk.
//
//   if (const auto file = datafile::read(path)) use(datafile::decrypt(*file,
//   datafile::passphrase("Stickers")));
//
// Any thread may call.
#pragma once
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace vc::datafile {

using Bytes = std::vector<uint8_t>;

// Fails for anything but a readable regular file of at most 256 MiB.
std::optional<Bytes> read(const std::string& path);

// A wrong passphrase usually fails, but can return garbage: see qvxcrypto.h.
std::optional<Bytes> decrypt(std::span<const uint8_t> cipher, std::string_view passphrase);

// A value of passphrases.ini in the program folder: "FaceModels", "HumanModels" or "Stickers". Empty if
// missing.
std::string passphrase(const char* name);

} // namespace vc::datafile
