// The SDK's own diagnostic log: one line per record, to the file that the host named to
// QvxCore::init, else to standard output.
//
// A class that logs has a constant `logTag` with its name, either as a member or in its source file,
// and writes
//
//     QVX_LOG(WARNING, "Unknown source ID %d.", id);
//
// The level is a name of QvxLogLevel. Below the threshold a log line costs one comparison: its
// arguments are not even evaluated.
#pragma once
#include <cstdint>
#include <qvxsdk/Log/QvxLogLevel.h>
#include <string>

#define QVX_LOG(level, ...) QVX_LOG_AS(__func__, level, __VA_ARGS__)

// For lambdas and static callbacks, whose own names would be meaningless in the log.
#define QVX_LOG_AS(function, level, ...)                                                                     \
    do {                                                                                                     \
        if (::QVXSDK::Log::Logger::getLevel() >= ::QVXSDK::Log::LOG_LEVEL_##level)                           \
            ::QVXSDK::Log::Logger::logFormatted(::QVXSDK::Log::LOG_LEVEL_##level, logTag, function,          \
                                                __LINE__, __VA_ARGS__);                                      \
    } while (false)

namespace QVXSDK::Log {

class Logger {
public:
    static void start(QvxLogLevel level, QvxLogType type, const std::string& path);
    // `waitForQueue`: every record that was logged before is written first.
    static void stop(bool waitForQueue);

    static QvxLogLevel getLevel();
    static void log(QvxLogLevel level, uint32_t threadId, const std::string& tag, const std::string& function,
                    int line, const std::string& message);
    // Time and text, whatever the level: the banner at the start.
    static void writeLine(const std::string& text);

    // Formats at most 1022 characters and logs them for the calling thread.
    static void logFormatted(QvxLogLevel level, const char* tag, const char* function, int line,
                             const char* format, ...) __attribute__((format(printf, 5, 6)));
};

const char* levelName(QvxLogLevel level); // "WARNING"; "UNKNOWN" for a value without a name
const char* typeName(QvxLogType type);    // "DELAYED"

} // namespace QVXSDK::Log
