#include "tests/harness/slowdisk.h"
#include <cerrno>
#include <climits>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <dlfcn.h>
#include <fcntl.h>
#include <fstream>
#include <string>
#include <string_view>
#include <sys/stat.h>
#include <sys/uio.h>
#include <thread>
#include <unistd.h>

namespace {

int readNumber(const std::string& path)
{
    char text[16]{};
    const int file = open(path.c_str(), O_RDONLY | O_CLOEXEC);
    if (file < 0) return 0;
    const bool valid = read(file, text, sizeof text - 1) > 0;
    close(file);
    return valid ? std::atoi(text) : 0;
}

void waitLikeTheDisk(std::string_view path, const char* delay)
{
    const char* const folder = std::getenv("SLOW_DISK");
    if (!folder || !path.starts_with(folder + std::string("/"))) return;
    const auto start = std::chrono::steady_clock::now();
    while (std::chrono::steady_clock::now() - start <
           std::chrono::milliseconds(readNumber(folder + std::string(delay))))
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
}

template <class Function>
Function* original(const char* name)
{
    return reinterpret_cast<Function*>(dlsym(RTLD_NEXT, name));
}

std::string pathOf(int file)
{
    char path[PATH_MAX]{};
    readlink(("/proc/self/fd/" + std::to_string(file)).c_str(), path, sizeof path - 1);
    return path;
}

template <class Function, class... Arguments>
ssize_t slowly(const char* name, int file, Arguments... arguments)
{
    if (std::getenv("SLOW_DISK")) waitLikeTheDisk(pathOf(file), "/delay");
    return original<Function>(name)(file, arguments...);
}

int storeSlowly(const char* name, int file)
{
    const char* const folder = std::getenv("SLOW_DISK");
    const std::string path = folder ? pathOf(file) : "";
    waitLikeTheDisk(path, "/store-delay");
    const bool isOnDisk = folder && path.starts_with(folder + std::string("/"));
    const int error = isOnDisk ? readNumber(folder + std::string("/error")) : 0;
    if (!error) return original<int(int)>(name)(file);
    errno = error;
    return -1;
}

} // namespace

namespace vc::harness {

SlowDisk::SlowDisk(std::filesystem::path folder) : folder_(std::move(folder))
{
    setenv("SLOW_DISK", folder_.c_str(), 1);
}

SlowDisk::~SlowDisk()
{
    unsetenv("SLOW_DISK");
}

void SlowDisk::setDelay(std::chrono::milliseconds delay) const
{
    set("delay", delay.count());
}

void SlowDisk::setStoreDelay(std::chrono::milliseconds delay) const
{
    set("store-delay", delay.count());
}

void SlowDisk::setOpenDelay(std::chrono::milliseconds delay) const
{
    set("open-delay", delay.count());
}

void SlowDisk::setError(int error) const
{
    set("error", error);
}

void SlowDisk::set(const char* name, std::chrono::milliseconds::rep value) const
{
    const std::string next = folder_.string() + ".delay"; // a write to the folder would be slow
    std::ofstream(next) << value;
    std::filesystem::rename(next, folder_ / name);
}

} // namespace vc::harness

#pragma GCC visibility push(default)
extern "C" {
ssize_t write(int file, const void* data, size_t size)
{
    return slowly<decltype(write)>("write", file, data, size);
}
ssize_t writev(int file, const iovec* parts, int count)
{
    return slowly<decltype(writev)>("writev", file, parts, count);
}
ssize_t pwrite(int file, const void* data, size_t size, off_t offset)
{
    return slowly<decltype(pwrite)>("pwrite", file, data, size, offset);
}
ssize_t pwrite64(int file, const void* data, size_t size, off64_t offset)
{
    return slowly<decltype(pwrite64)>("pwrite64", file, data, size, offset);
}
int fdatasync(int file)
{
    return storeSlowly("fdatasync", file);
}
int fsync(int file)
{
    return storeSlowly("fsync", file);
}

// Qt and GLib use these.
int statx(int folder, const char* path, int flags, unsigned mask, struct statx* found)
{
    waitLikeTheDisk(path, "/open-delay");
    return original<decltype(statx)>("statx")(folder, path, flags, mask, found);
}
int open64(const char* path, int flags, ...)
{
    va_list arguments;
    va_start(arguments, flags);
    const mode_t mode = flags & (O_CREAT | O_TMPFILE) ? va_arg(arguments, mode_t) : 0;
    va_end(arguments);
    waitLikeTheDisk(path, "/open-delay");
    return original<decltype(open64)>("open64")(path, flags, mode);
}
FILE* fopen64(const char* path, const char* mode)
{
    waitLikeTheDisk(path, "/open-delay");
    return original<decltype(fopen64)>("fopen64")(path, mode);
}
}
#pragma GCC visibility pop
