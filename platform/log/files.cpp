#include "platform/log/files.h"
#include "platform/files/files.h"
#include <charconv>
#include <chrono>
#include <ctime>
#include <fcntl.h>
#include <optional>
#include <set>
#include <sys/stat.h>
#include <unistd.h>

namespace vc::log {
namespace {

namespace fs = std::filesystem;

std::string local(const char* format, int daysAgo = 0)
{
    const std::time_t now = std::time(nullptr);
    std::tm day{};
    localtime_r(&now, &day);
    day.tm_mday -= daysAgo;
    if (daysAgo) {
        day.tm_hour = 12; // avoids daylight-saving transitions
        day.tm_isdst = -1;
        std::mktime(&day);
    }
    char text[32];
    return {text, std::strftime(text, sizeof text, format, &day)};
}

// The number that follows `prefix` in a file's name.
std::optional<int> numberAfter(const std::string& prefix, const std::string& name)
{
    int number = 0;
    if (!name.starts_with(prefix)) return {};
    const auto [end, error] = std::from_chars(name.data() + prefix.size(), name.data() + name.size(), number);
    if (error != std::errc() || end == name.data() + prefix.size()) return {};
    return number;
}

void createPrivate(const fs::path& folder)
{
    if (folder.empty() || fs::exists(folder)) return;
    createPrivate(folder.parent_path());
    ::mkdir(folder.c_str(), 0700);
}

} // namespace

RunFiles RunFiles::claim(const fs::path& root, const std::string& prefix)
{
    RunFiles run{root / local("%Y%m%d"), {}};
    createPrivate(run.folder);
    const vc::files::FolderLock lock(run.folder);

    std::set<int> used;
    std::error_code ignored;
    for (const auto& entry : fs::directory_iterator(run.folder, ignored))
        if (const auto id = numberAfter(prefix + "_", entry.path().filename())) used.insert(*id);
    timespec now{};
    clock_gettime(CLOCK_REALTIME, &now);
    int id = static_cast<int>(now.tv_nsec / 1'000'000);
    while (used.contains(id)) ++id;
    run.prefix = prefix + "_" + std::to_string(id) + "_";
    // Create the file before releasing the lock: it marks the id as taken.
    const int first = ::open(run.file(0).c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0600);
    if (first >= 0) ::close(first);
    return run;
}

fs::path RunFiles::file(int index) const
{
    return folder / (prefix + std::to_string(index) + ".log");
}

void RunFiles::removeOld(int index) const
{
    std::error_code ignored;
    for (const auto& entry : fs::directory_iterator(folder, ignored)) {
        const auto number = numberAfter(prefix, entry.path().filename());
        if (number && *number != 0 && *number < index - 2) fs::remove(entry.path(), ignored);
    }
}

void removeOldDays(const fs::path& root)
{
    const std::set<std::string> kept{local("%Y%m%d"), local("%Y%m%d", 1), local("%Y%m%d", 2)};
    std::error_code ignored;
    for (const auto& entry : fs::directory_iterator(root, ignored))
        if (entry.is_directory(ignored) && !entry.is_symlink(ignored) &&
            !kept.contains(entry.path().filename()))
            fs::remove_all(entry.path(), ignored);
}

} // namespace vc::log
