// An X connection and its helpers. It uses XCB rather than Xlib because errors are returned per request and a
// lost server does not end the process.
#pragma once
#include <cstdlib>
#include <memory>
#include <string>
#include <vector>
#include <xcb/xcb.h>

namespace vc::screen {

struct Free {
    void operator()(void* memory) const { std::free(memory); }
};
template <class T>
using Reply = std::unique_ptr<T, Free>;

// VC_XCB_ASK(get_geometry, connection, window): sends one request and waits for the reply; null on error.
#define VC_XCB_ANSWER(request, connection, cookie)                                                           \
    ::vc::screen::Reply<xcb_##request##_reply_t>(xcb_##request##_reply(connection, cookie, nullptr))
#define VC_XCB_ASK(request, connection, ...)                                                                 \
    VC_XCB_ANSWER(request, connection, xcb_##request(connection __VA_OPT__(, ) __VA_ARGS__))

enum Atom {
    ClientList,
    WindowType,
    TypeNormal,
    TypeDialog,
    TypeUtility,
    WindowState,
    SkipTaskbar,
    Hidden,
    TitleUtf8,
    ProcessId,
    ShadowExtents,
    AtomCount
};

class Connection {
public:
    Connection(); // throws std::runtime_error when there is no display
    ~Connection() { xcb_disconnect(x_); }
    Connection(const Connection&) = delete;
    Connection& operator=(const Connection&) = delete;

    operator xcb_connection_t*() const { return x_; }
    bool broken() const { return xcb_connection_has_error(x_) != 0; }
    xcb_window_t root() const { return screen_->root; }
    const xcb_screen_t& screen() const { return *screen_; }
    xcb_atom_t atom(Atom which) const { return atoms_[which]; }
    bool has(xcb_extension_t* extension) const;
    std::string atomName(xcb_atom_t atom) const;

    xcb_get_property_cookie_t ask(xcb_window_t window, xcb_atom_t property) const;
    std::vector<std::uint32_t> numbers(xcb_get_property_cookie_t response) const;
    std::string text(xcb_get_property_cookie_t response) const; // UTF-8; Latin-1 is converted

private:
    xcb_connection_t* x_;
    xcb_screen_t* screen_ = nullptr;
    xcb_atom_t atoms_[AtomCount] = {};
};

} // namespace vc::screen
