#include "platform/keyboard/keyboard.h"
#include "platform/keyboard/layouts.h"
#include <X11/keysym.h>
#include <algorithm>
#include <optional>
#include <stdexcept>
#include <xcb/xtest.h>

namespace vc::keyboard {
namespace {

using screen::Connection;

bool succeeded(const Connection& x, xcb_void_cookie_t request)
{
    return !screen::Reply<xcb_generic_error_t>(xcb_request_check(x, request)) && !x.broken();
}

std::optional<xcb_keycode_t> keycodeOf(Layouts& layouts, Keysym symbol)
{
    if (const auto key = layouts.keyOf(symbol)) return *key;
    const auto unused = layouts.unusedKey();
    // The assignment stays: a receiver looks the symbol up later, when it handles the event.
    if (!unused ||
        !succeeded(layouts.x, xcb_change_keyboard_mapping_checked(layouts.x, 1, *unused, 1, &symbol)))
        return {};
    layouts.read(); // the next symbol must not get the same key
    return *unused;
}

bool needsNumLock(Keysym symbol)
{
    return (symbol >= XK_KP_0 && symbol <= XK_KP_9) || symbol == XK_KP_Decimal;
}

bool isNumLockOff(const Connection& x)
{
    const auto pointer = VC_XCB_ASK(query_pointer, x, x.root());
    return pointer && !(pointer->mask & XCB_MOD_MASK_2);
}

} // namespace

bool sendChord(std::span<const Keysym> keys)
try {
    const Connection x;
    if (!x.has(&xcb_test_id)) return false;
    Layouts layouts(x);
    std::vector<xcb_keycode_t> codes;
    for (const Keysym symbol : keys) {
        const auto code = keycodeOf(layouts, symbol);
        if (!code) return false;
        codes.push_back(*code);
    }
    // Without Num Lock the keypad's 7 is Home, and its decimal point is Delete.
    const auto numLock = std::ranges::any_of(keys, needsNumLock) && isNumLockOff(x)
                             ? keycodeOf(layouts, XK_Num_Lock)
                             : std::nullopt;

    // All events are sent before any is checked, so that a failure leaves no key held down.
    std::vector<xcb_void_cookie_t> requests;
    const auto send = [&](std::uint8_t event, xcb_keycode_t code) {
        requests.push_back(xcb_test_fake_input_checked(x, event, code, XCB_CURRENT_TIME, XCB_NONE, 0, 0, 0));
    };
    const auto toggleNumLock = [&] {
        if (!numLock) return;
        send(XCB_KEY_PRESS, *numLock);
        send(XCB_KEY_RELEASE, *numLock);
    };
    toggleNumLock();
    for (const xcb_keycode_t code : codes) send(XCB_KEY_PRESS, code);
    for (auto code = codes.rbegin(); code != codes.rend(); ++code) send(XCB_KEY_RELEASE, *code);
    toggleNumLock();
    return std::ranges::all_of(requests, [&](xcb_void_cookie_t request) { return succeeded(x, request); });
} catch (const std::runtime_error&) {
    return false; // there is no display
}

} // namespace vc::keyboard
