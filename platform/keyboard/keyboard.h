// Types key combinations into the focused window, through the X server's XTEST extension.
//
//     vc::keyboard::Keysym keys[] = {XK_Control_L, XK_s};
//     vc::keyboard::sendChord(keys);
//
// Any thread may call. On a Wayland desktop only programs that run under XWayland receive the keys.
#pragma once
#include "platform/api.h"
#include <cstdint>
#include <span>

namespace vc::keyboard {

using Keysym = std::uint32_t; // XK_… of <X11/keysym.h>

// Presses the keys that carry these symbols in order, then releases them in reverse. A symbol that the layout
// lacks, such as F13, is first assigned to an unused key code. Num Lock is switched on for the duration of
// a chord with a keypad digit. Returns false when the keys were not sent.
[[nodiscard]] VC_API bool sendChord(std::span<const Keysym> keys);

} // namespace vc::keyboard
