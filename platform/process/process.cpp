#include "platform/process/process.h"
#include "platform/descriptor.h"
#include "platform/files/files.h"
#include <charconv>
#include <csignal>
#include <cstring>
#include <dirent.h>
#include <fcntl.h>
#include <fstream>
#include <memory>
#include <spawn.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace vc::process {
namespace {

using Folder = std::unique_ptr<DIR, decltype([](DIR* folder) { closedir(folder); })>;

std::string proc(int id, const char* file)
{
    return "/proc/" + std::to_string(id) + "/" + file;
}

// Calls `visit` for every entry of the folder whose name is a number.
template <class Tell>
void numbers(const std::string& path, Tell visit)
{
    const Folder folder(opendir(path.c_str()));
    if (!folder) return;
    while (const dirent* entry = readdir(folder.get())) {
        int number = 0;
        const char* end = entry->d_name + std::strlen(entry->d_name);
        if (std::from_chars(entry->d_name, end, number).ptr == end)
            visit(dirfd(folder.get()), entry->d_name, number);
    }
}

std::string program(int id)
{
    std::error_code unreadable;
    std::string path = std::filesystem::read_symlink(proc(id, "exe"), unreadable);
    constexpr std::string_view replaced = " (deleted)"; // replaced by an update while running
    if (path.ends_with(replaced)) path.resize(path.size() - replaced.size());
    return path;
}

bool sameFile(const struct stat& one, const struct stat& other)
{
    if (one.st_ino == other.st_ino && one.st_dev == other.st_dev) return true;
    return (S_ISCHR(one.st_mode) || S_ISBLK(one.st_mode)) &&
           (one.st_mode & S_IFMT) == (other.st_mode & S_IFMT) && one.st_rdev == other.st_rdev;
}

} // namespace

std::string name(int id)
{
    if (const std::string path = program(id); !path.empty()) return path.substr(path.rfind('/') + 1);
    // Truncated to 15 characters, but readable for every user's processes.
    return files::firstLine(proc(id, "comm"));
}

std::string package(int id)
{
    std::ifstream flatpak(proc(id, "root/.flatpak-info"));
    for (std::string line; std::getline(flatpak, line);)
        if (line.starts_with("name=")) return line.substr(5);
    const std::string path = program(id);
    constexpr std::string_view snaps = "/snap/";
    if (!path.starts_with(snaps)) return {};
    return path.substr(snaps.size(), path.find('/', snaps.size()) - snaps.size());
}

std::vector<int> all()
{
    std::vector<int> ids;
    numbers("/proc", [&](int, const char*, int id) { ids.push_back(id); });
    return ids;
}

std::vector<int> running(std::string_view wanted)
{
    const bool isPath = wanted.starts_with('/');
    std::vector<int> found = all();
    std::erase_if(found, [&](int id) { return (isPath ? program(id) : name(id)) != wanted; });
    return found;
}

bool terminate(int id)
{
    return id > 0 && kill(id, SIGTERM) == 0;
}

std::vector<int> holders(const std::filesystem::path& file)
{
    std::vector<int> found;
    struct stat wanted {};
    if (stat(file.c_str(), &wanted) != 0) return found;
    numbers("/proc", [&](int, const char*, int id) {
        bool holds = false;
        numbers(proc(id, "fd"), [&](int folder, const char* entry, int) {
            struct stat open {};
            holds = holds || (fstatat(folder, entry, &open, 0) == 0 && sameFile(wanted, open));
        });
        if (holds) found.push_back(id);
    });
    return found;
}

