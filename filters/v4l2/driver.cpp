#include "driver.h"
#include "device.h"
#include <fcntl.h>
#include <sys/socket.h>
#include <sys/stat.h>

namespace vc::virtualcamera {
namespace {

// The open files of one process.
struct Files {
    const pid_t process = getpid();
    std::mutex mutex;
    std::map<ino_t, std::shared_ptr<Device>> devices;
};

// Never freed: clients may capture during exit(). A forked child inherits it without the threads, and must
// not touch it.
std::atomic<Files*> currentFiles;

Files* files()
{
    Files* const all = currentFiles;
    return all && all->process == getpid() ? all : nullptr;
}

Files& createFiles()
{
    Files* present = currentFiles;
    if (present && present->process == getpid()) return *present;
    auto created = std::make_unique<Files>();
    return currentFiles.compare_exchange_strong(present, created.get()) ? *created.release() : *present;
}

std::shared_ptr<Device> find(ino_t socket)
{
    Files* const all = files();
    if (!all) return nullptr;
    const std::lock_guard lock(all->mutex);
    const auto found = all->devices.find(socket);
    return found == all->devices.end() ? nullptr : found->second;
}

void releaseClosed()
{
    Files* const all = files();
    if (!all) return;
    std::vector<std::shared_ptr<Device>> closed;
    std::unique_lock lock(all->mutex);
    std::erase_if(all->devices, [&](const auto& entry) {
        return entry.second->isClosed() && closed.emplace_back(entry.second);
    });
    lock.unlock(); // the capture's threads call close() too
    for (const auto& device : closed) device->stop();
}

int openDevice(int flags)
try {
    releaseClosed(); // those that the client closed without close()
    int ends[2];
    if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | (flags & O_NONBLOCK ? SOCK_NONBLOCK : 0), 0, ends) !=
        0)
        return -1;
    Descriptor client(ends[0]);
    auto device = std::make_shared<Device>(Descriptor(ends[1]));
    struct stat info;
    if (fstat(client.get(), &info) != 0) return -1;
    shutdown(client.get(), SHUT_WR);
    Files& all = createFiles();
    const std::lock_guard lock(all.mutex);
    all.devices.emplace(info.st_ino, std::move(device));
    return client.release();
} catch (const std::exception&) {
    errno = ENOMEM;
    return -1;
}

int control(ino_t socket, int fd, unsigned request, void* argument)
try {
    const auto device = find(socket);
    return device ? device->control(fd, request, argument) : EBADF;
} catch (const std::exception&) { // out of memory or threads
    return ENOMEM;
}

int bufferFile(ino_t socket)
{
    const auto device = find(socket);
    return device ? device->bufferFile() : -1;
}

} // namespace
} // namespace vc::virtualcamera

using namespace vc::virtualcamera;

const Driver qorvSourceDriver{openDevice, [](ino_t socket) { return find(socket) != nullptr; }, control,
                              bufferFile, releaseClosed};
