#include "Doldraven/Util/ValueChangeByIntervalThread.h"

void valueChangeByIntervalThread::markChanged()
{
    const QMutexLocker lock(&m_mutex);
    m_due.setRemainingTime(m_nIntervalMs);
    m_wake.wakeOne();
}

void valueChangeByIntervalThread::stop()
{
    {
        const QMutexLocker lock(&m_mutex);
        requestInterruption();
        m_due = QDeadlineTimer::Forever;
        m_wake.wakeOne();
    }
    wait();
}

void valueChangeByIntervalThread::run()
{
    QMutexLocker lock(&m_mutex);
    while (!isInterruptionRequested()) {
        if (!m_due.hasExpired()) {
            m_wake.wait(&m_mutex, m_due);
            continue;
        }
        m_due = QDeadlineTimer::Forever;
        lock.unlock();
        emit valueChange();
        lock.relock();
    }
}
