#include "service/Halvorin/Core/LogLines.h"
#include <ctime>

static constexpr std::chrono::milliseconds batchDelay(10);

QByteArray logTime(char beforeMilliseconds)
{
    std::timespec now{};
    std::timespec_get(&now, TIME_UTC);
    thread_local std::time_t second = 0;
    thread_local char clock[13]{};
    if (std::exchange(second, now.tv_sec) != now.tv_sec) {
        std::tm local{};
        std::strftime(clock, 9, "%H:%M:%S", localtime_r(&second, &local));
    }
    clock[8] = beforeMilliseconds;
    for (long i = 11, rest = now.tv_nsec / 1'000'000; i > 8; --i, rest /= 10)
        clock[i] = char('0' + rest % 10);
    return clock;
}

const char* levelLetter(QtMsgType type)
{
    switch (type) {
    case QtInfoMsg:
        return "I";
    case QtWarningMsg:
        return "W";
    case QtCriticalMsg:
        return "C";
    case QtFatalMsg:
        return "F";
    default:
        return "D";
    }
}

LineBatcher::~LineBatcher()
{
    m_thread.stop();
    flush();
}

void LineBatcher::append(std::initializer_list<QByteArrayView> line)
{
    const std::lock_guard lock(m_pendingMutex);
    if (m_pending.isEmpty()) m_thread.post([this] { flush(); }, batchDelay);
    for (const QByteArrayView piece : line) m_pending.append(piece);
}

void LineBatcher::flush()
{
    const std::lock_guard writing(m_writeMutex);
    std::unique_lock lock(m_pendingMutex);
    const QByteArray lines = std::exchange(m_pending, {});
    lock.unlock();
    if (!lines.isEmpty()) m_write(lines);
}