// Returns the id of the new process, or 0. A silent one gets /dev/null as its standard streams; `output` is a
// file for what it prints.
static pid_t spawn(std::vector<std::string> command, const std::filesystem::path& folder,
                   char** environment = environ, bool silent = false, int output = -1)
{
    if (command.empty()) return 0;
    std::vector<char*> arguments;
    for (std::string& word : command) arguments.push_back(word.data());
    arguments.push_back(nullptr);

    // The child inherits neither our blocked signals nor our devices, sockets and locks.
    sigset_t none;
    sigemptyset(&none);
    posix_spawnattr_t attributes;
    posix_spawnattr_init(&attributes);
    posix_spawnattr_setsigmask(&attributes, &none);
    posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSID | POSIX_SPAWN_SETSIGMASK);
    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    if (output >= 0) posix_spawn_file_actions_adddup2(&files, output, STDOUT_FILENO);
    posix_spawn_file_actions_addclosefrom_np(&files, STDERR_FILENO + 1);
    if (!folder.empty()) posix_spawn_file_actions_addchdir_np(&files, folder.c_str());
    for (int stream = STDIN_FILENO; silent && stream <= STDERR_FILENO; ++stream)
        posix_spawn_file_actions_addopen(&files, stream, "/dev/null", O_RDWR, 0);
    pid_t child = 0;
    const int error = posix_spawnp(&child, arguments[0], &files, &attributes, arguments.data(), environment);
    posix_spawn_file_actions_destroy(&files);
    posix_spawnattr_destroy(&attributes);
    return error ? 0 : child;
}

// Somebody must wait for a child, or it leaves a zombie.
static void reapLater(pid_t child)
{
    std::thread([child] { waitpid(child, nullptr, 0); }).detach();
}

Child::Child(std::vector<std::string> command, const std::filesystem::path& folder)
    : id_(spawn(std::move(command), folder))
{
}

Child::~Child()
{
    if (started() && !exitStatus()) reapLater(id_);
}

std::optional<int> Child::exitStatus()
{
    int status = 0;
    const pid_t ended = started() && !exitStatus_ ? waitpid(id_, &status, WNOHANG) : 0;
    if (ended > 0) exitStatus_ = WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
    if (ended < 0) exitStatus_ = 255; // it is gone, and its status with it
    return exitStatus_;
}

void Child::kill()
{
    if (started() && !exitStatus()) ::kill(id_, SIGKILL);
}

std::vector<std::string> Child::commandLine() const
{
    std::vector<std::string> words;
    if (!started() || exitStatus_) return words;
    std::ifstream file("/proc/" + std::to_string(id_) + "/cmdline");
    for (std::string word; std::getline(file, word, '\0');) words.push_back(word);
    return words;
}

bool startDetached(std::vector<std::string> command, const std::filesystem::path& folder)
{
    return Child(std::move(command), folder).started();
}

static std::optional<int> waitFor(pid_t child, std::chrono::milliseconds limit, const std::stop_token& stop)
{
    using namespace std::chrono;
    if (!child) return std::nullopt;
    // waitpid() has no time limit of its own.
    for (const auto end = steady_clock::now() + limit;; std::this_thread::sleep_for(10ms)) {
        int status = 0;
        if (const pid_t ended = waitpid(child, &status, WNOHANG))
            return ended > 0 && WIFEXITED(status) ? std::optional(WEXITSTATUS(status)) : std::nullopt;
        if (stop.stop_requested() || steady_clock::now() >= end) break;
    }
    kill(child, SIGKILL);
    reapLater(child); // a process that hangs in a driver does not end at once
    return std::nullopt;
}

std::optional<int> run(std::vector<std::string> command, std::chrono::milliseconds limit,
                       std::stop_token stop)
{
    return waitFor(spawn(std::move(command), {}), limit, stop);
}

std::optional<std::string> output(std::vector<std::string> command, std::chrono::milliseconds limit,
                                  std::stop_token stop)
{
    const Descriptor file(memfd_create("output", MFD_CLOEXEC));
    if (!file || waitFor(spawn(std::move(command), {}, environ, false, file.get()), limit, stop) != 0)
        return std::nullopt;
    std::string text(std::size_t(std::max<off_t>(lseek(file.get(), 0, SEEK_END), 0)), '\0');
    return pread(file.get(), text.data(), text.size(), 0) == ssize_t(text.size()) ? std::optional(text)
                                                                                  : std::nullopt;
}

bool startIndependent(const std::filesystem::path& program)
{
    std::vector<char*> environment;
    for (char** entry = environ; entry && *entry; ++entry)
        if (!std::string_view(*entry).starts_with("LD_PRELOAD=")) environment.push_back(*entry);
    environment.push_back(nullptr);
    const pid_t child =
        spawn({program}, program.is_absolute() ? program.parent_path() : std::filesystem::path(),
              environment.data(), true);
    if (child) reapLater(child);
    return child != 0;
}

} // namespace vc::process
