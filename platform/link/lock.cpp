#include "platform/link/lock.h"
#include "platform/paths/paths.h"
#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <map>
#include <mutex>
#include <sys/file.h>
#include <unistd.h>

namespace vc::link {
namespace {

int openFile(std::string name)
{
    // A name can contain a serial number, which the device chooses.
    std::ranges::replace(name, '/', '_');
    const auto path = paths::runtime() / ("device-" + name.substr(0, 200) + ".lock");
    return open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC | O_NOFOLLOW, 0600);
}

} // namespace

struct Lock::Shared {
    std::mutex mutex;
    std::uint8_t note = 0; // used when there is no file
};

Lock::Shared& Lock::sharedOf(const std::string& name)
{
    static std::mutex mutex;
    static auto& all = *new std::map<std::string, Shared>; // a thread may still use it when the process ends
    const std::lock_guard guard(mutex);
    return all[name];
}

Lock::Lock(const std::string& name) : shared_(sharedOf(name)), file_(openFile(name)) {}

Lock::~Lock()
{
    if (file_ >= 0) close(file_);
}

void Lock::lock()
{
    shared_.mutex.lock();
    while (flock(file_, LOCK_EX) != 0 && errno == EINTR) {
    }
}

void Lock::unlock()
{
    flock(file_, LOCK_UN);
    shared_.mutex.unlock();
}

std::uint8_t Lock::note() const
{
    std::uint8_t value = 0;
    return pread(file_, &value, 1, 0) == 1 ? value : shared_.note;
}

void Lock::setNote(std::uint8_t value)
{
    if (pwrite(file_, &value, 1, 0) != 1) shared_.note = value;
}

} // namespace vc::link
