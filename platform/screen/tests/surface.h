// A single-colour window owned by the test process.
#pragma once
#include "tests/harness/process.h"
#include <chrono>
#include <cstring>
#include <string>
#include <unistd.h>
#include <xcb/xcb.h>

namespace vc::harness {

class Surface {
public:
    struct Place {
        int x, y, width, height;
    };

    Surface(const std::string& title, std::uint32_t colour, Place place,
            std::uint32_t pid = std::uint32_t(getpid()))
        : x_(xcb_connect(nullptr, nullptr)), id_(xcb_generate_id(x_)), colour_(colour), place_(place)
    {
        open(title, pid);
    }
    // Without the window manager, which puts the others into a frame. `gravity` says what the server keeps of
    // the contents when the size changes.
    Surface(std::uint32_t colour, Place place, xcb_gravity_t gravity)
        : x_(xcb_connect(nullptr, nullptr)), id_(xcb_generate_id(x_)), colour_(colour), place_(place)
    {
        openUnmanaged(gravity);
    }
    ~Surface() { xcb_disconnect(x_); }
    Surface(const Surface&) = delete;
    Surface& operator=(const Surface&) = delete;

    std::uint32_t id() const { return id_; }

    void openUnmanaged(xcb_gravity_t gravity)
    {
        const auto* screen = xcb_setup_roots_iterator(xcb_get_setup(x_)).data;
        const std::uint32_t values[] = {colour_, std::uint32_t(gravity), 1};
        xcb_create_window(x_, XCB_COPY_FROM_PARENT, id_, screen->root, std::int16_t(place_.x),
                          std::int16_t(place_.y), std::uint16_t(place_.width), std::uint16_t(place_.height),
                          0, XCB_WINDOW_CLASS_INPUT_OUTPUT, screen->root_visual,
                          XCB_CW_BACK_PIXEL | XCB_CW_BIT_GRAVITY | XCB_CW_OVERRIDE_REDIRECT, values);
        showFirst();
        xcb_change_property(x_, XCB_PROP_MODE_REPLACE, screen->root, atom("_NET_CLIENT_LIST"),
                            XCB_ATOM_WINDOW, 32, 1, &id_);
        xcb_flush(x_);
    }

    // Reopens it after close() with the same id, as the X server does for other clients too.
    void open(const std::string& title, std::uint32_t pid)
    {
        const auto* screen = xcb_setup_roots_iterator(xcb_get_setup(x_)).data;
        xcb_create_window(x_, XCB_COPY_FROM_PARENT, id_, screen->root, 0, 0, std::uint16_t(place_.width),
                          std::uint16_t(place_.height), 0, XCB_WINDOW_CLASS_INPUT_OUTPUT, screen->root_visual,
                          XCB_CW_BACK_PIXEL, &colour_);
        // Mark position and size as user-specified (flags 1 and 2), or the window manager places it.
        const std::uint32_t hints[18] = {3, std::uint32_t(place_.x), std::uint32_t(place_.y),
                                         std::uint32_t(place_.width), std::uint32_t(place_.height)};
        set("WM_NORMAL_HINTS", XCB_ATOM_WM_SIZE_HINTS, 32, 18, hints);
        set("_NET_WM_PID", XCB_ATOM_CARDINAL, 32, 1, &pid);
        rename(title);
        showFirst();
    }

    void rename(const std::string& title)
    {
        for (const char* name : {"WM_NAME", "_NET_WM_NAME"})
            set(name, atom("UTF8_STRING"), 8, std::uint32_t(title.size()), title.data());
    }

    void paint(std::uint32_t colour)
    {
        xcb_change_window_attributes(x_, id_, XCB_CW_BACK_PIXEL, &colour);
        xcb_clear_area(x_, false, id_, 0, 0, 0, 0);
        xcb_flush(x_);
    }

