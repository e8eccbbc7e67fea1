#include "platform/secrets/key.h"
#include "platform/log/log.h"
#include "platform/paths/paths.h"
#include <algorithm>
#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <mutex>
#include <openssl/rand.h>
#include <sys/file.h>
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
    const std::string next = path.string() + ".new";
    const int file = ::open(next.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600);
    if (file < 0) return false;
    const bool written =
        ::write(file, key.data(), key.size()) == static_cast<ssize_t>(key.size()) && ::fsync(file) == 0;
    ::close(file);
    return written && ::rename(next.c_str(), path.c_str()) == 0;
}

// Two programs that start for the first time must end up with one key.
std::optional<Key> load()
{
    const fs::path folder = paths::state(), path = folder / "secrets.key";
    const int lock = ::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (lock >= 0) ::flock(lock, LOCK_EX);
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
    if (lock >= 0) ::close(lock);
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
