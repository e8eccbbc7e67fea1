#include "platform/rows/rows.h"
#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <list>
#include <mutex>
#include <pthread.h>
#include <thread>

namespace vc::rows {
namespace {

struct Job {
    Band function;
    const void* work;
    int rows, band;
    std::atomic<int> next{0};
    int helpers = 0; // pool threads inside this job; guarded by the pool's mutex

    bool left() const { return next.load(std::memory_order_relaxed) < rows; }
    void take()
    {
        for (int first; (first = next.fetch_add(band, std::memory_order_relaxed)) < rows;)
            function(work, first, std::min(first + band, rows));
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

    void run(Job& job)
    {
        const int bands = (job.rows + job.band - 1) / job.band;
        {
            std::lock_guard lock(mutex_);
            jobs_.push_back(&job);
        }
        for (int i = std::min(bands, size) - 1; i > 0; --i) work_.notify_one();
        job.take();
        std::unique_lock lock(mutex_);
        jobs_.remove(&job);
        done_.wait(lock, [&] { return job.helpers == 0; });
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
                if (each->left() && (!job || each->helpers < job->helpers)) job = each;
            if (!job) {
                work_.wait(lock);
                continue;
            }
            ++job->helpers;
            lock.unlock();
            job->take();
            lock.lock();
            if (--job->helpers == 0) done_.notify_all();
        }
    }

    std::mutex mutex_;
    std::condition_variable work_, done_;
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

int threads()
{
    return pool().size;
}

} // namespace vc::rows
