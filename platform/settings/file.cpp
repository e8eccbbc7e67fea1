#include "platform/settings/file.h"
#include "platform/files/files.h"
#include "platform/log/log.h"
#include "platform/settings/ini.h"
#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <optional>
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

File::Saved File::save(const Changes& changes)
{
    const files::FolderLock lock(path_.parent_path());
    Saved saved;
    saved.written = reload(saved.foreign);
    if (saved.written && changes.applyTo(tree_))
        saved.written = files::replace(path_, toIni(tree_), 0600, &seen_);
    if (!saved.written) {
        VC_LOG(Error, "Cannot save the settings in %s: %s", path_.c_str(), std::strerror(errno));
        seen_ = {}; // the tree holds what the file does not
    }
    return saved;
}

} // namespace vc::settings
