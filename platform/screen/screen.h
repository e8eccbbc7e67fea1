// What is on the desktop, and pictures of it: monitors, windows, a watch over one of them, and capture.
//
// A monitor is known by its place in the list and, once found, by its name: when another one moves up
// into its place, that one is not shown in its stead. The same holds for a window and its program,
// since the display soon gives a closed window's number to somebody else.
#pragma once
#include "platform/api.h"
#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace vc::screen {

struct Monitor {
    int index = -1;
    std::string device; // "HDMI-1"
    std::string name;   // what its maker calls it; the device name when it does not say
    int x = 0, y = 0, width = 0, height = 0;
    float scaling = 1; // 1, 1.25, 1.5 or 2
};

struct Window {
    std::uint64_t handle = 0;
    std::string owner; // the file name of its program
    std::string title;
    int width = 0, height = 0; // of its picture: without decoration and shadow
};

// Empty when there is no display. Windows: those that a user can switch to and that are not minimised.
VC_API std::vector<Monitor> monitors();
VC_API std::vector<Window> windows();
// Any window of the display counts, also a hidden one or a child window.
VC_API bool windowExists(std::uint64_t handle);

// What to watch or capture: a monitor by its index, or the first window that answers to a test.
struct Target {
    int monitor = -1;
    std::function<bool(const Window&)> window;
};
VC_API Target monitorAt(int index);
VC_API Target windowWith(std::uint64_t handle);

// Reports what becomes of a target, in order, on one thread of its own. Destroying it waits for a
// report that is under way, except from inside that report; afterwards none comes.
class VC_API Watch {
public:
    enum class Event { Lost, Back, Resized, Renamed };
    struct State { // the last known one when the target is lost
        std::string name;
        int width = 0, height = 0;
    };
    using Report = std::function<void(Event, const State&)>;

    // `present`: what the caller knows already. If that is wrong, the first report says so.
    // Throws std::runtime_error when there is no display.
    Watch(Target target, Report report, bool present = true);
    ~Watch();

private:
    class Work;
    std::shared_ptr<Work> work_;
};

// One picture: BGRA, opaque, rows without gaps. Pictures that did not change share their memory.
struct Frame {
    int width = 0, height = 0;
    std::shared_ptr<const std::uint8_t> pixels;
    std::chrono::steady_clock::time_point time;
};

// Delivers a picture at each interval while its target is there. Covered windows show their own picture.
// All calls come from one thread of its own; destroying it is as with Watch.
class VC_API Capture {
public:
    struct Listener {
        std::function<void(const Frame&)> frame;
        std::function<void(bool)> present;              // the target was found, or is missing: each once
        std::function<void(const std::string&)> failed; // the last call: the display is gone or unusable
    };

    // Throws std::runtime_error when there is no display, or one whose pictures cannot be read.
    Capture(Target target, std::chrono::nanoseconds interval, Listener listener);
    ~Capture();
    void showCursor(bool show);

private:
    class Work;
    std::shared_ptr<Work> work_;
};

// Xlib ends the process when a request names a window that was just closed. After this call such errors
// are only logged. Call it once at start, after whatever installs a handler of its own.
VC_API void surviveXErrors();

} // namespace vc::screen
