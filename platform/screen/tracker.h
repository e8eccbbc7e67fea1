// Tracks one target over its own connection, for Watch and Capture.
#pragma once
#include "platform/screen/lists.h"
#include <chrono>
#include <optional>

namespace vc::screen {

struct Found {
    std::string name;        // the window's title, or the monitor's name
    xcb_window_t window = 0; // the root for a monitor
    Inside inside;           // the content area within that window
};

class Tracker {
public:
    explicit Tracker(Target target);

    const Connection& display() const { return x_; }
    // Call for each event of the connection. If it returns true, call find() again.
    bool concerns(const xcb_generic_event_t& event);
    std::optional<Found> find();

    // A target can return without an event (a window may be mapped before its events are selected).
    static constexpr std::chrono::milliseconds searchAgain{250};

private:
    std::optional<Found> findMonitor();
    std::optional<Found> findWindow();

    Connection x_;
    Target target_;
    std::uint8_t firstRandrEvent_ = 0;
    std::string identity_;   // the monitor's name or the window's program, once found
    xcb_window_t known_ = 0; // the window, as long as it exists
};

} // namespace vc::screen