    // From now on the window has no background and is painted only on expose events, also when it is
    // reopened.
    void paintItself(std::uint32_t colour, std::chrono::milliseconds time)
    {
        paintsItself_ = true;
        leaveBackground();
        const xcb_gcontext_t pen = xcb_generate_id(x_);
        xcb_create_gc(x_, pen, id_, XCB_GC_FOREGROUND, &colour);
        const xcb_rectangle_t all{0, 0, 4000, 4000};
        eventually(
            [&] {
                while (auto* event = xcb_poll_for_event(x_)) {
                    if ((event->response_type & 0x7f) == XCB_EXPOSE)
                        xcb_poly_fill_rectangle(x_, id_, pen, 1, &all);
                    std::free(event);
                }
                xcb_flush(x_);
                return false;
            },
            std::chrono::duration<double>(time).count());
    }

    void resize(std::uint32_t width, std::uint32_t height)
    {
        const std::uint32_t size[] = {width, height};
        xcb_configure_window(x_, id_, XCB_CONFIG_WINDOW_WIDTH | XCB_CONFIG_WINDOW_HEIGHT, size);
        xcb_flush(x_);
    }

    void put(Place place)
    {
        const std::uint32_t values[] = {std::uint32_t(place.x), std::uint32_t(place.y),
                                        std::uint32_t(place.width), std::uint32_t(place.height)};
        xcb_configure_window(x_, id_,
                             XCB_CONFIG_WINDOW_X | XCB_CONFIG_WINDOW_Y | XCB_CONFIG_WINDOW_WIDTH |
                                 XCB_CONFIG_WINDOW_HEIGHT,
                             values);
        xcb_flush(x_);
    }

    // `state` is "_NET_WM_STATE_FULLSCREEN" or another one that the window manager knows.
    void toggle(const std::string& state)
    {
        xcb_client_message_event_t event{};
        event.response_type = XCB_CLIENT_MESSAGE;
        event.format = 32;
        event.window = id_;
        event.type = atom("_NET_WM_STATE");
        event.data.data32[0] = 2;
        event.data.data32[1] = atom(state);
        xcb_send_event(x_, false, xcb_setup_roots_iterator(xcb_get_setup(x_)).data->root,
                       XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY | XCB_EVENT_MASK_SUBSTRUCTURE_REDIRECT,
                       reinterpret_cast<const char*>(&event));
        xcb_flush(x_);
    }

    void minimise() const { outputOf({"xdotool", "windowminimize", std::to_string(id_)}); }
    void restore() const { outputOf({"xdotool", "windowactivate", std::to_string(id_)}); }

    // Hides and shows it at once, as some toolkits do to change a window's flags.
    void reopen()
    {
        xcb_unmap_window(x_, id_);
        xcb_map_window(x_, id_);
        xcb_flush(x_);
    }

    void close()
    {
        xcb_destroy_window(x_, id_);
        xcb_flush(x_);
    }

    void set(const std::string& property, xcb_atom_t type, std::uint8_t format, std::uint32_t count,
             const void* data)
    {
        xcb_change_property(x_, XCB_PROP_MODE_REPLACE, id_, atom(property), type, format, count, data);
        xcb_flush(x_);
    }

    xcb_atom_t atom(const std::string& name)
    {
        auto* answer = xcb_intern_atom_reply(
            x_, xcb_intern_atom(x_, false, std::uint16_t(name.size()), name.data()), nullptr);
        const xcb_atom_t atom = answer ? answer->atom : xcb_atom_t(XCB_ATOM_NONE);
        std::free(answer);
        return atom;
    }

private:
    void leaveBackground()
    {
        const std::uint32_t change[] = {XCB_BACK_PIXMAP_NONE, XCB_EVENT_MASK_EXPOSURE};
        xcb_change_window_attributes(x_, id_, XCB_CW_BACK_PIXMAP | XCB_CW_EVENT_MASK, change);
    }

    void showFirst()
    {
        if (paintsItself_) leaveBackground();
        xcb_map_window(x_, id_);
        xcb_flush(x_);
    }

    xcb_connection_t* x_;
    std::uint32_t id_;
    std::uint32_t colour_;
    Place place_;
    bool paintsItself_ = false;
};

} // namespace vc::harness
