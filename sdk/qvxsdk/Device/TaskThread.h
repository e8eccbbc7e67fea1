// One thread that runs tasks in the order in which they are due, and equal ones in the order of posting.
#pragma once
#include <chrono>
#include <condition_variable>
#include <functional>
#include <map>
#include <mutex>
#include <thread>

namespace QVXSDK {

class TaskThread {
public:
    using Clock = std::chrono::steady_clock;

    TaskThread() : mThread([this] { run(); }) {}
    ~TaskThread() // what waits is dropped
    {
        {
            std::lock_guard lock(mLock);
            mStop = true;
        }
        mChanged.notify_all();
        mThread.join();
    }

    void post(std::function<void()> task, Clock::duration delay = {})
    {
        std::lock_guard lock(mLock);
        mTasks.emplace(Clock::now() + delay, std::move(task));
        mChanged.notify_all();
    }
    bool isCurrent() const { return std::this_thread::get_id() == mThread.get_id(); }

private:
    void run()
    {
        std::unique_lock lock(mLock);
        while (!mStop) {
            if (mTasks.empty()) {
                mChanged.wait(lock);
            } else if (const auto due = mTasks.begin()->first; due > Clock::now()) {
                mChanged.wait_until(lock, due);
            } else {
                auto task = mTasks.extract(mTasks.begin());
                lock.unlock();
                task.mapped()();
                task = {};
                lock.lock();
            }
        }
    }

    std::mutex mLock;
    std::condition_variable mChanged;
    std::multimap<Clock::time_point, std::function<void()>> mTasks;
    bool mStop = false;
    std::thread mThread; // last: it starts when all else is there
};

} // namespace QVXSDK
