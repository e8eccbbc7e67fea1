// Lists, watches and captures the desktop's monitors and windows.
//
// A monitor is selected by its index and afterwards tracked by name, so another monitor that takes over the
// index is not captured instead. Likewise a window is tracked with its program, since the X server reuses the
// ids of closed windows.
//
// What the user shares through the desktop's portal (portal.h) is listed, watched and captured in the same
// way.
#pragma once
#include "platform/api.h"
#include <chrono>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

namespace vc::screen {

struct Monitor {
    int index = -1;
    std::string device; // "HDMI-1"
    std::string name;   // the EDID name, or else the device name
    int x = 0, y = 0, width = 0, height = 0;
    float scaling = 1; // 1, 1.25, 1.5 or 2
};

struct Window {
    std::uint64_t handle = 0;
    std::string owner; // the file name of its program
    std::string title;
    int width = 0, height = 0; // of its content, without decoration and shadow
};

// Monitors from this index on are shares of the desktop's portal. Each keeps its index to itself: no other
// share gets it in this process, nor, in all likelihood, in the next one, which may have stored it.
constexpr int firstSharedMonitor = 0x1000'0000;

// Empty when there is no display. Windows: those that a user can switch to and that are not minimised.
VC_API std::vector<Monitor> monitors();
VC_API std::vector<Window> windows();
// Any window of the display counts, also a hidden one or a child window.
VC_API bool windowExists(std::uint64_t handle);

struct WindowLife {
    // When it last did: a count of the changes to the desktop's list of windows.
    unsigned opened = 0, closed = 0;

    bool isOpen() const { return opened > closed; } // it may be minimised
};
// By the handle and the id of the process that shows it, or 0: the X server gives the handle of a closed
// window to the next program.
using WindowLives = std::map<std::pair<std::uint64_t, int>, WindowLife>;
// Of the windows that are open or have been since the first call. A thread follows them from then on, so the
// order is right unless two changes lie within 50 ms.
VC_API WindowLives windowLives();
// The window that has this handle now, or end().
VC_API WindowLives::const_iterator findOpen(const WindowLives& lives, std::uint64_t handle);

// What to watch or capture: a monitor by index, or the first window that matches a predicate.
struct Target {
    int monitor = -1;
    std::function<bool(const Window&)> window;
};
VC_API Target monitorAt(int index);
VC_API Target windowWith(std::uint64_t handle);

// Reports changes of a target, in order, on its own thread. The destructor waits for a running report, unless
// called from inside it; no report follows.
class VC_API Watch {
public:
    enum class Event { Lost, Back, Resized, Renamed };
    struct State { // of a lost target, the last known name and size
        std::string name;
        int width = 0, height = 0;
        bool present = true;
    };
    using Report = std::function<void(Event, const State&)>;

    // `known` is what the caller assumes; the first reports correct what is wrong. Throws std::runtime_error
    // when there is no display.
    Watch(Target target, State known, Report report);
    ~Watch();

private:
    class Work;
    std::shared_ptr<Work> work_;
};

// One frame: opaque BGRA without row padding. Unchanged frames share their memory.
struct Frame {
    int width = 0, height = 0;
    std::shared_ptr<const std::uint8_t> pixels;
    std::chrono::steady_clock::time_point time;
};

// Delivers a frame at each interval while the target exists. Covered windows show their own content. All
// callbacks run on its own thread; destruction works as for Watch.
class VC_API Capture {
public:
    struct Listener {
        std::function<void(const Frame&)> frame;
        std::function<void(bool)> present;              // called on each change between found and missing
        std::function<void(const std::string&)> failed; // the last call: the display is gone or unusable
    };

    // Throws std::runtime_error when there is no display or its pixel format is unsupported.
    Capture(Target target, std::chrono::nanoseconds interval, Listener listener);
    ~Capture();
    void showCursor(bool show);

private:
    class Work;
    std::shared_ptr<Work> work_;
};

// Xlib ends the process when a request names a window that was just closed. After this call such errors are
// only logged. Call it once at start, after any library that installs its own handler.
VC_API void surviveXErrors();

// Xlib calls exit() on each thread that finds the X server gone, perhaps on several at once. It calls
// `handler` on that thread before.
VC_API void onServerLost(void (*handler)());

} // namespace vc::screen
