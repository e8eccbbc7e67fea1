// Lists running processes and finds those that have a file or device open. Other users' processes are listed,
// but only root can see their open files.
#pragma once
#include "platform/api.h"
#include <chrono>
#include <filesystem>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

namespace vc::process {

// The ids of all processes, in no particular order.
VC_API std::vector<int> all();

// The file name of the program that runs as `id`; empty when there is no such process.
VC_API std::string name(int id);

// The id of the sandboxed application (Flatpak, Snap) that `id` belongs to; empty for all others.
VC_API std::string package(int id);

// The processes of a program, given by its file name or, to tell several installations apart, its full path.
VC_API std::vector<int> running(std::string_view program);

// Starts a program from PATH in a session of its own and does not wait for it. Unlike QProcess it does not
// fork: the copy-on-write faults after a fork would stall running recordings. Returns false when it fails.
// `folder` is its working folder; empty means ours.
VC_API bool startDetached(std::vector<std::string> command, const std::filesystem::path& folder = {});

// A program that is started in the same way and can be watched. It outlives this object.
class VC_API Child {
public:
    explicit Child(std::vector<std::string> command, const std::filesystem::path& folder = {});
    ~Child();
    Child(const Child&) = delete;
    Child& operator=(const Child&) = delete;

    bool started() const { return id_ != 0; }
    // Empty while it runs; 128 plus the signal's number if it was killed. Does not block.
    std::optional<int> exitStatus();
    // Ends it at once. Never reaches another process that got its id.
    void kill();
    // Changes when the program replaces itself with another; empty once it has ended.
    std::vector<std::string> commandLine() const;

private:
    const int id_;
    std::optional<int> exitStatus_;
};

// The same for a program of the suite that outlives its caller: it runs in its own folder, without the
// caller's standard streams and LD_PRELOAD.
VC_API bool startIndependent(const std::filesystem::path& program);

// Starts a program in the same way and waits for its exit code. Returns nothing if it cannot be started or
// ends by a signal. It is killed when `limit` has passed or a stop is requested.
[[nodiscard]] VC_API std::optional<int> run(std::vector<std::string> command, std::chrono::milliseconds limit,
                                            std::stop_token stop = {});

// What a program prints. It is started and limited in the same way; nothing is returned unless it ends with
// 0.
[[nodiscard]] VC_API std::optional<std::string>
output(std::vector<std::string> command, std::chrono::milliseconds limit, std::stop_token stop = {});

// Asks a process to end and does not wait for it. False when it is gone or belongs to another user.
VC_API bool terminate(int id);

// Device nodes are compared by their device number: a sandbox has nodes of its own for the same camera.
VC_API std::vector<int> holders(const std::filesystem::path& file);

} // namespace vc::process
