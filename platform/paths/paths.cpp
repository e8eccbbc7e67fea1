#include "platform/paths/paths.h"
#include "platform/files/files.h"
#include <cstdlib>
#include <dlfcn.h>
#include <pwd.h>
#include <stdexcept>
#include <sys/stat.h>
#include <unistd.h>

namespace vc::paths {
namespace {

namespace fs = std::filesystem;

fs::path home()
{
    if (const char* home = std::getenv("HOME"); home && home[0] == '/') return home;
    const passwd* user = getpwuid(getuid());
    return user && user->pw_dir ? user->pw_dir : "/";
}

fs::path existing(const fs::path& folder)
{
    std::error_code ignored;
    fs::create_directories(folder.parent_path(), ignored);
    ::mkdir(folder.c_str(), 0700);
    return folder;
}

bool isPrivate(const fs::path& folder)
{
    struct stat info {};
    return lstat(folder.c_str(), &info) == 0 && S_ISDIR(info.st_mode) && info.st_uid == getuid() &&
           (info.st_mode & 077) == 0;
}

// A link in the user's cache names a folder whose name nobody could guess, so that all programs agree on it.
fs::path unguessable(const fs::path& link)
{
    const files::FolderLock lock(link.parent_path());
    std::error_code error;
    if (const fs::path folder = fs::read_symlink(link, error); !error && isPrivate(folder)) return folder;
    std::string folder = "/tmp/vireocast-XXXXXX";
    const fs::path next = link.string() + ".new";
    fs::remove(next, error);
    if (mkdtemp(folder.data())) fs::create_symlink(folder, next, error);
    if (!isPrivate(folder) || error) throw std::runtime_error("Cannot create a private folder in /tmp");
    fs::rename(next, link);
    return folder;
}

// The XDG base directory rules say to ignore relative values.
fs::path base(const char* variable, const char* belowHome)
{
    const char* value = std::getenv(variable);
    return value && value[0] == '/' ? fs::path(value) : home() / belowHome;
}

} // namespace

fs::path config()
{
    return existing(base("XDG_CONFIG_HOME", ".config") / "Quorvane");
}
fs::path state()
{
    return existing(base("XDG_STATE_HOME", ".local/state") / "Quorvane");
}
fs::path cache()
{
    return existing(base("XDG_CACHE_HOME", ".cache") / "Quorvane");
}

fs::path runtime()
{
    if (const char* value = std::getenv("XDG_RUNTIME_DIR"); value && value[0] == '/')
        return existing(fs::path(value) / "vireocast");
    // Without a login session, use a private folder in the shared temporary one.
    // Another user can have taken its name.
    const fs::path link = cache() / "runtime";
    std::error_code error;
    if (const fs::path folder = fs::read_symlink(link, error); !error && isPrivate(folder)) return folder;
    const fs::path folder = existing("/tmp/vireocast-" + std::to_string(getuid()));
    return isPrivate(folder) ? folder : unguessable(link);
}

fs::path program()
{
    Dl_info info{};
    if (!dladdr(reinterpret_cast<void*>(&program), &info) || !info.dli_fname) return fs::current_path();
    std::error_code ignored;
    const fs::path self = fs::canonical(info.dli_fname, ignored);
    return self.empty() ? fs::current_path() : self.parent_path();
}

} // namespace vc::paths
