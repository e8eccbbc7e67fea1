#include "helpers/datafile/datafile.h"
#include "helpers/qvxcrypto/qvxcrypto.h"
#include "platform/paths/paths.h"
#include <fstream>
#include <memory>

namespace vc::datafile {

constexpr size_t maxSize = 256 << 20;

std::optional<Bytes> read(const std::string& path)
{
    std::error_code error;
    const auto size = std::filesystem::file_size(path, error);
    if (error || size > maxSize) return {};
    Bytes bytes(size);
    std::ifstream file(path, std::ios::binary);
    if (!file.read(reinterpret_cast<char*>(bytes.data()), std::streamsize(size))) return {};
    return bytes;
}

std::optional<Bytes> decrypt(std::span<const uint8_t> cipher, std::string_view passphrase)
{
    QvxAesCrypto* handle = nullptr;
    if (cipher.size() > maxSize || initQvxAesCrypto(&handle, passphrase.data(), int(passphrase.size())) != 0)
        return {};
    const std::unique_ptr<QvxAesCrypto, decltype(&unInitQvxAesCrypto)> crypto(handle, unInitQvxAesCrypto);
    void* plain = nullptr;
    int size = 0;
    if (decryptQvxAes(handle, cipher.data(), int(cipher.size()), &plain, &size) != 0) return {};
    const std::unique_ptr<uint8_t, decltype(&freeQvxCrypto)> bytes(static_cast<uint8_t*>(plain),
                                                                   freeQvxCrypto);
    return Bytes(bytes.get(), bytes.get() + size);
}

std::string passphrase(const char* name)
{
    const std::string prefix = std::string(name) + '=';
    std::ifstream file(paths::program() / "passphrases.ini");
    for (std::string line; std::getline(file, line);)
        if (line.starts_with(prefix)) return line.substr(prefix.size());
    return {};
}

} // namespace vc::datafile
