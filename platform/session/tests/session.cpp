#include "platform/session/session.h"
#include "tests/harness/process.h"
#include <atomic>
#include <fcntl.h>
#include <gio/gio.h>
#include <gio/gunixfdlist.h>
#include <gtest/gtest.h>
#include <map>
#include <mutex>
#include <poll.h>

using vc::harness::eventually;

namespace {

// A stand-in for logind and the screen saver, on a real bus of its own.
class PowerServices {
public:
    PowerServices()
    {
        const std::string address = "unix:path=" + (folder_ / "bus").string();
        daemon_ = vc::harness::Process({"dbus-daemon", "--session", "--nofork", "--address=" + address});
        setenv("DBUS_SYSTEM_BUS_ADDRESS", address.c_str(), 1);
        setenv("DBUS_SESSION_BUS_ADDRESS", address.c_str(), 1);
        eventually([&] { return (bus_ = g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr)); });
        g_dbus_connection_set_exit_on_close(bus_, false);
        g_dbus_connection_add_filter(bus_, answer, this, nullptr);
        for (const char* name : {"org.freedesktop.login1", "org.freedesktop.ScreenSaver"})
            g_dbus_connection_call_sync(bus_, "org.freedesktop.DBus", "/", "org.freedesktop.DBus",
                                        "RequestName", g_variant_new("(su)", name, 0), nullptr,
                                        G_DBUS_CALL_FLAGS_NONE, -1, nullptr, nullptr);
    }
    ~PowerServices() { g_dbus_connection_close_sync(bus_, nullptr, nullptr); }

    void announce(bool suspending)
    {
        g_dbus_connection_emit_signal(bus_, nullptr, "/org/freedesktop/login1",
                                      "org.freedesktop.login1.Manager", "PrepareForSleep",
                                      g_variant_new("(b)", suspending), nullptr);
    }

    bool inhibited(const std::string& what)
    {
        const std::lock_guard lock(mutex_);
        if (!locks_.contains(what)) return false;
        pollfd end{locks_[what], POLLIN, 0};
        return poll(&end, 1, 0) == 0;
    }

    std::atomic<bool> screenSaverInhibited{false};

private:
    static GDBusMessage* answer(GDBusConnection* bus, GDBusMessage* call, gboolean incoming, void* data)
    {
        if (!incoming || g_strcmp0(g_dbus_message_get_member(call), "Inhibit") != 0) return call;
        auto& self = *static_cast<PowerServices*>(data);
        g_autoptr(GDBusMessage) reply = g_dbus_message_new_method_reply(call);
        if (g_str_equal(g_dbus_message_get_interface(call), "org.freedesktop.ScreenSaver")) {
            self.screenSaverInhibited = true;
            g_dbus_message_set_body(reply, g_variant_new("(u)", 1));
        } else {
            int ends[2];
            EXPECT_EQ(pipe2(ends, O_CLOEXEC), 0);
            g_autoptr(GUnixFDList) descriptors = g_unix_fd_list_new_from_array(&ends[1], 1);
            g_dbus_message_set_unix_fd_list(reply, descriptors);
            g_dbus_message_set_body(reply, g_variant_new("(h)", 0));
            const std::lock_guard lock(self.mutex_);
            self.locks_[g_dbus_message_get_arg0(call)] = ends[0];
        }
        g_dbus_connection_send_message(bus, reply, G_DBUS_SEND_MESSAGE_FLAGS_NONE, nullptr, nullptr);
        g_object_unref(call);
        return nullptr;
    }

    vc::harness::Folder folder_;
    vc::harness::Process daemon_;
    GDBusConnection* bus_ = nullptr;
    std::mutex mutex_;
    std::map<std::string, int> locks_;
};

TEST(PowerGuard, KeepsAwakeAndDelaysEverySuspendUntilAllowed)
{
    PowerServices services;
    std::atomic<bool> suspended{false};
    {
        vc::session::PowerGuard guard("Test", "Testing", [&](bool suspending) { suspended = suspending; });
        ASSERT_TRUE(eventually([&] { return services.inhibited("idle") && services.screenSaverInhibited; }));
        for (int round = 0; round < 2; ++round) {
            services.announce(true);
            ASSERT_TRUE(eventually([&] { return suspended.load(); }));
            EXPECT_TRUE(services.inhibited("sleep"));
            guard.allowSuspend();
            EXPECT_TRUE(eventually([&] { return !services.inhibited("sleep"); }));
            services.announce(false);
            ASSERT_TRUE(eventually([&] { return !suspended; }));
        }
    }
    EXPECT_TRUE(eventually([&] { return !services.inhibited("idle") && !services.inhibited("sleep"); }));
}

} // namespace
