#include "platform/keyboard/keyboard.h"
#include "platform/keyboard/layouts.h"
#include <stdexcept>
#include <xcb/xinput.h>
// The header uses a C++ keyword as a name.
#define explicit explicit_
#include <xcb/xkb.h>
#undef explicit

namespace vc::keyboard {
namespace {

using screen::Connection;

// Raw events reach every client that asks, and come before any grab.
void selectRawKeys(const Connection& x)
{
    const struct {
        xcb_input_event_mask_t header;
        std::uint32_t mask;
    } selection{{XCB_INPUT_DEVICE_ALL_MASTER, 1}, XCB_INPUT_XI_EVENT_MASK_RAW_KEY_PRESS};
    xcb_input_xi_select_events(x, x.root(), 1, &selection.header);
}

void selectKeymapAndModifiers(const Connection& x)
{
    constexpr int events = XCB_XKB_EVENT_TYPE_NEW_KEYBOARD_NOTIFY | XCB_XKB_EVENT_TYPE_MAP_NOTIFY |
                           XCB_XKB_EVENT_TYPE_STATE_NOTIFY;
    constexpr int mapParts = XCB_XKB_MAP_PART_KEY_TYPES | XCB_XKB_MAP_PART_KEY_SYMS |
                             XCB_XKB_MAP_PART_MODIFIER_MAP | XCB_XKB_MAP_PART_VIRTUAL_MODS;
    xcb_xkb_select_events(x, XCB_XKB_ID_USE_CORE_KBD, events, 0, events, mapParts, mapParts, nullptr);
}

} // namespace

struct Watch::Data {
    Data()
    {
        if (!x.has(&xcb_input_id) || !VC_XCB_ASK(input_xi_query_version, x, 2, 2))
            throw std::runtime_error("the X display lacks XInput 2");
        selectKeymapAndModifiers(x);
        layouts.read(); // changes from here on are reported
        selectRawKeys(x);
        xcb_flush(x);
    }

    void onXkbEvent(const xcb_generic_event_t& event)
    {
        // Byte 1 is the kind of event, whichever it is.
        if (event.pad0 != XCB_XKB_STATE_NOTIFY) return layouts.read();
        const auto& now = reinterpret_cast<const xcb_xkb_state_notify_event_t&>(event);
        if (layouts.state)
            xkb_state_update_mask(layouts.state.get(), now.baseMods, now.latchedMods, now.lockedMods,
                                  now.baseGroup, now.latchedGroup, now.lockedGroup);
    }

    // On a layout with other letters, such as Cyrillic, the key counts as the Latin letter of another layout.
    Keysym symbolOf(xkb_keycode_t key) const
    {
        const auto symbolIn = [&](xkb_layout_index_t layout) {
            const xkb_keysym_t* symbols = nullptr;
            const auto level = xkb_state_key_get_level(layouts.state.get(), key, layout);
            return xkb_keymap_key_get_syms_by_level(layouts.keymap.get(), key, layout, level, &symbols) == 1
                       ? *symbols
                       : XKB_KEY_NoSymbol;
        };
        // Younger alphabets, such as Devanagari, have the second range.
        const auto isLetterElsewhere = [](Keysym symbol) {
            return (symbol > 0xff && symbol < 0xf000) || (symbol > 0x10000ff && symbol < 0x1110000);
        };
        const Keysym own = xkb_state_key_get_one_sym(layouts.state.get(), key);
        for (xkb_layout_index_t layout = 0;
             isLetterElsewhere(own) && layout < xkb_keymap_num_layouts(layouts.keymap.get()); ++layout)
            if (const Keysym other = symbolIn(layout); other && !isLetterElsewhere(other)) return other;
        return own;
    }

    bool isActive(const char* modifier) const
    {
        return xkb_state_mod_name_is_active(layouts.state.get(), modifier, XKB_STATE_MODS_EFFECTIVE) > 0;
    }

    const Connection x;
    Layouts layouts{x}; // their state follows the server's, in the order of the key events
};

Watch::Watch() : data_(std::make_unique<Data>()) {}

Watch::~Watch() = default;

int Watch::descriptor() const
{
    return xcb_get_file_descriptor(data_->x);
}

bool Watch::isBroken() const
{
    return data_->x.broken();
}

std::optional<KeyPress> Watch::next()
{
    while (const screen::Reply<xcb_generic_event_t> event{xcb_poll_for_event(data_->x)}) {
        const int type = event->response_type & 0x7f;
        if (type == data_->layouts.event) data_->onXkbEvent(*event);
        // This connection asks for no other generic event.
        if (type != XCB_GE_GENERIC || !data_->layouts.state) continue;
        const auto& press = reinterpret_cast<const xcb_input_raw_key_press_event_t&>(*event);
        return KeyPress{data_->symbolOf(press.detail), data_->isActive(XKB_MOD_NAME_SHIFT),
                        data_->isActive(XKB_MOD_NAME_CTRL), data_->isActive(XKB_MOD_NAME_ALT), press.time};
    }
    return {};
}

} // namespace vc::keyboard
