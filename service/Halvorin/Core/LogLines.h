// Writes the lines of the service's logs. A request writes several lines, so a line must cost no system call.
#pragma once
#include "platform/tasks/queue.h"
#include <QByteArray>
#include <mutex>

// The local time as "hh:mm:ss.zzz". QTime::currentTime() would examine the time zone's file on every call.
QByteArray logTime(char beforeMilliseconds = '.');
const char* levelLetter(QtMsgType type);

// Passes lines on in order, a few milliseconds later and on a thread of its own. Any thread may call.
class LineBatcher {
public:
    // Calls of `write` never overlap, and it must not log.
    explicit LineBatcher(std::function<void(const QByteArray& lines)> write) : m_write(std::move(write)) {}
    ~LineBatcher();

    // The pieces of one line, including its line break.
    void append(std::initializer_list<QByteArrayView> line);
    // Passes the pending lines on now, on the caller's thread.
    void flush();

private:
    const std::function<void(const QByteArray&)> m_write;
    std::mutex m_writeMutex, m_pendingMutex;
    QByteArray m_pending;
    vc::tasks::Queue m_thread;
};
