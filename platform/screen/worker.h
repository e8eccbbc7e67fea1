// A thread with a wake-up that can also be ended from inside: what it works on is shared with it, so it
// finishes alone then.
#pragma once
#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <thread>

namespace vc::screen {

class Worker {
public:
    void start(std::function<void()> work) { thread_ = std::thread(std::move(work)); }

    void stop()
    {
        {
            const std::lock_guard lock(mutex_);
            stopped_ = true;
        }
        wake_.notify_all();
        if (!thread_.joinable()) return;
        if (thread_.get_id() == std::this_thread::get_id())
            thread_.detach();
        else
            thread_.join();
    }

    // False: the work is over.
    bool sleepUntil(std::chrono::steady_clock::time_point time)
    {
        std::unique_lock lock(mutex_);
        return !wake_.wait_until(lock, time, [this] { return stopped_; });
    }

    bool stopped()
    {
        const std::lock_guard lock(mutex_);
        return stopped_;
    }

private:
    std::mutex mutex_;
    std::condition_variable wake_;
    bool stopped_ = false;
    std::thread thread_;
};

} // namespace vc::screen
