// Turns a burst of changes into one valueChange(), emitted from this thread once no change has been marked
// for the interval. It needs no event loop; code that has one can use a single-shot QTimer instead.
#pragma once
#include <QDeadlineTimer>
#include <QMutex>
#include <QThread>
#include <QWaitCondition>

class valueChangeByIntervalThread : public QThread {
    Q_OBJECT
public:
    explicit valueChangeByIntervalThread(int intervalMs = 100) : m_nIntervalMs(intervalMs) {}
    ~valueChangeByIntervalThread() override { stop(); }

    // Thread-safe.
    void markChanged();
    // Ends the thread and waits for it. A pending change is dropped.
    void stop();

signals:
    void valueChange();

protected:
    void run() override;

private:
    const int m_nIntervalMs;
    QMutex m_mutex;
    QWaitCondition m_wake;
    QDeadlineTimer m_due{QDeadlineTimer::Forever};
};
