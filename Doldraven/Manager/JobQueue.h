// The blocking jobs of one shared object, in the order in which they were posted. They keep the object alive,
// so dropping the last pointer to it never waits; where the owner must wait, use a SerialWorker.
//
//     void Device::post(Job job) { m_jobs.post(shared_from_this(), [this, job] { job(*this); }); }
#pragma once
#include <QThreadPool>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <utility>

class JobQueue {
public:
    explicit JobQueue(QThreadPool& pool) : m_pool(pool) {}

    // May be called from any thread. `owner` holds this queue.
    void post(std::shared_ptr<void> owner, std::function<void()> job)
    {
        const std::lock_guard lock(m_mutex);
        m_jobs.push_back(std::move(job));
        if (!std::exchange(m_working, true)) m_pool.start([this, owner = std::move(owner)] { run(); });
    }

private:
    void run()
    {
        while (true) {
            std::unique_lock lock(m_mutex);
            m_working = !m_jobs.empty();
            if (!m_working) return;
            const auto job = std::move(m_jobs.front());
            m_jobs.pop_front();
            lock.unlock();
            job();
        }
    }

    QThreadPool& m_pool;
    std::mutex m_mutex;
    std::deque<std::function<void()>> m_jobs;
    bool m_working = false;
};
