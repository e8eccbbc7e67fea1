#include "desktopservices.h"
#include <atomic>
#include <fcntl.h>
#include <gio/gio.h>
#include <gio/gunixfdlist.h>
#include <mutex>
#include <poll.h>
#include <ranges>
#include <stdexcept>

namespace vc::harness {

struct DesktopServices::Data {
    static GDBusMessage* answer(GDBusConnection* bus, GDBusMessage* call, gboolean incoming, void* data)
    {
        const std::string_view interface = incoming ? g_dbus_message_get_interface(call) ?: "" : "";
        const std::string_view member = incoming ? g_dbus_message_get_member(call) ?: "" : "";
        const bool isNotification = interface == "org.freedesktop.Notifications";
        if (!isNotification && member != "Inhibit") return call;
        auto& self = *static_cast<Data*>(data);
        g_autoptr(GDBusMessage) reply = g_dbus_message_new_method_reply(call);
        if (isNotification) {
            const std::lock_guard lock(self.mutex);
            GVariant* arguments = g_dbus_message_get_body(call);
            if (member == "Notify") {
                const char *title, *text;
                g_variant_get_child(arguments, 3, "&s", &title);
                g_variant_get_child(arguments, 4, "&s", &text);
                self.notifications[++self.lastNotification] = title + std::string("\n") + text;
                g_dbus_message_set_body(reply, g_variant_new("(u)", self.lastNotification));
            } else {
                guint32 id;
                g_variant_get(arguments, "(u)", &id);
                self.notifications.erase(id);
            }
        } else if (interface == "org.freedesktop.ScreenSaver") {
            self.screenSaverInhibited = true;
            g_dbus_message_set_body(reply, g_variant_new("(u)", 1));
        } else if (int ends[2]; pipe2(ends, O_CLOEXEC) == 0) {
            g_autoptr(GUnixFDList) descriptors = g_unix_fd_list_new_from_array(&ends[1], 1);
            g_dbus_message_set_unix_fd_list(reply, descriptors);
            g_dbus_message_set_body(reply, g_variant_new("(h)", 0));
            const std::lock_guard lock(self.mutex);
            self.locks[g_dbus_message_get_arg0(call)] = ends[0];
        }
        g_dbus_connection_send_message(bus, reply, G_DBUS_SEND_MESSAGE_FLAGS_NONE, nullptr, nullptr);
        g_object_unref(call);
        return nullptr;
    }

    Folder folder;
    Process daemon;
    GDBusConnection* bus = nullptr;
    std::atomic<bool> screenSaverInhibited{false};
    std::mutex mutex;
    std::map<std::string, int> locks;
    std::map<guint32, std::string> notifications;
    guint32 lastNotification = 0;
};

DesktopServices::DesktopServices() : m_data(new Data)
{
    const std::string address = "unix:path=" + (m_data->folder / "bus").string();
    m_data->daemon = Process({"dbus-daemon", "--session", "--nofork", "--address=" + address});
    setenv("DBUS_SYSTEM_BUS_ADDRESS", address.c_str(), 1);
    setenv("DBUS_SESSION_BUS_ADDRESS", address.c_str(), 1);
    GDBusConnection*& bus = m_data->bus;
    if (!eventually([&] { return (bus = g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr)); }))
        throw std::runtime_error("dbus-daemon does not start");
    g_dbus_connection_set_exit_on_close(bus, false);
    g_dbus_connection_add_filter(bus, Data::answer, m_data.get(), nullptr);
    for (const char* name :
         {"org.freedesktop.login1", "org.freedesktop.ScreenSaver", "org.freedesktop.Notifications"})
        g_dbus_connection_call_sync(bus, "org.freedesktop.DBus", "/", "org.freedesktop.DBus", "RequestName",
                                    g_variant_new("(su)", name, 0), nullptr, G_DBUS_CALL_FLAGS_NONE, -1,
                                    nullptr, nullptr);
}

DesktopServices::~DesktopServices()
{
    g_dbus_connection_close_sync(m_data->bus, nullptr, nullptr);
}

void DesktopServices::announce(bool suspending)
{
    g_dbus_connection_emit_signal(m_data->bus, nullptr, "/org/freedesktop/login1",
                                  "org.freedesktop.login1.Manager", "PrepareForSleep",
                                  g_variant_new("(b)", suspending), nullptr);
}

bool DesktopServices::inhibited(const std::string& what)
{
    const std::lock_guard lock(m_data->mutex);
    if (!m_data->locks.contains(what)) return false;
    pollfd end{m_data->locks[what], POLLIN, 0};
    return poll(&end, 1, 0) == 0;
}

bool DesktopServices::screenSaverInhibited() const
{
    return m_data->screenSaverInhibited;
}

std::vector<std::string> DesktopServices::notifications()
{
    const std::lock_guard lock(m_data->mutex);
    const auto texts = std::views::values(m_data->notifications);
    return {texts.begin(), texts.end()};
}

} // namespace vc::harness
