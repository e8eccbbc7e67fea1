// The basis of the harness: a temporary folder and server processes that end with the test, even if it is
// killed.
#pragma once
#include <filesystem>
#include <functional>
#include <map>
#include <string>
#include <sys/types.h>
#include <vector>

namespace vc::harness {

// A new folder (mode 0700) that is deleted with the object. Folders of tests that were killed are
// deleted by the next one.
class Folder {
public:
    explicit Folder(const std::filesystem::path& parent = std::filesystem::temp_directory_path());
    ~Folder();
    Folder(const Folder&) = delete;
    Folder& operator=(const Folder&) = delete;

    const std::filesystem::path& path() const { return m_path; }
    std::filesystem::path operator/(const std::string& name) const { return m_path / name; }

private:
    std::filesystem::path m_path;
    int m_lock;
};

struct Options {
    std::map<std::string, std::string> environment; // on top of ours; "" removes a variable
    std::filesystem::path output;                   // for stdout and stderr; empty: ours
    std::filesystem::path folder;                   // to start in; empty: ours
    bool cameras = false;                           // keep the fake cameras of with-camera in sight
};

// A program that runs beside the test. It is killed when the object or the thread that started it ends.
class Process {
public:
    Process() = default;
    explicit Process(const std::vector<std::string>& command, const Options& options = {});
    ~Process() { stop(); }
    Process(Process&& other) noexcept;
    Process& operator=(Process&& other) noexcept;

    pid_t pid() const { return m_pid; }
    bool running();
    void signal(int number) const;
    int wait();                 // until it ends; its exit status, or 128 and the signal's number
    void stop(int seconds = 5); // SIGTERM, and SIGKILL when it takes longer

private:
    pid_t m_pid = -1;
    int m_status = -1;
};

// Polls `condition` every 10 ms; returns false on time-out.
bool eventually(const std::function<bool()>& condition, double seconds = 10);

// Runs a command in the foreground, forwarding termination signals. Returns its exit status.
int runBelow(const std::vector<std::string>& command);

// What a command prints; throws when it fails.
std::string outputOf(const std::vector<std::string>& command, Options options = {});

std::string contents(const std::filesystem::path& file);

} // namespace vc::harness
