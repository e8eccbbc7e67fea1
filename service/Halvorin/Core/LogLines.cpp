#include "service/Halvorin/Core/LogLines.h"
#include <ctime>

static constexpr std::chrono::milliseconds batchDelay(10);

QByteArray logTime(char beforeMilliseconds)
{
    std::timespec now{};
    std::timespec_get(&now, TIME_UTC);
    std::tm local{};
    localtime_r(&now.tv_sec, &local);
    char text[48];
    std::snprintf(text, sizeof text, "%02d:%02d:%02d%c%03d", local.tm_hour, local.tm_min, local.tm_sec,
                  beforeMilliseconds, int(now.tv_nsec / 1'000'000));
    return text;
}

char levelLetter(QtMsgType type)
{
    switch (type) {
    case QtInfoMsg:
        return 'I';
    case QtWarningMsg:
        return 'W';
    case QtCriticalMsg:
        return 'C';
    case QtFatalMsg:
        return 'F';
    default:
        return 'D';
    }
}

LineBatcher::~LineBatcher()
{
    m_thread.stop();
    flush();
}

void LineBatcher::append(const QByteArray& line)
{
    const std::lock_guard lock(m_pendingMutex);
    if (m_pending.isEmpty()) m_thread.post([this] { flush(); }, batchDelay);
    m_pending.append(line);
}

void LineBatcher::flush()
{
    const std::lock_guard writing(m_writeMutex);
    std::unique_lock lock(m_pendingMutex);
    const QByteArrayList lines = std::exchange(m_pending, {});
    lock.unlock();
    if (!lines.isEmpty()) m_write(lines);
}
