// The keyboard of the whole desktop: types key combinations into the focused window, and reports the keys
// that the user presses in any window.
//
//     vc::keyboard::Keysym keys[] = {XK_Control_L, XK_s};
//     vc::keyboard::sendChord(keys);
//
//     vc::keyboard::Watch watch;                                  // whenever watch.descriptor() is readable:
//     while (const auto press = watch.next()) …
//
// On a Wayland desktop both reach only programs that run under XWayland.
#pragma once
#include "platform/api.h"
#include <cstdint>
#include <memory>
#include <optional>
#include <span>

namespace vc::keyboard {

using Keysym = std::uint32_t; // XK_… of <X11/keysym.h>

// Presses the keys that carry these symbols in order, then releases them in reverse. A symbol that the layout
// lacks, such as F13, is first assigned to an unused key code. Num Lock is switched on for the duration of
// a chord with a keypad digit. Returns false when the keys were not sent. Any thread may call.
[[nodiscard]] VC_API bool sendChord(std::span<const Keysym> keys);

struct KeyPress {
    Keysym symbol; // includes the effect of Shift and Num Lock: Shift+1 is XK_exclam on a US layout
    bool shift = false, control = false, alt = false;
    std::uint32_t time = 0; // in ms, the same as in the event that the focused window receives
};

// Hears every key and takes none: the focused window receives them all the same. A key that is held down is
// reported once. An object belongs to one thread.
class VC_API Watch {
public:
    Watch(); // throws std::runtime_error when there is no X display, or it lacks the extensions
    ~Watch();

    int descriptor() const;
    // Returns the next key that was pressed, if there is one. Does not wait.
    std::optional<KeyPress> next();
    // The display is gone, and the descriptor stays readable.
    bool isBroken() const;

private:
    struct Data;
    const std::unique_ptr<Data> data_;
};

} // namespace vc::keyboard
