#include "platform/rows/rows.h"
#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <list>
#include <mutex>
#include <pthread.h>
#include <thread>
#include <utility>

namespace vc::rows {
namespace {

using Clock = std::chrono::steady_clock;

// The work that justifies another thread. Waking one costs only tens of microseconds, but on a busy machine a
// band of its own may then be the last to finish, which takes longer than doing all of them here.
constexpr Clock::duration worthWaking = std::chrono::microseconds(100);
constexpr Clock::duration worthWakingUnhurried = std::chrono::milliseconds(2);
thread_local bool isUnhurried = false;

struct Job {
    Band function;
    const void* work;
    int rows, band;
    std::atomic<int> next{0};
    int helpers = 0; // pool threads inside this job; guarded by the pool's mutex
    std::condition_variable done;

    int bandsLeft() const
    {
        return (std::max(rows - next.load(std::memory_order_relaxed), 0) + band - 1) / band;
    }
    bool takeBand() // false if none was left
    {
        const int first = next.fetch_add(band, std::memory_order_relaxed);
        if (first >= rows) return false;
        function(work, first, std::min(first + band, rows));
        return true;
    }
};

class Pool {
public:
    Pool()
    {
        for (int i = 1; i < size; ++i) {
            std::thread thread([this] { help(); });
            pthread_setname_np(thread.native_handle(), "vc-rows");
            thread.detach();
        }
    }

    // Wakes as many threads as the remaining bands pay for, judging by the time that this thread's took.
    void run(Job& job)
    {
        const auto start = Clock::now();
        const auto worth = isUnhurried ? worthWakingUnhurried : worthWaking;
        int woken = 0;
        for (int taken = 1; job.takeBand(); ++taken) {
            const int left = job.bandsLeft();
            const auto remaining = (Clock::now() - start) / taken * left;
            const int paid = std::min({left, size - 1, int(remaining / worth)});
            if (paid <= woken) continue;
            if (woken == 0) {
                std::lock_guard lock(mutex_);
                jobs_.push_back(&job);
            }
            for (; woken < paid; ++woken) work_.notify_one();
        }
        if (woken == 0) return;
        std::unique_lock lock(mutex_);
        jobs_.remove(&job);
        job.done.wait(lock, [&] { return job.helpers == 0; });
    }

    const int size = int(std::clamp(std::thread::hardware_concurrency(), 1u, 16u));

private:
    void help()
    {
        std::unique_lock lock(mutex_);
        for (;;) {
            // Pick the job with the fewest workers, so that no frame waits for another to finish.
            Job* job = nullptr;
            for (Job* each : jobs_)
                if (each->bandsLeft() && (!job || each->helpers < job->helpers)) job = each;
            if (!job) {
                work_.wait(lock);
                continue;
            }
            ++job->helpers;
            lock.unlock();
            while (job->takeBand()) continue;
            lock.lock();
            // The job ends with its call, so it is only safe to use while the lock is held.
            if (--job->helpers == 0) job->done.notify_one();
        }
    }

    std::mutex mutex_;
    std::condition_variable work_;
    std::list<Job*> jobs_;
};

// Never destroyed: its threads may still wait in it while the process ends.
Pool& pool()
{
    static Pool* pool = new Pool;
    return *pool;
}

} // namespace

void run(int rows, int band, Band function, const void* work)
{
    if (rows <= 0) return;
    band = std::max(band, 1);
    if (rows <= band) return function(work, 0, rows);
    Job job{function, work, rows, band};
    pool().run(job);
}

Unhurried::Unhurried() : before_(std::exchange(isUnhurried, true)) {}

Unhurried::~Unhurried()
{
    isUnhurried = before_;
}

int threads()
{
    return pool().size;
}

} // namespace vc::rows
