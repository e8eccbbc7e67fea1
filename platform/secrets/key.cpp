#include "platform/secrets/key.h"
#include "platform/files/files.h"
#include "platform/log/log.h"
#include "platform/paths/paths.h"
#include <algorithm>
#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <mutex>
#include <openssl/rand.h>
#include <unistd.h>

namespace vc::secrets {
namespace {

namespace fs = std::filesystem;

enum class Found { Key, Nothing, Damaged, Unreadable };

Found read(const fs::path& path, Key& key)
{
    const int file = ::open(path.c_str(), O_RDONLY | O_CLOEXEC);
    if (file < 0) return errno == ENOENT ? Found::Nothing : Found::Unreadable;
    unsigned char bytes[std::tuple_size_v<Key> + 1];
    const ssize_t count = ::read(file, bytes, sizeof bytes);
    ::close(file);
    if (count < 0) return Found::Unreadable;
    // A power cut can leave a file of zeros.
    const bool zeros = std::all_of(bytes, std::end(bytes) - 1, [](unsigned char byte) { return byte == 0; });
    if (count != static_cast<ssize_t>(key.size()) || zeros) return Found::Damaged;
    std::memcpy(key.data(), bytes, key.size());
    return Found::Key;
}

// Write atomically: a partial key would lose every secret.
bool create(const fs::path& path, Key& key)
{
    if (RAND_bytes(key.data(), static_cast<int>(key.size())) != 1) return false;
    return files::replace(path, {reinterpret_cast<const char*>(key.data()), key.size()});
}

// Two programs that start for the first time must end up with one key.
std::optional<Key> load()
{
    const fs::path folder = paths::state(), path = folder / "secrets.key";
    const files::FolderLock lock(folder);
    Key key{};
    Found found = read(path, key);
    if (found == Found::Damaged) {
        VC_LOG(Error, "%s is damaged: passwords must be entered again", path.c_str());
        std::error_code ignored;
        fs::rename(path, path.string() + ".damaged", ignored);
    }
    if ((found == Found::Nothing || found == Found::Damaged) && create(path, key)) found = Found::Key;
    if (found != Found::Key)
        VC_LOG(Error, "No key for passwords in %s: %s", path.c_str(), std::strerror(errno));
    return found == Found::Key ? std::optional(key) : std::nullopt;
}

} // namespace

std::optional<Key> userKey()
{
    static std::mutex mutex;
    static std::optional<Key> key;
    std::lock_guard lock(mutex);
    if (!key) key = load();
    return key;
}

} // namespace vc::secrets
