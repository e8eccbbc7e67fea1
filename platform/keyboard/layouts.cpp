#include "platform/keyboard/layouts.h"
#include <stdexcept>

namespace vc::keyboard {

Layouts::Layouts(const screen::Connection& x) : x(x)
{
    if (!xkb_x11_setup_xkb_extension(x, XKB_X11_MIN_MAJOR_XKB_VERSION, XKB_X11_MIN_MINOR_XKB_VERSION,
                                     XKB_X11_SETUP_XKB_EXTENSION_NO_FLAGS, nullptr, nullptr, &event, nullptr))
        throw std::runtime_error("the X display lacks XKB");
    read();
}

void Layouts::read()
{
    const std::int32_t device = xkb_x11_get_core_keyboard_device_id(x);
    keymap.reset(xkb_x11_keymap_new_from_device(context.get(), x, device, XKB_KEYMAP_COMPILE_NO_FLAGS));
    state.reset(keymap ? xkb_x11_state_new_from_device(keymap.get(), x, device) : nullptr);
}

std::optional<xkb_keycode_t> Layouts::keyOf(Keysym symbol) const
{
    if (!state) return {};
    constexpr xkb_level_index_t levels = 8;
    const xkb_layout_index_t count = xkb_keymap_num_layouts(keymap.get());
    const xkb_layout_index_t active = xkb_state_serialize_layout(state.get(), XKB_STATE_LAYOUT_EFFECTIVE);
    for (xkb_layout_index_t next = 0; next < count; ++next)
        for (xkb_level_index_t level = 0; level < levels; ++level)
            for (xkb_keycode_t key = xkb_keymap_min_keycode(keymap.get());
                 key <= xkb_keymap_max_keycode(keymap.get()); ++key) {
                const xkb_keysym_t* symbols = nullptr;
                const int found = xkb_keymap_key_get_syms_by_level(keymap.get(), key, (active + next) % count,
                                                                   level, &symbols);
                if (found == 1 && *symbols == symbol) return key;
            }
    return {};
}

std::optional<xkb_keycode_t> Layouts::unusedKey() const
{
    if (!state) return {};
    for (xkb_keycode_t key = xkb_keymap_max_keycode(keymap.get()); key > xkb_keymap_min_keycode(keymap.get());
         --key)
        if (xkb_keymap_num_layouts_for_key(keymap.get(), key) == 0) return key;
    return {};
}

} // namespace vc::keyboard
