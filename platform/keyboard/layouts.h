// The layouts of the desktop's keyboard, as the X server has them.
#pragma once
#include "platform/keyboard/keyboard.h"
#include "platform/screen/connection.h"
#include <xkbcommon/xkbcommon-x11.h>

namespace vc::keyboard {

class Layouts {
public:
    explicit Layouts(const screen::Connection& x); // throws std::runtime_error when the server lacks XKB

    void read();

    // The key that gives the symbol: without a modifier if there is one, and on the active layout before any
    // other.
    std::optional<xkb_keycode_t> keyOf(Keysym symbol) const;
    std::optional<xkb_keycode_t> unusedKey() const;

    template <auto unref>
    struct Unref {
        void operator()(auto* object) const { unref(object); }
    };
    const screen::Connection& x;
    std::uint8_t event = 0; // the number of XKB's events
    const std::unique_ptr<xkb_context, Unref<xkb_context_unref>> context{
        xkb_context_new(XKB_CONTEXT_NO_FLAGS)};
    std::unique_ptr<xkb_keymap, Unref<xkb_keymap_unref>> keymap; // null if the server does not tell it
    std::unique_ptr<xkb_state, Unref<xkb_state_unref>> state;
};

} // namespace vc::keyboard
