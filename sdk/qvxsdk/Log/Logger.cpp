#include "qvxsdk/Log/Logger.h"
#include "platform/log/writer.h"
#include <atomic>
#include <cstdarg>
#include <ctime>
#include <memory>
#include <mutex>
#include <sys/time.h>
#include <unistd.h>

namespace QVXSDK::Log {
namespace {

const char logTag[] = "Logger";

// Shared, so that a writer outlives `stop` while another thread is still logging.
std::mutex lock;
std::shared_ptr<vc::log::Writer> writer;
std::atomic<QvxLogLevel> threshold{LOG_LEVEL_NONE};
std::atomic<bool> delayed{false};

std::shared_ptr<vc::log::Writer> currentWriter()
{
    std::lock_guard guard(lock);
    return writer;
}

std::string now()
{
    timeval time{};
    gettimeofday(&time, nullptr);
    tm local{};
    localtime_r(&time.tv_sec, &local);
    char text[64];
    snprintf(text, sizeof text, "%04d-%02d-%02d %02d:%02d:%02d.%03d", local.tm_year + 1900, local.tm_mon + 1,
             local.tm_mday, local.tm_hour, local.tm_min, local.tm_sec, static_cast<int>(time.tv_usec / 1000));
    return text;
}

std::string record(QvxLogLevel level, uint32_t threadId, const std::string& tag, const std::string& function,
                   int line, const std::string& message)
{
    std::string name = levelName(level);
    name.resize(8, ' ');
    return "[" + now() + "] " + name + " [" + std::to_string(threadId) + "] " + tag + ":" + function + ":" +
           std::to_string(line) + " " + message;
}

} // namespace

void Logger::start(QvxLogLevel level, QvxLogType type, const std::string& path)
{
    if (currentWriter()) return;
    auto next = std::make_shared<vc::log::Writer>(STDOUT_FILENO);
    if (!path.empty() && !next->open(path).get())
        next->write(record(LOG_LEVEL_WARNING, static_cast<uint32_t>(gettid()), logTag, __func__, __LINE__,
                           "Failed to open \"" + path + "\"! Logs will be output to stdout."));
    delayed = type == LOG_TYPE_DELAYED;
    std::lock_guard guard(lock);
    writer = std::move(next);
    threshold = level;
}

void Logger::stop(bool waitForQueue)
{
    std::shared_ptr<vc::log::Writer> last;
    {
        std::lock_guard guard(lock);
        threshold = LOG_LEVEL_NONE;
        last = std::move(writer);
        writer = nullptr;
    }
    if (last && waitForQueue) last->flush();
}

QvxLogLevel Logger::getLevel()
{
    return threshold.load(std::memory_order_relaxed);
}

void Logger::log(QvxLogLevel level, uint32_t threadId, const std::string& tag, const std::string& function,
                 int line, const std::string& message)
{
    if (level > getLevel()) return;
    const auto target = currentWriter();
    if (!target) return;
    target->write(record(level, threadId, tag, function, line, message));
    if (!delayed) target->flush();
}

void Logger::writeLine(const std::string& text)
{
    const auto target = currentWriter();
    if (!target) return;
    target->write(now() + " " + text);
    target->flush();
}

void Logger::logFormatted(QvxLogLevel level, const char* tag, const char* function, int line,
                          const char* format, ...)
{
    char message[1023];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(message, sizeof message, format, arguments);
    va_end(arguments);
    log(level, static_cast<uint32_t>(gettid()), tag, function, line, message);
}

const char* levelName(QvxLogLevel level)
{
    static constexpr const char* names[] = {"NONE", "CRITICAL", "ERROR", "WARNING",
                                            "INFO", "DEBUG",    "DEBUG2"};
    const int index = static_cast<int>(level) + 1;
    return index >= 0 && index < static_cast<int>(std::size(names)) ? names[index] : "UNKNOWN";
}

const char* typeName(QvxLogType type)
{
    return type == LOG_TYPE_DELAYED ? "DELAYED" : type == LOG_TYPE_REALTIME ? "REALTIME" : "UNKNOWN";
}

} // namespace QVXSDK::Log
