#include "platform/screen/connection.h"
#include <cstring>
#include <stdexcept>

namespace vc::screen {
namespace {

constexpr const char* atomNames[AtomCount] = {"_NET_CLIENT_LIST",
                                              "_NET_WM_WINDOW_TYPE",
                                              "_NET_WM_WINDOW_TYPE_NORMAL",
                                              "_NET_WM_WINDOW_TYPE_DIALOG",
                                              "_NET_WM_WINDOW_TYPE_UTILITY",
                                              "_NET_WM_STATE",
                                              "_NET_WM_STATE_SKIP_TASKBAR",
                                              "_NET_WM_STATE_HIDDEN",
                                              "_NET_WM_NAME",
                                              "_NET_WM_PID",
                                              "_GTK_FRAME_EXTENTS"};

} // namespace

Connection::Connection()
{
    int number = 0;
    x_ = xcb_connect(nullptr, &number);
    if (broken()) {
        xcb_disconnect(x_);
        const char* name = std::getenv("DISPLAY");
        throw std::runtime_error(std::string("cannot open the X display \"") + (name ? name : "") + "\"");
    }
    auto screens = xcb_setup_roots_iterator(xcb_get_setup(x_));
    while (number-- > 0 && screens.rem > 1) xcb_screen_next(&screens);
    screen_ = screens.data;

    xcb_intern_atom_cookie_t cookies[AtomCount];
    for (int i = 0; i < AtomCount; ++i)
        cookies[i] = xcb_intern_atom(x_, false, std::strlen(atomNames[i]), atomNames[i]);
    for (int i = 0; i < AtomCount; ++i)
        if (const auto response = VC_XCB_ANSWER(intern_atom, x_, cookies[i])) atoms_[i] = response->atom;
}

bool Connection::has(xcb_extension_t* extension) const
{
    const auto* data = xcb_get_extension_data(x_, extension);
    return data && data->present;
}

std::string Connection::atomName(xcb_atom_t atom) const
{
    const auto response = VC_XCB_ASK(get_atom_name, x_, atom);
    if (!response) return {};
    return {xcb_get_atom_name_name(response.get()),
            std::size_t(xcb_get_atom_name_name_length(response.get()))};
}

xcb_get_property_cookie_t Connection::ask(xcb_window_t window, xcb_atom_t property) const
{
    return xcb_get_property(x_, false, window, property, XCB_ATOM_ANY, 0, 1 << 14);
}

std::vector<std::uint32_t> Connection::numbers(xcb_get_property_cookie_t cookie) const
{
    const auto response = VC_XCB_ANSWER(get_property, x_, cookie);
    if (!response || response->format != 32) return {};
    const auto* values = static_cast<const std::uint32_t*>(xcb_get_property_value(response.get()));
    return {values, values + response->value_len};
}

std::string Connection::text(xcb_get_property_cookie_t cookie) const
{
    const auto response = VC_XCB_ANSWER(get_property, x_, cookie);
    if (!response || response->format != 8) return {};
    std::string raw(static_cast<const char*>(xcb_get_property_value(response.get())), response->value_len);
    if (response->type != XCB_ATOM_STRING) return raw;
    std::string utf8;
    for (const unsigned char c : raw) {
        if (c < 0x80) {
            utf8 += char(c);
        } else {
            utf8 += char(0xc0 | c >> 6);
            utf8 += char(0x80 | (c & 0x3f));
        }
    }
    return utf8;
}

} // namespace vc::screen
