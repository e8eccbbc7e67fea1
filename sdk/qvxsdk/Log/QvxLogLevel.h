// How much the SDK logs, and whether it writes at once.
#pragma once

namespace QVXSDK::Log {

enum QvxLogLevel : int {
    LOG_LEVEL_NONE = -1,
    LOG_LEVEL_CRITICAL = 0,
    LOG_LEVEL_ERROR = 1,
    LOG_LEVEL_WARNING = 2,
    LOG_LEVEL_INFO = 3,
    LOG_LEVEL_DEBUG = 4,
    LOG_LEVEL_DEBUG2 = 5,
};

enum QvxLogType : int {
    LOG_TYPE_DELAYED = 0, // records are written by a background thread
    LOG_TYPE_REALTIME = 1,
};

} // namespace QVXSDK::Log
