// Runs a command that sees fake USB cameras, at first one on port 2, or those that are described:
//
//   tests/with-camera gst-launch-1.0 v4l2src num-buffers=120 ! fakesink
//   tests/with-camera --camera port=2,serial= --camera port=3,serial= COMMAND …      (description.cpp)
//   tests/with-camera --none COMMAND …
//
// While it runs, `camera plug port=3` and the like change them (tests/harness/camera.h).
// Ends with the command's exit status.
#include "server.h"
#include "tests/harness/process.h"
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <iostream>
#include <sys/signalfd.h>
#include <unistd.h>

namespace fs = std::filesystem;
using vc::harness::Process;

namespace {

constexpr const char* original = "VC_ORIGINAL_PRELOAD";

std::string variable(const char* name)
{
    const char* value = std::getenv(name);
    return value ? value : "";
}

// umockdev sends device events only from a process that sees the fake /sys itself.
void restartPreloaded(char** arguments)
{
    if (std::getenv(original)) return;
    const std::string before = variable("LD_PRELOAD");
    setenv(original, before.c_str(), 1);
    // Without an address libdbus forks to start a bus, and that child can deadlock in the preloaded library.
    setenv("DBUS_SESSION_BUS_ADDRESS", "disabled:", 0);
    setenv("LD_PRELOAD", (before.empty() ? "" : before + ":").append("libumockdev-preload.so.0").c_str(), 1);
    execv("/proc/self/exe", arguments);
    throw std::runtime_error("cannot restart");
}

int run(const std::vector<std::string>& cameras, const std::vector<std::string>& command)
{
    sigset_t signals;
    sigemptyset(&signals);
    for (const int number : {SIGCHLD, SIGTERM, SIGINT, SIGHUP}) sigaddset(&signals, number);
    sigprocmask(SIG_BLOCK, &signals, nullptr);
    const int ended = signalfd(-1, &signals, SFD_CLOEXEC);

    // Frames go through files, so keep them in memory: they amount to 250 MB a second.
    const vc::harness::Folder folder(access("/dev/shm", W_OK) == 0 ? "/dev/shm" : fs::temp_directory_path());
    const std::string temporary = variable("TMPDIR");
    setenv("TMPDIR", folder.path().c_str(), 1);
    fakecam::Server server(folder.path());
    for (const std::string& camera : cameras) server.plug(camera);

    // A sanitizer's library must come first.
    const std::string before = variable(original), self = fs::read_symlink("/proc/self/exe").parent_path();
    Process process(command, {.environment = {{original, ""},
                                              {"TMPDIR", temporary},
                                              {"UMOCKDEV_DIR", server.bus()},
                                              {"VC_CAMERAS", folder.path()},
                                              {"LD_PRELOAD", before + (before.empty() ? "" : ":") + self +
                                                                 "/libfakecam.so:libumockdev-preload.so.0"}},
                              .output = {},
                              .cameras = true});
    signalfd_siginfo signal{};
    do { // a camera's encoder may end, too
        server.serve(ended);
        if (read(ended, &signal, sizeof signal) > 0 && signal.ssi_signo != SIGCHLD) process.stop();
    } while (process.running());
    return process.wait();
}

} // namespace

int main(int count, char** arguments)
{
    std::vector<std::string> cameras, words(arguments + 1, arguments + count);
    bool none = false;
    while (!words.empty() && words[0].rfind("--", 0) == 0) {
        const std::size_t taken = words[0] == "--camera" ? 2 : 1;
        if (taken == 2 && words.size() > 2)
            cameras.push_back(words[1]);
        else if (words[0] == "--none")
            none = true;
        else
            words.resize(taken);
        words.erase(words.begin(), words.begin() + taken);
    }
    if (words.empty()) {
        std::cerr << "usage: with-camera [--none] [--camera DESCRIPTION]… COMMAND …\n";
        return 2;
    }
    if (cameras.empty() && !none) cameras.push_back("");
    try {
        restartPreloaded(arguments);
        return run(cameras, words);
    } catch (const std::exception& error) {
        std::cerr << "with-camera: " << error.what() << "\n";
        return 1;
    }
}
