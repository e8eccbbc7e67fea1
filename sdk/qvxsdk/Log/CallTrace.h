// Logs one call of the host, from "Enter" to "Leave".
#pragma once
#include "qvxsdk/Log/Logger.h"

namespace QVXSDK::Log {

class CallTrace {
public:
    CallTrace(const char* tag, const char* function) : logTag(tag), mFunction(function)
    {
        QVX_LOG_AS(mFunction, DEBUG, "Enter");
    }
    ~CallTrace() { QVX_LOG_AS(mFunction, DEBUG, "Leave"); }
    CallTrace(const CallTrace&) = delete;

private:
    const char* const logTag; // under this name for the macro
    const char* const mFunction;
};

} // namespace QVXSDK::Log
