#include "platform/screen/blank.h"
#include "platform/screen/connection.h"
#include <chrono>
#include <poll.h>
#include <stdexcept>
#include <xcb/present.h>

namespace vc::screen {

using namespace std::chrono_literals;

struct DisplayBlank::Data {
    Data()
    {
        if (!x.has(&xcb_present_id) || !VC_XCB_ASK(present_query_version, x, 1, 0))
            throw std::runtime_error("the X server does not report the display's blank");
        xcb_present_select_input(x, xcb_generate_id(x), x.root(), XCB_PRESENT_EVENT_MASK_COMPLETE_NOTIFY);
    }

    const Connection x;
    std::uint32_t request = 0;
};

bool DisplayBlank::isAvailable()
try {
    const Data data;
    return true;
} catch (const std::runtime_error&) {
    return false;
}

DisplayBlank::DisplayBlank()
{
    try {
        data_ = std::make_unique<Data>();
    } catch (const std::runtime_error&) { // there is nothing to wait for
    }
}

DisplayBlank::~DisplayBlank() = default;

bool DisplayBlank::wait()
{
    if (!data_) return false;
    const Connection& x = data_->x;
    const std::uint32_t request = ++data_->request;
    xcb_present_notify_msc(x, x.root(), request, 0, 1, 0); // the next one
    xcb_flush(x);
    const auto end = std::chrono::steady_clock::now() + 50ms;
    for (pollfd server{xcb_get_file_descriptor(x), POLLIN, 0};;) {
        while (const Reply<xcb_generic_event_t> event{xcb_poll_for_event(x)}) {
            // This connection asks for no other event.
            const auto& blank = reinterpret_cast<const xcb_present_complete_notify_event_t&>(*event);
            if ((event->response_type & 0x7f) == XCB_GE_GENERIC && blank.serial == request) return true;
        }
        const auto left =
            std::chrono::ceil<std::chrono::milliseconds>(end - std::chrono::steady_clock::now());
        if (x.broken() || left <= 0ms || poll(&server, 1, int(left.count())) <= 0) return false;
    }
}

} // namespace vc::screen
