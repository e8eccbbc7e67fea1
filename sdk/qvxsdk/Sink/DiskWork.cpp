#include "qvxsdk/Sink/DiskWork.h"
#include <cerrno>
#include <chrono>
#include <future>
#include <mutex>
#include <unistd.h>
#include <utility>
#include <vector>

namespace QVXSDK::Sink {

namespace {

struct Work {
    std::mutex lock;
    std::vector<std::future<void>> running;
};

// Never destroyed: a host that exits without uninit may still record.
Work& work()
{
    static Work& instance = *new Work;
    return instance;
}

} // namespace

void runInBackground(std::function<void()> task)
{
    const std::lock_guard guard(work().lock);
    std::erase_if(work().running, [](const std::future<void>& one) {
        return one.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
    });
    // The task may own files, which must close when it ends: the future would keep it until the next call.
    work().running.push_back(std::async(
        std::launch::async, [task = std::move(task)]() mutable { std::exchange(task, nullptr)(); }));
}

void finishBackgroundWork()
{
    std::unique_lock guard(work().lock);
    const auto rest = std::exchange(work().running, {}); // whose end waits for each
    guard.unlock();
}

int storeData(int file)
{
    while (::fdatasync(file) != 0) {
        if (errno == EINVAL || errno == ENOTSUP) return 0; // nothing to wait for, as on some network drives
        if (errno != EINTR) return errno;
    }
    return 0;
}

} // namespace QVXSDK::Sink
