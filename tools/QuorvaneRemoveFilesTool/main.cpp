// QuorvaneRemoveFilesTool FOLDER
// Removes a folder with all that it holds, once Vireocast has ended. Vireocast starts it while it closes, for
// files that it cannot remove while it uses them.
#include "platform/paths/paths.h"
#include "platform/process/process.h"
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <pwd.h>
#include <thread>
#include <unistd.h>

namespace fs = std::filesystem;
using namespace std::chrono_literals;

namespace {

enum ExitCode { Removed = 0, WrongUsage = -1, StillRunning = -2, NotRemoved = -3 };

constexpr int maxWaits = 21;

// Returns false if it still runs after all waits.
bool waitForVireocast()
{
    const fs::path program = fs::canonical(vc::paths::program()) / "Vireocast";
    for (int waits = 0; waits < maxWaits; ++waits) {
        if (vc::process::running(program.native()).empty()) return true;
        std::puts("Vireocast is currently running. Waiting for it to close...");
        std::fflush(stdout);
        std::this_thread::sleep_for(1s);
    }
    return false;
}

bool contains(const fs::path& folder, const fs::path& file)
{
    return std::ranges::mismatch(folder, file).in1 == folder.end();
}

// HOME can be wrong, as under sudo, so the user's entry in the system's list counts as well.
bool holdsHome(const fs::path& folder)
{
    const char* const variable = std::getenv("HOME");
    const passwd* const user = getpwuid(getuid());
    for (const char* const home : {variable, user ? static_cast<const char*>(user->pw_dir) : nullptr})
        if (home && *home && contains(folder, fs::weakly_canonical(home))) return true;
    return false;
}

// A trailing "/" or "/." would make the system follow a link.
fs::path withoutTrailingSlash(fs::path path)
{
    while (path.has_relative_path() && (path.filename().empty() || path.filename() == "."))
        path = path.parent_path();
    return path;
}

ExitCode removeFolder(const fs::path& folder)
{
    if (!fs::is_directory(folder)) {
        std::fputs("The path provided is not a directory or does not exist.\n", stderr);
        return Removed;
    }
    const fs::path resolved = fs::canonical(folder);
    if (!resolved.has_relative_path() || holdsHome(resolved)) {
        std::fputs("This folder must not be removed.\n", stderr);
        return NotRemoved;
    }
    fs::remove_all(folder); // of a link only the link itself
    return Removed;
}

} // namespace

int main(int count, char** arguments)
{
    if (count != 2) {
        std::fprintf(stderr, "Usage: %s <directory_path>\n", arguments[0]);
        return WrongUsage;
    }
    const fs::path folder = withoutTrailingSlash(arguments[1]);
    if (!folder.is_absolute()) {
        std::fputs("The path must be absolute.\n", stderr);
        return NotRemoved;
    }
    try {
        if (!waitForVireocast()) return StillRunning;
        return removeFolder(folder);
    } catch (const fs::filesystem_error& error) {
        std::fprintf(stderr, "Filesystem error: %s\n", error.what());
    } catch (const std::exception& error) {
        std::fprintf(stderr, "Exception: %s\n", error.what());
    }
    return NotRemoved;
}
