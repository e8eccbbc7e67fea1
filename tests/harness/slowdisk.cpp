#include "tests/harness/slowdisk.h"
#include <climits>
#include <cstdlib>
#include <dlfcn.h>
#include <fcntl.h>
#include <fstream>
#include <string>
#include <string_view>
#include <sys/uio.h>
#include <thread>
#include <unistd.h>

namespace {

std::chrono::milliseconds delayOf(const std::string& folder)
{
    char text[16]{};
    const int file = open((folder + "/delay").c_str(), O_RDONLY | O_CLOEXEC);
    if (file < 0) return {};
    const bool valid = read(file, text, sizeof text - 1) > 0;
    close(file);
    return std::chrono::milliseconds(valid ? std::atoi(text) : 0);
}

void waitLikeTheDisk(int file)
{
    const char* const folder = std::getenv("SLOW_DISK");
    char path[PATH_MAX]{};
    if (!folder || readlink(("/proc/self/fd/" + std::to_string(file)).c_str(), path, sizeof path - 1) < 0 ||
        !std::string_view(path).starts_with(folder + std::string("/")))
        return;
    const auto start = std::chrono::steady_clock::now();
    while (std::chrono::steady_clock::now() - start < delayOf(folder))
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
}

template <class Function, class... Arguments>
ssize_t slowly(const char* name, int file, Arguments... arguments)
{
    waitLikeTheDisk(file);
    return reinterpret_cast<Function*>(dlsym(RTLD_NEXT, name))(file, arguments...);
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
    const std::string next = folder_.string() + ".delay"; // a write to the folder would be slow
    std::ofstream(next) << delay.count();
    std::filesystem::rename(next, folder_ / "delay");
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
}
#pragma GCC visibility pop
