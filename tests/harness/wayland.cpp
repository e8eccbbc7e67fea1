#include "wayland.h"
#include "playedportal.h"
#include <cstdlib>
#include <stdexcept>

namespace vc::harness {

Wayland::Wayland()
{
    if (!std::getenv("VC_TEST_DISPLAY")) m_display.emplace();
    const std::string address = "unix:path=" + (m_folder / "bus").string();
    m_bus = Process({"dbus-daemon", "--session", "--nofork", "--nopidfile", "--address=" + address},
                    {.environment = {}, .output = m_folder / "log", .folder = {}});
    if (!eventually([&] { return std::filesystem::exists(m_folder / "bus"); }))
        throw std::runtime_error("dbus-daemon does not start: " + contents(m_folder / "log"));
    m_portal = std::make_unique<PlayedPortal>(address);

    const std::map<std::string, std::string> session{{"DBUS_SESSION_BUS_ADDRESS", address},
                                                     {"XDG_SESSION_TYPE", "wayland"},
                                                     {"XDG_CURRENT_DESKTOP", "test"}};
    for (const auto& [name, value] : session) {
        const char* const before = std::getenv(name.c_str());
        m_before[name] = before ? before : "";
        setenv(name.c_str(), value.c_str(), 1);
    }
}

Wayland::~Wayland()
{
    for (const auto& [name, value] : m_before)
        value.empty() ? unsetenv(name.c_str()) : setenv(name.c_str(), value.c_str(), 1);
}

std::string Wayland::desktop(const std::string& command)
{
    g_autoptr(GError) error = nullptr;
    GDBusConnection* const bus = g_dbus_connection_new_for_address_sync(
        std::getenv("DBUS_SESSION_BUS_ADDRESS"),
        GDBusConnectionFlags(G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT |
                             G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION),
        nullptr, nullptr, &error);
    if (!bus) throw std::runtime_error(error->message);
    g_autoptr(GVariant) reply =
        g_dbus_connection_call_sync(bus, PlayedPortal::controlService, "/", PlayedPortal::controlService,
                                    "Do", g_variant_new("(s)", command.c_str()), G_VARIANT_TYPE("(s)"),
                                    G_DBUS_CALL_FLAGS_NONE, -1, nullptr, &error);
    g_dbus_connection_close_sync(bus, nullptr, nullptr);
    g_object_unref(bus);
    if (!reply) throw std::runtime_error(command + ": " + error->message);
    const char* text = "";
    g_variant_get(reply, "(&s)", &text);
    return text;
}

} // namespace vc::harness
