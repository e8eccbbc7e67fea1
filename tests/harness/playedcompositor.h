// A Wayland compositor that only says which monitor is connected. Its socket is "wayland-0".
#pragma once
#include <glib.h>
#include <string>

struct wl_display;

namespace vc::harness {

class PlayedCompositor {
public:
    explicit PlayedCompositor(GMainContext* context); // the loop that serves its clients
    ~PlayedCompositor();

    std::string monitor;

private:
    wl_display* const m_display;
    GSource* m_events = nullptr;
};

} // namespace vc::harness
