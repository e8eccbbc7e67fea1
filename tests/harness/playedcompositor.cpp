#include "playedcompositor.h"
#include <cstdint>
#include <glib-unix.h>
#include <stdexcept>
#include <wayland-server.h>

namespace vc::harness {

PlayedCompositor::PlayedCompositor(GMainContext* context) : m_display(wl_display_create())
{
    if (!m_display || wl_display_add_socket(m_display, "wayland-0") != 0)
        throw std::runtime_error("no socket for a compositor");
    constexpr int version = 4;
    const auto bind = [](wl_client* client, void* self, std::uint32_t version, std::uint32_t id) {
        static constexpr struct wl_output_interface requests {
            .release = [](wl_client*, wl_resource* output) { wl_resource_destroy(output); }
        };
        wl_resource* const output = wl_resource_create(client, &wl_output_interface, int(version), id);
        wl_resource_set_implementation(output, &requests, nullptr, nullptr);
        wl_output_send_geometry(output, 0, 0, 600, 340, 0, "Maker", "Model", 0);
        wl_output_send_description(output, static_cast<PlayedCompositor*>(self)->monitor.c_str());
        wl_output_send_done(output);
    };
    wl_global_create(m_display, &wl_output_interface, version, this, bind);

    const auto serve = +[](int, GIOCondition, void* display) -> gboolean {
        wl_event_loop_dispatch(wl_display_get_event_loop(static_cast<wl_display*>(display)), 0);
        wl_display_flush_clients(static_cast<wl_display*>(display));
        return true;
    };
    m_events = g_unix_fd_source_new(wl_event_loop_get_fd(wl_display_get_event_loop(m_display)), G_IO_IN);
    g_source_set_callback(m_events, G_SOURCE_FUNC(serve), m_display, nullptr);
    g_source_attach(m_events, context);
}

PlayedCompositor::~PlayedCompositor()
{
    g_source_destroy(m_events);
    g_source_unref(m_events);
    wl_display_destroy_clients(m_display);
    wl_display_destroy(m_display);
}

} // namespace vc::harness
