#include "qvxsdk/Sink/DiskWork.h"
#include <chrono>
#include <future>
#include <mutex>
#include <vector>

void QVXSDK::Sink::runInBackground(std::function<void()> work)
{
    static std::mutex lock;
    static std::vector<std::future<void>> running;
    const std::lock_guard guard(lock);
    std::erase_if(running, [](const std::future<void>& one) {
        return one.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
    });
    running.push_back(std::async(std::launch::async, std::move(work)));
}
