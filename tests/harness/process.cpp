#include "process.h"
#include <cerrno>
#include <chrono>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <fstream>
#include <sstream>
#include <stdexcept>
#include <sys/file.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>
#include <utility>

namespace vc::harness {
namespace {

namespace fs = std::filesystem;
const std::string prefix = "vireocast-test-";

// A folder's lock is released when its process ends, so a folder that can be locked is orphaned.
void sweep(const fs::path& parent)
{
    std::error_code ignored;
    for (const auto& entry : fs::directory_iterator(parent, ignored)) {
        if (entry.path().filename().string().rfind(prefix, 0) != 0) continue;
        struct stat info {};
        if (lstat(entry.path().c_str(), &info) != 0 || info.st_uid != getuid() || !S_ISDIR(info.st_mode))
            continue;
        if (std::time(nullptr) - info.st_ctime < 60) continue; // perhaps not locked yet
        const int fd = open(entry.path().c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
        if (fd < 0) continue;
        if (flock(fd, LOCK_EX | LOCK_NB) == 0) fs::remove_all(entry.path(), ignored);
        close(fd);
    }
}

// with-camera's preload is only for its clients, and a sanitizer only for GStreamer's tools, which load our
// plug-ins. Other programs (pactl) hang with them.
void hideCameras(const std::string& program)
{
    unsetenv("UMOCKDEV_DIR");
    unsetenv("VC_CAMERAS");
    const char* before = std::getenv("LD_PRELOAD");
    std::istringstream libraries(before ? before : "");
    std::string kept;
    for (std::string library; std::getline(libraries, library, ':');)
        if (program.starts_with("gst-") && library.find("fakecam") == std::string::npos &&
            library.find("umockdev") == std::string::npos)
            kept += (kept.empty() ? "" : ":") + library;
    kept.empty() ? unsetenv("LD_PRELOAD") : setenv("LD_PRELOAD", kept.c_str(), 1);
}

void applyEnvironment(const std::string& program, const Options& options)
{
    if (!options.cameras) hideCameras(program);
    for (const auto& [name, value] : options.environment)
        value.empty() ? unsetenv(name.c_str()) : setenv(name.c_str(), value.c_str(), 1);
}

} // namespace

Folder::Folder(const fs::path& parent)
{
    sweep(parent);
    std::string name = (parent / (prefix + "XXXXXX")).string();
    if (!mkdtemp(name.data())) throw std::runtime_error(name + ": " + std::strerror(errno));
    m_path = name;
    m_lock = open(name.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    flock(m_lock, LOCK_EX | LOCK_NB);
}

Folder::~Folder()
{
    std::error_code ignored;
    fs::remove_all(m_path, ignored);
    close(m_lock);
}

Process::Process(const std::vector<std::string>& command, const Options& options)
{
    std::vector<char*> arguments;
    for (const std::string& argument : command) arguments.push_back(const_cast<char*>(argument.c_str()));
    arguments.push_back(nullptr);
    const int output = options.output.empty()
                           ? -1
                           : open(options.output.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0600);
    const pid_t parent = getpid();
    m_pid = fork();
    if (m_pid != 0 && output >= 0) close(output);
    if (m_pid < 0) throw std::runtime_error(std::string("fork: ") + std::strerror(errno));
    if (m_pid > 0) return;

    prctl(PR_SET_PDEATHSIG, SIGKILL);
    if (getppid() != parent) _exit(127);
    sigset_t none;
    sigemptyset(&none);
    sigprocmask(SIG_SETMASK, &none, nullptr);
    // The fake cameras watch open() and its like under a lock that another thread may have held at the fork.
    if (output >= 0) {
        syscall(SYS_dup3, output, 1, 0);
        syscall(SYS_dup3, output, 2, 0);
    }
    if (!options.folder.empty() && syscall(SYS_chdir, options.folder.c_str()) != 0) _exit(127);
    applyEnvironment(command[0], options);
    execvp(arguments[0], arguments.data());
    std::perror(arguments[0]);
    _exit(127);
}

Process::Process(Process&& other) noexcept : m_pid(std::exchange(other.m_pid, -1)), m_status(other.m_status)
{
}

Process& Process::operator=(Process&& other) noexcept
{
    stop();
    m_pid = std::exchange(other.m_pid, -1);
    m_status = other.m_status;
    return *this;
}

bool Process::running()
{
    if (m_pid <= 0) return false;
    int status;
    if (waitpid(m_pid, &status, WNOHANG) != m_pid) return true;
    m_pid = -1;
    m_status = WIFSIGNALED(status) ? 128 + WTERMSIG(status) : WEXITSTATUS(status);
    return false;
}

void Process::signal(int number) const
{
    if (m_pid > 0) kill(m_pid, number);
}

int Process::wait()
{
    while (running()) std::this_thread::sleep_for(std::chrono::milliseconds(5));
    return m_status;
}

void Process::stop(int seconds)
{
    if (!running()) return;
    signal(SIGCONT);
    signal(SIGTERM);
    if (eventually([this] { return !running(); }, seconds)) return;
    signal(SIGKILL);
    wait();
}

bool eventually(const std::function<bool()>& condition, double seconds)
{
    const auto end = std::chrono::steady_clock::now() + std::chrono::duration<double>(seconds);
    while (!condition()) {
        if (std::chrono::steady_clock::now() > end) return false;
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    return true;
}

int runBelow(const std::vector<std::string>& command)
{
    sigset_t signals;
    sigemptyset(&signals);
    for (const int number : {SIGCHLD, SIGTERM, SIGINT, SIGHUP}) sigaddset(&signals, number);
    sigprocmask(SIG_BLOCK, &signals, nullptr);
    Process process(command, {.environment = {}, .output = {}, .folder = {}, .cameras = true});
    while (process.running())
        if (sigwaitinfo(&signals, nullptr) != SIGCHLD) process.stop();
    return process.wait();
}

std::string contents(const fs::path& file)
{
    std::ifstream stream(file, std::ios::binary);
    std::ostringstream text;
    text << stream.rdbuf();
    return text.str();
}

std::string outputOf(const std::vector<std::string>& command, Options options)
{
    const Folder folder;
    options.output = folder / "output";
    const int status = Process(command, options).wait();
    const std::string output = contents(options.output);
    if (status == 0) return output;
    std::string line;
    for (const std::string& word : command) line += word + " ";
    throw std::runtime_error(line + "ended with " + std::to_string(status) + ": " + output);
}

} // namespace vc::harness
