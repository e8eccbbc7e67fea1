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

constexpr std::string_view firstLine = "; This file ends with a line of its own.\n";
constexpr std::string_view lastLine = "; The end.\n";

bool isDamaged(std::string_view text)
{
    if (text.find('\0') != text.npos || firstLine.starts_with(text)) return true;
    return text.starts_with(firstLine) && text.find(lastLine) == text.npos;
}

// Returns nothing for an unreadable file. `restored` tells whether the text is that of the copy.
std::optional<std::string> wholeContents(const std::filesystem::path& path, const std::filesystem::path& copy,
                                         bool& restored)
{
    std::optional<std::string> text = contents(path);
    std::error_code ignored;
    if (!text || !isDamaged(*text) || !std::filesystem::exists(path, ignored)) return text;
    std::optional<std::string> saved = contents(copy);
    restored = saved && !isDamaged(*saved);
    VC_LOG(Error, "The settings in %s are damaged. %s", path.c_str(),
           restored ? "Using the last good copy." : "There is no good copy.");
    return restored ? saved : text;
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

File::Loaded File::read() const
{
    Loaded loaded;
    const auto text = wholeContents(path_, copy(), loaded.restored);
    if (!text) VC_LOG(Error, "Cannot read the settings in %s: %s", path_.c_str(), std::strerror(errno));
    if (text) loaded.tree = fromIni(*text);
    return loaded;
}

bool File::reload(bool& foreign)
{
    struct stat now {};
    if (::stat(path_.c_str(), &now) != 0 && errno != ENOENT) return false;
    if (seen_.st_ino && same(now, seen_)) return true;
    bool restored = false;
    const auto text = wholeContents(path_, copy(), restored);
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
    if (saved.written && changes.applyTo(tree_)) {
        const std::string text = std::string(firstLine).append(toIni(tree_)).append(lastLine);
        saved.written = files::replace(path_, text, 0600, &seen_);
        if (saved.written && !files::replace(copy(), text))
            VC_LOG(Warning, "Cannot copy the settings to %s: %s", copy().c_str(), std::strerror(errno));
    }
    if (!saved.written) {
        VC_LOG(Error, "Cannot save the settings in %s: %s", path_.c_str(), std::strerror(errno));
        seen_ = {}; // the tree holds what the file does not
    }
    return saved;
}

} // namespace vc::settings
