// Runs blocking jobs one after another off the GUI thread and returns each result to the GUI thread.
//
//     worker.post([] { return slowCall(); }, [](int result) { … });
//
// The thread exists only while there is work. Destruction waits for the jobs and drops their callbacks.
// Where the owner must be able to go away without waiting, use a JobQueue instead.
#pragma once
#include <QObject>
#include <QThreadPool>
#include <functional>

class SerialWorker {
public:
    SerialWorker() { m_pool.setMaxThreadCount(1); }

    void post(std::function<void()> job) { m_pool.start(std::move(job)); }

    template <class Job, class Callback>
    void post(Job job, Callback callback)
    {
        ++m_pending;
        m_pool.start([this, job = std::move(job), callback = std::move(callback)] {
            QMetaObject::invokeMethod(
                &m_receiver,
                [this, callback, result = job()] {
                    --m_pending;
                    callback(result);
                },
                Qt::QueuedConnection);
        });
    }

    // Every callback has been called.
    bool isIdle() const { return m_pending == 0; }
    // Blocks until every job has run. The callbacks still come from the event loop.
    void wait() { m_pool.waitForDone(); }

private:
    int m_pending = 0;
    QObject m_receiver;
    QThreadPool m_pool; // last, so that it is joined first
};
