#include "platform/session/session.h"
#include "platform/session/bus.h"
#include <atomic>
#include <cerrno>
#include <csignal>
#include <gio/gunixfdlist.h>
#include <sys/eventfd.h>
#include <thread>
#include <unistd.h>
#include <xcb/xcb.h>

namespace vc::session {
namespace {

constexpr char logind[] = "org.freedesktop.login1";
constexpr char logindPath[] = "/org/freedesktop/login1";
constexpr char logindManager[] = "org.freedesktop.login1.Manager";
constexpr int callTimeoutMs = 3000;
constexpr unsigned activityIntervalSeconds = 30;

// A logind inhibitor lock, which holds while its descriptor is open.
class Inhibitor {
public:
    ~Inhibitor() { reset(); }
    void reset(int descriptor = -1)
    {
        if (const int previous = descriptor_.exchange(descriptor); previous >= 0) close(previous);
    }

private:
    std::atomic<int> descriptor_{-1};
};

// Restarts the X server's own timers, which blank the display and switch it off.
gboolean simulateActivity(void* display)
{
    auto* const connection = static_cast<xcb_connection_t*>(display);
    xcb_force_screen_saver(connection, XCB_SCREEN_SAVER_RESET);
    xcb_flush(connection);
    return G_SOURCE_CONTINUE;
}

int terminationEvent = -1;

void onTerminationSignal(int)
{
    const int savedErrno = errno;
    eventfd_write(terminationEvent, 1);
    errno = savedErrno;
}

} // namespace

struct PowerGuard::Data {
    std::string application, reason;
    Listener listener;
    Object<GCancellable> cancellable{g_cancellable_new()};
    Handle<GMainContext, g_main_context_unref> context{g_main_context_new()};
    Object<GDBusConnection> systemBus, sessionBus;
    Inhibitor idleLock, suspendDelay;
    std::thread thread;

    int inhibit(const char* what, const char* mode) const
    {
        GUnixFDList* returned = nullptr;
        const Variant reply(g_dbus_connection_call_with_unix_fd_list_sync(
            systemBus.get(), logind, logindPath, logindManager, "Inhibit",
            g_variant_new("(ssss)", what, application.c_str(), reason.c_str(), mode), G_VARIANT_TYPE("(h)"),
            G_DBUS_CALL_FLAGS_NONE, callTimeoutMs, nullptr, &returned, cancellable.get(), nullptr));
        const Object<GUnixFDList> descriptors(returned);
        return descriptors ? g_unix_fd_list_get(descriptors.get(), 0, nullptr) : -1;
    }

    bool inhibitScreenSaver()
    {
        if (!hasSessionBus() || !(sessionBus = connect(G_BUS_TYPE_SESSION, cancellable.get()))) return false;
        const Variant cookie(g_dbus_connection_call_sync(
            sessionBus.get(), "org.freedesktop.ScreenSaver", "/org/freedesktop/ScreenSaver",
            "org.freedesktop.ScreenSaver", "Inhibit",
            g_variant_new("(ss)", application.c_str(), reason.c_str()), nullptr, G_DBUS_CALL_FLAGS_NONE,
            callTimeoutMs, cancellable.get(), nullptr));
        return cookie != nullptr;
    }

    static void onPrepareForSleep(GDBusConnection*, const char*, const char*, const char*, const char*,
                                  GVariant* arguments, void* self)
    {
        if (!g_variant_is_of_type(arguments, G_VARIANT_TYPE("(b)"))) return;
        auto& data = *static_cast<Data*>(self);
        gboolean suspending = false;
        g_variant_get(arguments, "(b)", &suspending);
        if (!suspending) data.suspendDelay.reset(data.inhibit("sleep", "delay"));
        data.listener(suspending);
    }

    void run()
    {
        g_main_context_push_thread_default(context.get());
        if ((systemBus = connect(G_BUS_TYPE_SYSTEM, cancellable.get()))) {
            g_dbus_connection_signal_subscribe(systemBus.get(), logind, logindManager, "PrepareForSleep",
                                               logindPath, nullptr, G_DBUS_SIGNAL_FLAGS_NONE,
                                               onPrepareForSleep, this, nullptr);
            suspendDelay.reset(inhibit("sleep", "delay"));
            idleLock.reset(inhibit("idle", "block"));
        }
        Handle<xcb_connection_t, xcb_disconnect> display;
        if (!inhibitScreenSaver()) {
            display.reset(xcb_connect(nullptr, nullptr));
            const Handle<GSource, g_source_unref> timer(
                g_timeout_source_new_seconds(activityIntervalSeconds));
            g_source_set_callback(timer.get(), simulateActivity, display.get(), nullptr);
            g_source_attach(timer.get(), context.get());
            simulateActivity(display.get());
        }
        while (!g_cancellable_is_cancelled(cancellable.get())) g_main_context_iteration(context.get(), true);

        for (GDBusConnection* bus : {systemBus.get(), sessionBus.get()})
            if (bus) g_dbus_connection_close_sync(bus, nullptr, nullptr);
        g_main_context_pop_thread_default(context.get());
    }
};

PowerGuard::PowerGuard(std::string application, std::string reason, Listener listener)
    : data_(new Data{std::move(application), std::move(reason), std::move(listener)})
{
    data_->thread = std::thread([data = data_.get()] { data->run(); });
}

PowerGuard::~PowerGuard()
{
    g_cancellable_cancel(data_->cancellable.get());
    g_main_context_wakeup(data_->context.get());
    data_->thread.join();
}

void PowerGuard::allowSuspend()
{
    data_->suspendDelay.reset();
}

int terminationDescriptor()
{
    static const int descriptor = [] {
        terminationEvent = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
        struct sigaction action {};
        action.sa_handler = onTerminationSignal;
        action.sa_flags = SA_RESTART;
        for (const int number : {SIGTERM, SIGINT, SIGHUP}) sigaction(number, &action, nullptr);
        return terminationEvent;
    }();
    return descriptor;
}

} // namespace vc::session
