#include "platform/settings/file.h"
#include "platform/log/log.h"
#include "platform/settings/ini.h"
#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <optional>
#include <sys/file.h>
#include <unistd.h>

namespace vc::settings {
namespace {

// Returns nothing for an unreadable file, which must not be mistaken for an empty one.
std::optional<std::string> contents(const std::filesystem::path& path)
{
    const int file = ::open(path.c_str(), O_RDONLY | O_CLOEXEC);
    if (file < 0) return errno == ENOENT ? std::optional<std::string>("") : std::nullopt;
    std::string text;
    char block[65536];
    ssize_t count = 0;
    while ((count = ::read(file, block, sizeof block)) > 0 || (count < 0 && errno == EINTR))
        if (count > 0) text.append(block, static_cast<std::size_t>(count));
    ::close(file);
    return count < 0 ? std::nullopt : std::optional(std::move(text));
}

bool same(const struct stat& a, const struct stat& b)
{
    return a.st_ino == b.st_ino && a.st_dev == b.st_dev && a.st_size == b.st_size &&
           a.st_mtim.tv_sec == b.st_mtim.tv_sec && a.st_mtim.tv_nsec == b.st_mtim.tv_nsec;
}

} // namespace

// Held from reading to replacing. It locks the folder, since the file is replaced each time.
struct File::Lock {
    explicit Lock(const std::filesystem::path& folder)
        : folder(::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC))
    {
        while (this->folder >= 0 && ::flock(this->folder, LOCK_EX) != 0 && errno == EINTR) {
        }
    }
    ~Lock()
    {
        if (folder >= 0) ::close(folder);
    }
    int folder;
};

// A link to the file stays a link.
File::File(const std::filesystem::path& path) : path_(path)
{
    std::error_code missing;
    if (const auto real = std::filesystem::canonical(path, missing); !missing) path_ = real;
}

Tree File::read() const
{
    const auto text = contents(path_);
    if (!text) VC_LOG(Error, "Cannot read the settings in %s: %s", path_.c_str(), std::strerror(errno));
    return text ? fromIni(*text) : Tree();
}

bool File::reload(bool& foreign)
{
    struct stat now {};
    if (::stat(path_.c_str(), &now) != 0 && errno != ENOENT) return false;
    if (seen_.st_ino && same(now, seen_)) return true;
    const auto text = contents(path_);
    if (!text) return false;
    tree_ = fromIni(*text);
    seen_ = now;
    foreign = true;
    return true;
}

bool File::replace(const std::string& text)
{
    const std::string next = path_.string() + ".new";
    const int file = ::open(next.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600);
    if (file < 0) return false;
    std::size_t done = 0;
    while (done < text.size()) {
        const ssize_t count = ::write(file, text.data() + done, text.size() - done);
        if (count < 0 && errno == EINTR) continue;
        if (count <= 0) break;
        done += static_cast<std::size_t>(count);
    }
    // Without the sync a power cut can leave an empty file under the new name.
    const bool written = done == text.size() && ::fsync(file) == 0 && ::fstat(file, &seen_) == 0;
    ::close(file);
    if (written && ::rename(next.c_str(), path_.c_str()) == 0) return true;
    const int error = errno;
    ::unlink(next.c_str());
    errno = error;
    return false;
}

File::Saved File::save(const Changes& changes)
{
    const Lock lock(path_.parent_path());
    Saved saved;
    saved.written = reload(saved.foreign);
    if (saved.written && changes.applyTo(tree_)) saved.written = replace(toIni(tree_));
    if (!saved.written) {
        VC_LOG(Error, "Cannot save the settings in %s: %s", path_.c_str(), std::strerror(errno));
        seen_ = {}; // the tree holds what the file does not
    }
    return saved;
}

} // namespace vc::settings
