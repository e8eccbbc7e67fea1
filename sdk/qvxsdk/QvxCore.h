// Start and end of the SDK. A host calls init before anything else and uninit when it has deleted its
// last graph and device; both from the same thread, never from a callback of the SDK. After uninit, init
// may be called again.
#pragma once
#include <exception>
#include <qvxsdk/Log/QvxLogLevel.h>
#include <qvxsdk/QvxExport.h>
#include <qvxsdk/QvxResult.h>
#include <string>
#include <utility>

namespace QVXSDK {

class QVXSDK_API QvxCore {
public:
    // The SDK logs to `logPath`, or to standard output when that is null, empty or cannot be opened. Always
    // returns SUCCESS; a second call changes nothing. Throws std::system_error when no thread can be created.
    static QvxResult init(Log::QvxLogLevel level, Log::QvxLogType type, const char* logPath);
    static void uninit();
    // For a host that ends without uninit: waits for the disk with the recordings of cameras that have
    // closed.
    static void completeRecordings();
    static const char* getVersion();
};

// For callers that guard the making of a graph.
class QVXSDK_API QvxInitException : public std::exception {
public:
    explicit QvxInitException(std::string message) : mMessage(std::move(message)) {}
    const char* what() const noexcept override { return mMessage.c_str(); }

private:
    std::string mMessage;
};

} // namespace QVXSDK
