#include "platform/screen/tracker.h"
#include <algorithm>
#include <xcb/randr.h>

namespace vc::screen {
namespace {

void listen(const Connection& x, xcb_window_t window)
{
    const std::uint32_t events = XCB_EVENT_MASK_STRUCTURE_NOTIFY | XCB_EVENT_MASK_PROPERTY_CHANGE;
    xcb_change_window_attributes(x, window, XCB_CW_EVENT_MASK, &events);
}

} // namespace

Tracker::Tracker(Target target) : target_(std::move(target))
{
    listen(x_, x_.root());
    if (!x_.has(&xcb_randr_id)) return;
    VC_XCB_ASK(randr_query_version, x_, 1, 5);
    firstRandrEvent_ = xcb_get_extension_data(x_, &xcb_randr_id)->first_event;
    xcb_randr_select_input(x_, x_.root(),
                           XCB_RANDR_NOTIFY_MASK_SCREEN_CHANGE | XCB_RANDR_NOTIFY_MASK_CRTC_CHANGE |
                               XCB_RANDR_NOTIFY_MASK_OUTPUT_CHANGE);
    // Look up the name now: another monitor may take over the index before the first check.
    if (!target_.window) findMonitor();
}

bool Tracker::concerns(const xcb_generic_event_t& event)
{
    const int type = event.response_type & 0x7f;
    if (type == XCB_DESTROY_NOTIFY) {
        const auto gone = reinterpret_cast<const xcb_destroy_notify_event_t&>(event).window;
        if (gone == known_) known_ = 0;
        return true;
    }
    if (type == XCB_PROPERTY_NOTIFY) {
        const auto& change = reinterpret_cast<const xcb_property_notify_event_t&>(event);
        // The root has many properties; while the window is known, only its own are relevant.
        return target_.window && (change.window == known_ || (!known_ && change.atom == x_.atom(ClientList)));
    }
    return type == XCB_CONFIGURE_NOTIFY || type == XCB_MAP_NOTIFY || type == XCB_UNMAP_NOTIFY ||
           type == XCB_REPARENT_NOTIFY ||
           (firstRandrEvent_ && (type == firstRandrEvent_ || type == firstRandrEvent_ + XCB_RANDR_NOTIFY));
}

std::optional<Found> Tracker::find()
{
    return target_.window ? findWindow() : findMonitor();
}

std::optional<Found> Tracker::findMonitor()
{
    for (const Monitor& monitor : monitors(x_)) {
        if (identity_.empty() ? monitor.index != target_.monitor : monitor.device != identity_) continue;
        identity_ = monitor.device;
        // A monitor may extend beyond the screen, where nothing can be read.
        const auto screen = VC_XCB_ASK(get_geometry, x_, x_.root());
        if (!screen) return {};
        const int left = std::max(monitor.x, 0), top = std::max(monitor.y, 0);
        const int right = std::min(monitor.x + monitor.width, int(screen->width));
        const int bottom = std::min(monitor.y + monitor.height, int(screen->height));
        if (right <= left || bottom <= top) return {};
        return Found{monitor.name, x_.root(), {left, top, right - left, bottom - top}};
    }
    return {};
}

std::optional<Found> Tracker::findWindow()
{
    const auto candidates = known_ ? std::vector<xcb_window_t>{known_} : clients(x_);
    for (const ListedWindow& window : describe(x_, candidates)) {
        if (!known_) {
            if (!target_.window(window) || (!identity_.empty() && window.owner != identity_)) continue;
            known_ = xcb_window_t(window.handle);
            identity_ = window.owner;
            listen(x_, known_);
            // Check again for changes that happened before the events were selected.
            return findWindow();
        }
        return Found{window.title, known_, window.inside};
    }
    return {};
}

Target monitorAt(int index)
{
    return {index, nullptr};
}

Target windowWith(std::uint64_t handle)
{
    return {-1, [handle](const Window& window) { return window.handle == handle; }};
}

} // namespace vc::screen
