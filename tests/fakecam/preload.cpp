// Makes /dev/video* and /dev/hidraw* of a fake camera behave like the kernel's nodes for unmodified programs.
//
// umockdev already fakes /sys, udev and the node itself, which is an ordinary file, so that a
// program's mmap of the picture buffers is real. Here the rest is added: every open file of a node has
// a connection to the camera server that answers its ioctls, and poll() waits for pictures. A
// duplicated descriptor stands for the same open file, as in the kernel: v4l2src streams on a copy.
#include "protocol.h"
#include <atomic>
#include <cerrno>
#include <climits>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <dlfcn.h>
#include <fcntl.h>
#include <linux/hidraw.h>
#include <linux/usb/video.h>
#include <linux/uvcvideo.h>
#include <linux/videodev2.h>
#include <mutex>
#include <optional>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/select.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <sys/un.h>
#include <unistd.h>

namespace {

#define NEXT(name) reinterpret_cast<decltype(&::name)>(next(#name))

void* next(const char* name)
{
    void* symbol = dlsym(RTLD_NEXT, name);
    if (!symbol) std::abort();
    return symbol;
}

struct OpenFile {
    int control = -1;
    int ready = -1; // holds one byte per ready frame; EOF means the camera is gone
    bool hid = false;
    std::atomic<int> descriptors{1};
    std::atomic<bool> streaming{false};
    std::mutex lock;
};

constexpr int tableSize = 4096;
std::atomic<OpenFile*> table[tableSize];

OpenFile* fileOf(int fd)
{
    return fd >= 0 && fd < tableSize ? table[fd].load() : nullptr;
}

int realClose(int fd)
{
    static const auto call = NEXT(close);
    return call(fd);
}

int receiveDescriptor(int socket)
{
    char byte;
    iovec data{&byte, 1};
    alignas(cmsghdr) char space[CMSG_SPACE(sizeof(int))];
    msghdr message{};
    message.msg_iov = &data;
    message.msg_iovlen = 1;
    message.msg_control = space;
    message.msg_controllen = sizeof space;
    if (recvmsg(socket, &message, MSG_CMSG_CLOEXEC) != 1) return -1;
    const cmsghdr* header = CMSG_FIRSTHDR(&message);
    int fd = -1;
    if (header && header->cmsg_type == SCM_RIGHTS) std::memcpy(&fd, CMSG_DATA(header), sizeof fd);
    return fd;
}

bool isHidNode(const char* path)
{
    return std::strncmp(path, "/dev/hidraw", 11) == 0;
}

// The descriptor itself stays the node's file; the connection lies beside it.
int attach(const char* folder, const char* path, int fd)
{
    if (fd < 0 || fd >= tableSize) return fd;
    const int control = socket(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0);
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    std::snprintf(address.sun_path, sizeof address.sun_path, "%s/node", folder);
    int ready = -1;
    if (control >= 0 && connect(control, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0 &&
        send(control, path + 5, std::strlen(path + 5), MSG_NOSIGNAL) > 0)
        ready = receiveDescriptor(control);
    if (ready < 0) {
        if (control >= 0) realClose(control);
        realClose(fd);
        errno = ENODEV;
        return -1;
    }
    auto* file = new OpenFile;
    file->control = control;
    file->ready = ready;
    file->hid = isHidNode(path);
    table[fd] = file;
    return fd;
}

// Returns nothing for a path that is not a node. This bypasses umockdev's open(), which keeps a socket and a
// table entry for every open that fails, and aborts the program at the fiftieth.
std::optional<int> openNode(const char* path, int flags)
{
    if (!path || (!isHidNode(path) && std::strncmp(path, "/dev/video", 10) != 0)) return std::nullopt;
    const char* const folder = std::getenv(fakecam::folderVariable);
    const char* const root = std::getenv("UMOCKDEV_DIR");
    if (!folder || !root) return std::nullopt;
    // As for an ordinary user without the udev rule. The tests may run as root, who is never refused.
    if (isHidNode(path) && std::getenv("FAKECAM_HID_DENIED")) return errno = EACCES, -1;
    char file[PATH_MAX];
    std::snprintf(file, sizeof file, "%s%s", root, path);
    return attach(folder, path, int(syscall(SYS_openat, AT_FDCWD, file, flags & ~O_CREAT)));
}

void detach(int fd)
{
    if (fd < 0 || fd >= tableSize) return;
    OpenFile* file = table[fd].exchange(nullptr);
    if (!file || --file->descriptors > 0) return;
    realClose(file->control);
    realClose(file->ready);
    delete file;
}

int share(int from, int to)
{
    OpenFile* file = fileOf(from);
    if (file && to >= 0 && to < tableSize && to != from) {
        ++file->descriptors;
        table[to] = file;
    }
    return to;
}

// It is declared as read and write, but the caller's report may be constant.
bool isFeatureWrite(unsigned long request)
{
    return request == HIDIOCSFEATURE(_IOC_SIZE(request));
}

int ask(OpenFile& file, unsigned long request, void* argument, std::size_t size)
{
    fakecam::Message message;
    message.request = request;
    message.size = size;
    message.extra = 0;
    auto* unit = request == UVCIOC_CTRL_QUERY ? static_cast<uvc_xu_control_query*>(argument) : nullptr;
    if (unit) message.extra = unit->size;
    if (message.size + message.extra > fakecam::argumentLimit) return errno = EINVAL, -1;
    std::memcpy(message.argument, argument, message.size);
    if (unit) std::memcpy(message.argument + message.size, unit->data, unit->size);

    const std::lock_guard guard(file.lock);
    if (send(file.control, &message, message.length(), MSG_NOSIGNAL) < 0 ||
        recv(file.control, &message, sizeof message, 0) <
            static_cast<ssize_t>(offsetof(fakecam::Message, argument)))
        return errno = ENODEV, -1;
    if (unit && message.extra) std::memcpy(unit->data, message.argument + message.size, message.extra);
    if (!unit && _IOC_DIR(request) & _IOC_READ && !isFeatureWrite(request))
        std::memcpy(argument, message.argument, message.size);
    if (message.request) return errno = static_cast<int>(message.request), -1;
    return 0;
}

int dequeue(int fd, OpenFile& file, void* argument)
{
    const bool wait = !(fcntl(fd, F_GETFL) & O_NONBLOCK);
    char byte;
    ssize_t got;
    while ((got = recv(file.ready, &byte, 1, MSG_DONTWAIT)) < 0) {
        if (!wait) return errno = EAGAIN, -1;
        if (!file.streaming) return errno = EINVAL, -1; // also when another thread switches it off
        pollfd entry{file.ready, POLLIN, 0};
        static const auto realPoll = NEXT(poll);
        realPoll(&entry, 1, 50);
    }
    if (got == 0) return errno = ENODEV, -1;
    return ask(file, VIDIOC_DQBUF, argument, _IOC_SIZE(VIDIOC_DQBUF));
}

int control(int fd, OpenFile& file, unsigned long request, void* argument)
{
    if (request == VIDIOC_DQBUF) return dequeue(fd, file, argument);
    const int result = ask(file, request, argument, _IOC_SIZE(request));
    if (result == 0 && file.hid && request != HIDIOCGRDESCSIZE) return _IOC_SIZE(request);
    if (result == 0 && request == VIDIOC_STREAMON) file.streaming = true;
    if (result == 0 && request == VIDIOC_STREAMOFF) {
        file.streaming = false;
        char bytes[64];
        while (recv(file.ready, bytes, sizeof bytes, MSG_DONTWAIT) > 0) {
        }
    }
    return result;
}

// poll() with each camera replaced by its frame-ready socket.
template <class Call>
int waitFor(pollfd* entries, nfds_t count, Call call)
{
    bool any = false;
    for (nfds_t i = 0; i < count && !any; ++i) any = fileOf(entries[i].fd) != nullptr;
    if (!any) return call(entries);
    auto* copies = static_cast<pollfd*>(alloca(count * sizeof(pollfd)));
    std::memcpy(copies, entries, count * sizeof(pollfd));
    for (nfds_t i = 0; i < count; ++i)
        if (const OpenFile* file = fileOf(entries[i].fd)) copies[i].fd = file->ready;
    const int result = call(copies);
    for (nfds_t i = 0; i < count; ++i) {
        entries[i].revents = copies[i].revents;
        if (fileOf(entries[i].fd) && (copies[i].revents & POLLHUP)) entries[i].revents = POLLERR | POLLHUP;
    }
    return result;
}

} // namespace

extern "C" {

#define OPEN(name)                                                                                           \
    int name(const char* path, int flags, ...)                                                               \
    {                                                                                                        \
        va_list list;                                                                                        \
        va_start(list, flags);                                                                               \
        const mode_t mode = flags & (O_CREAT | O_TMPFILE) ? va_arg(list, mode_t) : 0;                        \
        va_end(list);                                                                                        \
        static const auto call = reinterpret_cast<int (*)(const char*, int, ...)>(next(#name));              \
        const std::optional<int> node = openNode(path, flags);                                               \
        return node ? *node : call(path, flags, mode);                                                       \
    }
OPEN(open)
OPEN(open64)

#define OPEN_2(name)                                                                                         \
    int name(const char* path, int flags)                                                                    \
    {                                                                                                        \
        static const auto call = reinterpret_cast<int (*)(const char*, int)>(next(#name));                   \
        const std::optional<int> node = openNode(path, flags);                                               \
        return node ? *node : call(path, flags);                                                             \
    }
OPEN_2(__open_2)
OPEN_2(__open64_2)

int close(int fd)
{
    detach(fd);
    return realClose(fd);
}

int dup(int fd)
{
    static const auto call = NEXT(dup);
    return share(fd, call(fd));
}

int dup2(int fd, int to)
{
    static const auto call = NEXT(dup2);
    if (fd != to) detach(to);
    return share(fd, call(fd, to));
}

int dup3(int fd, int to, int flags)
{
    static const auto call = NEXT(dup3);
    if (fd != to) detach(to);
    return share(fd, call(fd, to, flags));
}

#define FCNTL(name)                                                                                          \
    int name(int fd, int command, ...)                                                                       \
    {                                                                                                        \
        va_list list;                                                                                        \
        va_start(list, command);                                                                             \
        void* argument = va_arg(list, void*);                                                                \
        va_end(list);                                                                                        \
        static const auto call = reinterpret_cast<int (*)(int, int, ...)>(next(#name));                      \
        const int result = call(fd, command, argument);                                                      \
        return command == F_DUPFD || command == F_DUPFD_CLOEXEC ? share(fd, result) : result;                \
    }
FCNTL(fcntl)
FCNTL(fcntl64)

int ioctl(int fd, unsigned long request, ...)
{
    va_list list;
    va_start(list, request);
    void* argument = va_arg(list, void*);
    va_end(list);
    if (OpenFile* file = fileOf(fd)) return control(fd, *file, request, argument);
    static const auto call = reinterpret_cast<int (*)(int, unsigned long, ...)>(next("ioctl"));
    return call(fd, request, argument);
}

ssize_t write(int fd, const void* data, std::size_t size)
{
    OpenFile* file = fileOf(fd);
    if (file && file->hid)
        return ask(*file, fakecam::writeRequest, const_cast<void*>(data), size) ? -1 : ssize_t(size);
    static const auto call = NEXT(write);
    return call(fd, data, size);
}

int poll(pollfd* entries, nfds_t count, int timeout)
{
    static const auto call = NEXT(poll);
    return waitFor(entries, count, [&](pollfd* list) { return call(list, count, timeout); });
}

int ppoll(pollfd* entries, nfds_t count, const timespec* timeout, const sigset_t* signals)
{
    static const auto call = NEXT(ppoll);
    return waitFor(entries, count, [&](pollfd* list) { return call(list, count, timeout, signals); });
}

int __poll_chk(pollfd* entries, nfds_t count, int timeout, std::size_t)
{
    return poll(entries, count, timeout);
}

int __ppoll_chk(pollfd* entries, nfds_t count, const timespec* timeout, const sigset_t* signals, std::size_t)
{
    return ppoll(entries, count, timeout, signals);
}

// Programs that wait with select() watch one camera at a time, for reading.
int select(int count, fd_set* read, fd_set* write, fd_set* except, timeval* timeout)
{
    static const auto call = NEXT(select);
    int camera = -1;
    for (int fd = 0; read && fd < count && camera < 0; ++fd)
        if (FD_ISSET(fd, read) && fileOf(fd)) camera = fd;
    if (camera < 0) return call(count, read, write, except, timeout);
    const int ready = fileOf(camera)->ready;
    FD_CLR(camera, read);
    FD_SET(ready, read);
    const int result = call(ready >= count ? ready + 1 : count, read, write, except, timeout);
    if (result > 0 && FD_ISSET(ready, read)) {
        FD_CLR(ready, read);
        FD_SET(camera, read);
    }
    return result;
}

} // extern "C"
