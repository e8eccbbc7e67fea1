// The process-wide log, shared by the program and its plug-ins.
//
//   VC_LOG(Warning, "Cannot open %s", path.c_str());        from any thread; never waits for the disk
//   VC_TRACE("MainWindow::onStart");                        writes when the scope begins and ends
//
// A disabled line or trace costs one integer comparison. Lines before start() and after stop() are dropped,
// so libraries may always log. (No macro is named LOG, because glog defines one.)
#pragma once
#include "platform/api.h"
#include <atomic>
#include <filesystem>
#include <string>
#include <string_view>

namespace vc::log {

enum class Level { Debug = 100, Info = 300, Warning = 500, Error = 700, Fatal = 1000 };

// Where the files of a program lie: <root>/<yyyymmdd>/<prefix>_<run>_<index>….log
struct Files {
    std::filesystem::path root; // empty: $XDG_STATE_HOME/Quorvane/Vireocast/DebugInfo/Log
    std::string prefix = "VireocastLog";
    bool removeOld = true; // a run keeps its first file and its last three, the root its last three days
};

// Opens the first file of this run in today's folder, where the whole run stays. Returns false when no file
// could be opened; lines are then dropped.
VC_API bool start(const Files& files = {});
// Switches to the next file. The switch is queued like a line, so it never blocks and loses nothing.
VC_API void rollOver();
VC_API void flush(); // all lines so far are in the file
VC_API void stop();
VC_API std::filesystem::path root();   // all days
VC_API std::filesystem::path folder(); // this run's day; empty before start()

// The minimum level that is written; Info by default.
VC_API void setLevel(Level least);
VC_API void write(Level level, const char* file, int line, const char* function, std::string_view text);
VC_API void print(Level level, const char* file, int line, const char* function, const char* format, ...)
    __attribute__((format(printf, 5, 6)));

namespace detail {
VC_API extern std::atomic<int> leastLevel;
VC_API extern std::atomic<int> leastTrace;
VC_API void trace(const char* label, std::string_view function, int type);
} // namespace detail

inline bool enabled(Level level)
{
    return static_cast<int>(level) >= detail::leastLevel.load(std::memory_order_relaxed);
}

// Trace types 0 to 3 are written at the levels Debug to Error. Types below the minimum are dropped.
inline bool traced(int type)
{
    return type >= detail::leastTrace.load(std::memory_order_relaxed);
}
inline Level levelOfTrace(int type)
{
    constexpr Level levels[] = {Level::Debug, Level::Info, Level::Warning, Level::Error};
    return type >= 0 && type < 4 ? levels[type] : Level::Fatal;
}
inline void setLeastTrace(int type)
{
    detail::leastTrace.store(type, std::memory_order_relaxed);
}

// Writes a line when a scope begins and one when it ends, by whatever path. The name must outlive it.
class Trace {
public:
    explicit Trace(const char* function, int type = 1) : function_(function), type_(type)
    {
        if (traced(type_)) detail::trace("EntryFunction", function_, type_);
    }
    ~Trace()
    {
        if (traced(type_)) detail::trace("LeaveFunction", function_, type_);
    }
    Trace(const Trace&) = delete;
    Trace& operator=(const Trace&) = delete;

private:
    const char* function_;
    int type_;
};

} // namespace vc::log

#define VC_LOG(level, ...)                                                                                   \
    do {                                                                                                     \
        if (::vc::log::enabled(::vc::log::Level::level))                                                     \
            ::vc::log::print(::vc::log::Level::level, __FILE__, __LINE__, __func__, __VA_ARGS__);            \
    } while (false)

#define VC_TRACE(...) const ::vc::log::Trace vcTrace(__VA_ARGS__)
