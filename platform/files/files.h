// Small files that several processes read and write.
//
//   const vc::files::FolderLock lock(path.parent_path());
//   if (!vc::files::replace(path, changed(path))) VC_LOG(Error, "%s", std::strerror(errno));
#pragma once
#include "platform/api.h"
#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <span>
#include <string>
#include <string_view>
#include <sys/stat.h>

namespace vc::files {

// Excludes all others that lock the same folder, in this process and in others. The folder is locked and not
// a file in it, because replace() gives the file another inode. Without a folder there is no lock.
class VC_API FolderLock {
public:
    explicit FolderLock(const std::filesystem::path& folder);
    ~FolderLock();
    FolderLock(const FolderLock&) = delete;
    FolderLock& operator=(const FolderLock&) = delete;

private:
    const int folder_;
};

// Replaces a file atomically: readers find the old content or the new, also after a power cut. Two writers
// must exclude each other. After a failure `errno` is set and the file is as it was. `written` receives the
// state of the new file.
[[nodiscard]] VC_API bool replace(const std::filesystem::path& path, std::string_view content,
                                  mode_t permissions = 0600, struct stat* written = nullptr);

// Writes all of `data`, however many system calls that takes. Returns 0 or a value of errno.
[[nodiscard]] VC_API int writeAll(int file, std::uint64_t position, std::span<const std::byte> data);

// For the files of /sys and /proc. Empty for one that cannot be read.
VC_API std::string firstLine(const std::filesystem::path& path);

} // namespace vc::files
