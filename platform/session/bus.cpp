#include "platform/session/bus.h"
#include <filesystem>

namespace vc::session {

bool hasSessionBus()
{
    std::error_code unreadable;
    return g_getenv("DBUS_SESSION_BUS_ADDRESS") ||
           std::filesystem::exists(std::filesystem::path(g_get_user_runtime_dir()) / "bus", unreadable);
}

Object<GDBusConnection> connect(GBusType type, GCancellable* cancellable)
{
    const Handle<char, g_free> address(g_dbus_address_get_for_bus_sync(type, cancellable, nullptr));
    if (!address) return {};
    const auto flags = GDBusConnectionFlags(G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT |
                                            G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION);
    return Object<GDBusConnection>(
        g_dbus_connection_new_for_address_sync(address.get(), flags, nullptr, cancellable, nullptr));
}

} // namespace vc::session
