// Gives an unmodified program the node /dev/video42 by intercepting its calls to libc.
//
// These functions run in every thread of every process, also before constructors and after fork(). Until the
// node is opened they neither lock nor allocate, and there are no objects with dynamic initialisation.
#include "filters/v4l2/driver.h"
#include <atomic>
#include <cerrno>
#include <climits>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <dirent.h>
#include <dlfcn.h>
#include <fcntl.h>
#include <sys/ioctl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/sysmacros.h>
#include <unistd.h>

using namespace vc::virtualcamera;

// The function that ours replaces.
#define NEXT(name)                                                                                           \
    ([] {                                                                                                    \
        static constinit std::atomic<void*> symbol;                                                          \
        if (!symbol) symbol = dlsym(RTLD_NEXT, #name);                                                       \
        return reinterpret_cast<decltype(&::name)>(symbol.load());                                           \
    }())

extern "C" int __open_2(const char*, int), __open64_2(const char*, int);

namespace {

constexpr char nodePath[] = "/dev/video42", nodeName[] = "video42";
constexpr char similarNode[] = "/dev/null"; // a character device that everyone may open

constinit std::atomic<const Driver*> driver;

// libc declares paths as non-null, but programs do pass null and expect EFAULT.
[[gnu::noipa]] bool equals(const char* path, const char* other)
{
    return path && std::strcmp(path, other) == 0;
}

bool isNode(const char* path)
{
    return equals(path, nodePath);
}

const char* substitute(const char* path)
{
    return isNode(path) ? similarNode : path;
}

void loadDriver()
{
    Dl_info self;
    const char* const slash = dladdr(&driver, &self) ? std::strrchr(self.dli_fname, '/') : nullptr;
    if (!slash) return;
    char path[PATH_MAX];
    std::snprintf(path, sizeof path, "%.*s/libqorvsource-v4l2.so", int(slash - self.dli_fname),
                  self.dli_fname);
    if (void* library = dlopen(path, RTLD_NOW))
        driver = static_cast<const Driver*>(dlsym(library, "qorvSourceDriver"));
    else
        std::fprintf(stderr, "The virtual camera is not available: %s\n", dlerror());
}

int openCamera(int flags)
{
    if (!driver) loadDriver();
    if (driver) return driver.load()->open(flags);
    errno = ENODEV;
    return -1;
}

// Returns 0 for a descriptor that is not the camera's.
ino_t cameraOf(int fd)
{
    if (!driver || fd < 0) return 0;
    const int error = errno;
    struct stat info;
    const bool ours =
        NEXT(fstat)(fd, &info) == 0 && S_ISSOCK(info.st_mode) && driver.load()->owns(info.st_ino);
    errno = error;
    return ours ? info.st_ino : 0;
}

template <class Stat>
int patchStat(int result, const char* path, Stat* info)
{
    if (result != 0) return result;
    if (isNode(path) || (S_ISSOCK(info->st_mode) && driver && driver.load()->owns(info->st_ino))) {
        info->st_mode = S_IFCHR | 0666;
        info->st_rdev = makedev(nodeMajor, nodeMinor);
    }
    return 0;
}

// The V4L2 tools read the kind of a node from this file.
constexpr char ueventPath[] = "/sys/dev/char/81:42/uevent";

FILE* openUevent()
{
    const int file = memfd_create("uevent", MFD_CLOEXEC);
    if (file < 0) return nullptr;
    dprintf(file, "MAJOR=%u\nMINOR=%u\nDEVNAME=%s\n", nodeMajor, nodeMinor, nodeName);
    lseek(file, 0, SEEK_SET);
    return fdopen(file, "r");
}

bool isV4l2Request(unsigned long request)
{
    return _IOC_TYPE(request) == 'V';
}

// The listings of /dev that still lack the node.
constinit std::atomic<DIR*> listings[16];

bool replaceListing(DIR* from, DIR* to)
{
    for (auto& slot : listings)
        if (DIR* expected = from; slot == from && slot.compare_exchange_strong(expected, to)) return true;
    return false;
}

template <class Entry>
Entry* appendNode(DIR* folder, Entry* entry)
{
    if (entry && equals(entry->d_name, nodeName)) replaceListing(folder, nullptr);
    if (entry || !replaceListing(folder, nullptr)) return entry;
    static constinit Entry node{nodeMinor, 0, sizeof(Entry), DT_CHR, "video42"};
    return &node;
}

} // namespace

#define MODE_ARGUMENT(flags)                                                                                 \
    va_list list;                                                                                            \
    va_start(list, flags);                                                                                   \
    const mode_t mode = __OPEN_NEEDS_MODE(flags) ? va_arg(list, mode_t) : 0;                                 \
    va_end(list)

// Each of these exists with and without the suffix 64. Programs built against a glibc older than 2.33 call
// the functions with an "x", whose first argument is the version of the structure; x86-64 has only one.
#define FILE_FUNCTIONS(bits)                                                                                 \
    int open##bits(const char* path, int flags, ...)                                                         \
    {                                                                                                        \
        MODE_ARGUMENT(flags);                                                                                \
        return isNode(path) ? openCamera(flags) : NEXT(open##bits)(path, flags, mode);                       \
    }                                                                                                        \
    int openat##bits(int folder, const char* path, int flags, ...)                                           \
    {                                                                                                        \
        MODE_ARGUMENT(flags);                                                                                \
        return isNode(path) ? openCamera(flags) : NEXT(openat##bits)(folder, path, flags, mode);             \
    }                                                                                                        \
    int __open##bits##_2(const char* path, int flags)                                                        \
    {                                                                                                        \
        return isNode(path) ? openCamera(flags) : NEXT(__open##bits##_2)(path, flags);                       \
    }                                                                                                        \
    FILE* fopen##bits(const char* path, const char* mode)                                                    \
    {                                                                                                        \
        return equals(path, ueventPath) ? openUevent() : NEXT(fopen##bits)(path, mode);                      \
    }                                                                                                        \
    int stat##bits(const char* path, struct stat##bits* info)                                                \
    {                                                                                                        \
        return patchStat(NEXT(stat##bits)(substitute(path), info), path, info);                              \
    }                                                                                                        \
    int lstat##bits(const char* path, struct stat##bits* info)                                               \
    {                                                                                                        \
        return patchStat(NEXT(lstat##bits)(substitute(path), info), path, info);                             \
    }                                                                                                        \
    int fstatat##bits(int folder, const char* path, struct stat##bits* info, int flags)                      \
    {                                                                                                        \
        return patchStat(NEXT(fstatat##bits)(folder, substitute(path), info, flags), path, info);            \
    }                                                                                                        \
    int fstat##bits(int fd, struct stat##bits* info)                                                         \
    {                                                                                                        \
        return patchStat(NEXT(fstat##bits)(fd, info), nullptr, info);                                        \
    }                                                                                                        \
    int __xstat##bits(int, const char* path, struct stat##bits* info)                                        \
    {                                                                                                        \
        return stat##bits(path, info);                                                                       \
    }                                                                                                        \
    int __lxstat##bits(int, const char* path, struct stat##bits* info)                                       \
    {                                                                                                        \
        return lstat##bits(path, info);                                                                      \
    }                                                                                                        \
    int __fxstatat##bits(int, int folder, const char* path, struct stat##bits* info, int flags)              \
    {                                                                                                        \
        return fstatat##bits(folder, path, info, flags);                                                     \
    }                                                                                                        \
    int __fxstat##bits(int, int fd, struct stat##bits* info)                                                 \
    {                                                                                                        \
        return fstat##bits(fd, info);                                                                        \
    }                                                                                                        \
    void* mmap##bits(void* address, size_t length, int protection, int flags, int fd, off_t offset)          \
    {                                                                                                        \
        if (const ino_t camera = cameraOf(fd)) fd = driver.load()->bufferFile(camera);                       \
        return NEXT(mmap##bits)(address, length, protection, flags, fd, offset);                             \
    }                                                                                                        \
    dirent##bits* readdir##bits(DIR* folder)                                                                 \
    {                                                                                                        \
        return appendNode(folder, NEXT(readdir##bits)(folder));                                              \
    }

#pragma GCC visibility push(default)
extern "C" {

FILE_FUNCTIONS()
FILE_FUNCTIONS(64)

int statx(int folder, const char* path, int flags, unsigned mask, struct statx* info)
{
    const int result = NEXT(statx)(folder, substitute(path), flags, mask, info);
    if (result == 0 && isNode(path)) {
        info->stx_rdev_major = nodeMajor;
        info->stx_rdev_minor = nodeMinor;
    }
    return result;
}

int access(const char* path, int mode)
{
    return NEXT(access)(substitute(path), mode);
}

DIR* opendir(const char* path)
{
    DIR* const folder = NEXT(opendir)(path);
    if (folder && (equals(path, "/dev") || equals(path, "/dev/"))) replaceListing(nullptr, folder);
    return folder;
}

int closedir(DIR* folder)
{
    replaceListing(folder, nullptr);
    return NEXT(closedir)(folder);
}

int close(int fd)
{
    const bool ours = cameraOf(fd);
    const int result = NEXT(close)(fd);
    if (ours) driver.load()->closed();
    return result;
}

int ioctl(int fd, unsigned long request, ...)
{
    va_list list;
    va_start(list, request);
    void* const argument = va_arg(list, void*);
    va_end(list);
    const ino_t camera = isV4l2Request(request) ? cameraOf(fd) : 0;
    if (!camera) return NEXT(ioctl)(fd, request, argument);
    const int error = driver.load()->control(camera, fd, unsigned(request), argument);
    if (error) errno = error;
    return error ? -1 : 0;
}

// libv4l2, through which many programs use cameras, bypasses the functions above.
long syscall(long number, ...)
{
    va_list list;
    va_start(list, number);
    long a[6];
    for (long& argument : a) argument = va_arg(list, long);
    va_end(list);
    const auto pointer = [&](int index) { return reinterpret_cast<char*>(a[index]); };

    if (number == SYS_open && isNode(pointer(0))) return openCamera(int(a[1]));
    if (number == SYS_openat && isNode(pointer(1))) return openCamera(int(a[2]));
    if (number == SYS_ioctl && cameraOf(int(a[0]))) return ioctl(int(a[0]), a[1], pointer(2));
    if (number == SYS_close && cameraOf(int(a[0]))) return close(int(a[0]));
    if (number == SYS_mmap)
        if (const ino_t camera = cameraOf(int(a[4]))) a[4] = driver.load()->bufferFile(camera);
    return NEXT(syscall)(number, a[0], a[1], a[2], a[3], a[4], a[5]);
}

} // extern "C"
#pragma GCC visibility pop
