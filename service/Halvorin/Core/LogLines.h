// What the service's logs share. A request writes several lines, so a line must cost no system call.
#pragma once
#include "platform/tasks/queue.h"
#include <QByteArrayList>
#include <mutex>

// The local time as "hh:mm:ss.zzz". QTime::currentTime() would examine the time zone's file on every call.
QByteArray logTime(char beforeMilliseconds = '.');
char levelLetter(QtMsgType type);

// Passes lines on in order, a few milliseconds later and on a thread of its own. Any thread may call.
class LineBatcher {
public:
    // Calls of `write` never overlap, and it must not log.
    explicit LineBatcher(std::function<void(const QByteArrayList& lines)> write) : m_write(std::move(write))
    {
    }
    ~LineBatcher();

    void append(const QByteArray& line);
    // Passes the pending lines on now, on the caller's thread.
    void flush();

private:
    const std::function<void(const QByteArrayList&)> m_write;
    std::mutex m_writeMutex, m_pendingMutex;
    QByteArrayList m_pending;
    vc::tasks::Queue m_thread;
};
