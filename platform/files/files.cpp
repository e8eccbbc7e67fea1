#include "platform/files/files.h"
#include <cerrno>
#include <fcntl.h>
#include <fstream>
#include <sys/file.h>
#include <unistd.h>

namespace vc::files {

FolderLock::FolderLock(const std::filesystem::path& folder)
    : folder_(::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC))
{
    while (folder_ >= 0 && ::flock(folder_, LOCK_EX) != 0 && errno == EINTR) {
    }
}

FolderLock::~FolderLock()
{
    if (folder_ >= 0) ::close(folder_);
}

int writeAll(int file, std::uint64_t position, std::span<const std::byte> data)
{
    while (!data.empty()) {
        const ssize_t count = ::pwrite(file, data.data(), data.size(), static_cast<off_t>(position));
        if (count < 0 && errno == EINTR) continue;
        if (count <= 0) return count ? errno : ENOSPC;
        data = data.subspan(static_cast<std::size_t>(count));
        position += static_cast<std::uint64_t>(count);
    }
    return 0;
}

bool replace(const std::filesystem::path& path, std::string_view content, mode_t permissions,
             struct stat* written)
{
    const std::string next = path.string() + ".new";
    const int file = ::open(next.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, permissions);
    if (file < 0) return false;
    int error = writeAll(file, 0, std::as_bytes(std::span(content)));
    struct stat state {};
    // Without the sync a power cut can leave an empty file under the new name.
    if (!error && (::fsync(file) != 0 || ::fstat(file, &state) != 0)) error = errno;
    ::close(file);
    if (!error && ::rename(next.c_str(), path.c_str()) == 0) {
        if (written) *written = state;
        return true;
    }
    if (!error) error = errno;
    ::unlink(next.c_str());
    errno = error;
    return false;
}

std::string firstLine(const std::filesystem::path& path)
{
    std::string line;
    std::getline(std::ifstream(path), line);
    return line;
}

} // namespace vc::files
