// The user's desktop session: staying awake, suspend and resume, notifications, and requests to end the
// process.
//
//   PowerGuard guard("Vireocast", "Live production", [](bool suspending) { … });
//   …                                        // suspending: finish the files, then guard.allowSuspend()
//
// It stands on logind and the freedesktop screen saver service. Without logind, suspends are neither
// prevented nor reported. Without the service, it only keeps the X server from blanking the display.
#pragma once
#include "platform/api.h"
#include <functional>
#include <future>
#include <memory>
#include <string>

namespace vc::session {

// Keeps the display and the system from going to sleep for idleness while it exists, and reports when the
// system is suspended all the same. The constructor does not wait for the bus.
class VC_API PowerGuard {
public:
    // Called on the guard's own thread: true before a suspend, false after the resume.
    using Listener = std::function<void(bool suspending)>;

    PowerGuard(std::string application, std::string reason, Listener listener);
    ~PowerGuard();

    // An announced suspend waits for this call, or for logind's time limit (5 s by default). Any thread.
    void allowSuspend();

private:
    struct Data;
    std::unique_ptr<Data> data_;
};

// A message that the desktop shows in front of every window, also of one that fills the screen. It is taken
// back when this object ends. Nothing here waits for the desktop.
class VC_API Notification {
public:
    // `application` is the name of its `.desktop` file, which gives the icon.
    Notification(const std::string& application, const std::string& title, const std::string& text);

private:
    std::promise<void> end_; // never kept: its destruction is the signal
};

// From the first call on, SIGTERM, SIGINT and SIGHUP no longer end the process: they make the returned
// descriptor readable, and it stays so.
VC_API int terminationDescriptor();

} // namespace vc::session
