#include "platform/session/bus.h"
#include "platform/session/session.h"
#include <thread>

namespace vc::session {
namespace {

constexpr char service[] = "org.freedesktop.Notifications";
constexpr char path[] = "/org/freedesktop/Notifications";
constexpr int callTimeoutMs = 5000; // the desktop may have to start the service
constexpr guchar critical = 2;      // anything less waits while a program fills the screen

void showUntil(const std::future<void>& end, const std::string& application, const std::string& title,
               const std::string& text)
{
    const auto bus = hasSessionBus() ? connect(G_BUS_TYPE_SESSION, nullptr) : Object<GDBusConnection>();
    if (!bus) return;
    const Handle<char, g_free> markup(g_markup_escape_text(text.c_str(), -1));
    GVariantBuilder hints;
    g_variant_builder_init(&hints, G_VARIANT_TYPE_VARDICT);
    g_variant_builder_add(&hints, "{sv}", "urgency", g_variant_new_byte(critical));
    g_variant_builder_add(&hints, "{sv}", "desktop-entry", g_variant_new_string(application.c_str()));
    const Variant id(g_dbus_connection_call_sync(
        bus.get(), service, path, service, "Notify",
        g_variant_new("(susssasa{sv}i)", application.c_str(), 0, "", title.c_str(), markup.get(), nullptr,
                      &hints, -1),
        G_VARIANT_TYPE("(u)"), G_DBUS_CALL_FLAGS_NONE, callTimeoutMs, nullptr, nullptr));
    if (id) {
        end.wait();
        g_dbus_connection_call(bus.get(), service, path, service, "CloseNotification", id.get(), nullptr,
                               G_DBUS_CALL_FLAGS_NONE, -1, nullptr, nullptr, nullptr);
    }
    g_dbus_connection_flush_sync(bus.get(), nullptr, nullptr);
    g_dbus_connection_close_sync(bus.get(), nullptr, nullptr);
}

} // namespace

Notification::Notification(const std::string& application, const std::string& title, const std::string& text)
{
    std::thread(showUntil, end_.get_future(), application, title, text).detach();
}

} // namespace vc::session
