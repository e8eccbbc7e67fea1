#include "platform/log/log.h"
#include "platform/log/files.h"
#include "platform/log/writer.h"
#include "platform/paths/paths.h"
#include <chrono>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <memory>
#include <mutex>
#include <pthread.h>
#include <shared_mutex>
#include <unistd.h>

namespace vc::log {
namespace {

// The next file follows even if nobody calls rollOver(), so that a run never takes more than four of these.
constexpr std::size_t largestFile = 16 << 20;

struct Run {
    Writer writer;
    Files files;
    RunFiles names;
    int index = 0;
    std::atomic<std::size_t> size = 0; // of the current file
    const pid_t process = getpid();
};

// Logging threads share the lock; only start and stop take it exclusively. Never destroyed, because threads
// may log until the process ends.
struct State {
    std::shared_mutex mutex;
    std::mutex switching; // orders two roll-overs
    std::unique_ptr<Run> run;
};

State& state()
{
    static State& state = *new State;
    return state;
}

const char* name(Level level)
{
    switch (level) {
    case Level::Debug:
        return "DEBUG";
    case Level::Info:
        return "INFO";
    case Level::Warning:
        return "WARNING";
    case Level::Error:
        return "ERROR";
    case Level::Fatal:
        return "FATAL";
    }
    return "?";
}

struct Now {
    std::tm local{};
    int milliseconds = 0;

    Now()
    {
        timespec now{};
        clock_gettime(CLOCK_REALTIME, &now);
        localtime_r(&now.tv_sec, &local);
        milliseconds = static_cast<int>(now.tv_nsec / 1'000'000);
    }
};

// The caller holds the lock of the state.
void switchFile(Run& run)
{
    std::lock_guard order(state().switching);
    const int index = ++run.index;
    run.size = 0;
    run.writer.open(run.names.file(index));
    if (run.files.removeOld) run.writer.queue([names = run.names, index] { names.removeOld(index); });
}

} // namespace

namespace detail {

std::atomic<int> leastLevel{static_cast<int>(Level::Info)};
std::atomic<int> leastTrace{1};

void trace(const char* label, std::string_view function, int type)
{
    const Level level = levelOfTrace(type);
    if (!enabled(level)) return;
    const Now now;
    char text[512];
    const int length = std::snprintf(
        text, sizeof text, "\nAutoLoggerTime => %02d:%02d:%02d:%03d, %s => %.*s, ThreadId => 0x%lx",
        now.local.tm_hour, now.local.tm_min, now.local.tm_sec, now.milliseconds, label,
        static_cast<int>(function.size()), function.data(), pthread_self());
    write(level, __FILE__, __LINE__, "trace",
          std::string_view(text, std::min<std::size_t>(length, sizeof text - 1)));
}

} // namespace detail

bool start(const Files& files)
{
    stop();
    // Flush the last lines when a program exits without calling stop().
    static const int atExit = std::atexit(stop);
    (void)atExit;
    auto run = std::make_unique<Run>();
    run->files = files;
    if (run->files.root.empty()) run->files.root = root();
    run->names = RunFiles::claim(run->files.root, run->files.prefix);
    const bool opened = run->writer.open(run->names.file(0)).get();
    if (run->files.removeOld) run->writer.queue([root = run->files.root] { removeOldDays(root); });
    std::unique_lock lock(state().mutex);
    state().run = std::move(run);
    return opened;
}

void rollOver()
{
    std::shared_lock lock(state().mutex);
    if (state().run) switchFile(*state().run);
}

void flush()
{
    std::shared_lock lock(state().mutex);
    if (state().run) state().run->writer.flush();
}

void stop()
{
    std::unique_ptr<Run> ended;
    std::unique_lock lock(state().mutex);
    ended.swap(state().run);
    lock.unlock();
    // A forked child has no writer to wait for.
    if (ended && ended->process != getpid()) (void)ended.release();
}

std::filesystem::path root()
{
    return paths::state() / "Vireocast/DebugInfo/Log";
}

std::filesystem::path folder()
{
    std::shared_lock lock(state().mutex);
    return state().run ? state().run->names.folder : std::filesystem::path();
}

void setLevel(Level least)
{
    detail::leastLevel.store(static_cast<int>(least), std::memory_order_relaxed);
}

void write(Level level, const char* file, int line, const char* function, std::string_view text)
{
    if (!enabled(level)) return;
    std::shared_lock lock(state().mutex);
    if (!state().run) return;
    const Now now;
    const char* slash = std::strrchr(file, '/');
    char head[256];
    const int printed = std::snprintf(
        head, sizeof head, "%04d/%02d/%02d %02d:%02d:%02d.%03d\t%s [%s->%s:%d]\t", now.local.tm_year + 1900,
        now.local.tm_mon + 1, now.local.tm_mday, now.local.tm_hour, now.local.tm_min, now.local.tm_sec,
        now.milliseconds, name(level), slash ? slash + 1 : file, function, line);
    Run& run = *state().run;
    const std::string_view start(head, std::min<std::size_t>(printed, sizeof head - 1));
    run.writer.write(start, text);
    // Only the thread whose line exceeds the limit switches the file.
    const std::size_t length = start.size() + text.size() + 1, before = run.size.fetch_add(length);
    if (before < largestFile && before + length >= largestFile) switchFile(run);
}

void print(Level level, const char* file, int line, const char* function, const char* format, ...)
{
    char text[1024];
    va_list arguments;
    va_start(arguments, format);
    va_list again;
    va_copy(again, arguments);
    const int length = std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    if (length >= 0 && length < static_cast<int>(sizeof text)) {
        write(level, file, line, function, {text, static_cast<std::size_t>(length)});
    } else if (length > 0) {
        std::string all(static_cast<std::size_t>(length) + 1, '\0');
        std::vsnprintf(all.data(), all.size(), format, again);
        all.pop_back();
        write(level, file, line, function, all);
    }
    va_end(again);
}

} // namespace vc::log
