#include "platform/screen/portalthread.h"
#include "platform/log/log.h"
#include <algorithm>
#include <thread>

namespace vc::screen {
namespace {

using session::Variant;
using namespace std::chrono_literals;

constexpr int callTimeoutMs = 25'000; // the desktop may have to start its portal first

} // namespace

PortalThread& PortalThread::instance()
{
    static PortalThread& thread = *new PortalThread; // the thread uses it until the process ends
    return thread;
}

PortalThread::PortalThread()
{
    std::thread([this] { run(); }).detach();
}

void PortalThread::run()
{
    g_main_context_push_thread_default(context_);
    for (;;) {
        Task task;
        {
            const std::lock_guard lock(mutex_);
            if (!tasks_.empty()) {
                task = std::move(tasks_.front());
                tasks_.pop_front();
            }
        }
        if (task)
            task();
        else
            step();
    }
}

void PortalThread::step()
{
    std::deque<Task> urgent;
    {
        const std::lock_guard lock(mutex_);
        urgent.swap(urgent_);
    }
    for (const Task& task : urgent) task();
    if (urgent.empty()) g_main_context_iteration(context_, true);
}

void PortalThread::post(Task task)
{
    {
        const std::lock_guard lock(mutex_);
        tasks_.push_back(std::move(task));
    }
    g_main_context_wakeup(context_);
}

void PortalThread::interrupt(Task task)
{
    {
        const std::lock_guard lock(mutex_);
        urgent_.push_back(std::move(task));
    }
    g_main_context_wakeup(context_);
}

bool PortalThread::hasMore()
{
    const std::lock_guard lock(mutex_);
    return !tasks_.empty();
}

bool PortalThread::waitFor(const std::function<bool()>& condition, Clock::duration limit)
{
    const auto end = Clock::now() + limit;
    const auto milliseconds = std::chrono::ceil<std::chrono::milliseconds>(limit).count();
    const Handle<GSource, g_source_unref> timer(g_timeout_source_new(guint(std::max(milliseconds, 0L))));
    g_source_set_callback(
        timer.get(), [](void*) -> gboolean { return true; }, nullptr, nullptr);
    g_source_attach(timer.get(), context_);
    bool met = false;
    while (!(met = condition()) && Clock::now() < end) step();
    g_source_destroy(timer.get());
    return met;
}

GDBusConnection* PortalThread::bus()
{
    if (bus_ && !g_dbus_connection_is_closed(bus_.get())) return bus_.get();
    if (bus_) lose();
    bus_ = session::hasSessionBus() ? session::connect(G_BUS_TYPE_SESSION, nullptr) : nullptr;
    if (!bus_) return nullptr;

    const auto ownerChanged = [](GDBusConnection*, const char*, const char*, const char*, const char*,
                                 GVariant* arguments, void* self) {
        auto& thread = *static_cast<PortalThread*>(self);
        const char *before = "", *now = "";
        if (g_variant_is_of_type(arguments, G_VARIANT_TYPE("(sss)")))
            g_variant_get(arguments, "(&s&s&s)", nullptr, &before, &now);
        if (*before) thread.lose();
        const std::lock_guard lock(thread.mutex_);
        if (*now && !thread.sharesScreens_.value_or(true))
            thread.urgent_.push_back([&thread] { thread.check(); });
    };
    g_dbus_connection_signal_subscribe(bus_.get(), "org.freedesktop.DBus", "org.freedesktop.DBus",
                                       "NameOwnerChanged", "/org/freedesktop/DBus", portalService,
                                       G_DBUS_SIGNAL_FLAGS_NONE, ownerChanged, this, nullptr);
    const auto closed = +[](GDBusConnection* bus, gboolean, GError*, void* self) {
        auto& thread = *static_cast<PortalThread*>(self);
        if (bus == thread.bus_.get()) thread.lose();
        const std::lock_guard lock(thread.mutex_);
        thread.sharesScreens_.reset();
        thread.checkedUntil_.reset();
    };
    g_signal_connect(bus_.get(), "closed", G_CALLBACK(closed), this);
    return bus_.get();
}

void PortalThread::lose()
{
    ++losses_;
    if (onLoss) onLoss();
}

guint32 PortalThread::property(const char* name)
{
    GDBusConnection* const connection = bus();
    if (!connection) return 0;
    const Variant reply(g_dbus_connection_call_sync(
        connection, portalService, portalPath, "org.freedesktop.DBus.Properties", "Get",
        g_variant_new("(ss)", screenCastInterface, name), G_VARIANT_TYPE("(v)"), G_DBUS_CALL_FLAGS_NONE,
        callTimeoutMs, nullptr, nullptr));
    if (!reply) return 0;
    const Variant boxed(g_variant_get_child_value(reply.get(), 0));
    const Variant value(g_variant_get_variant(boxed.get()));
    return g_variant_is_of_type(value.get(), G_VARIANT_TYPE_UINT32) ? g_variant_get_uint32(value.get()) : 0;
}

void PortalThread::check()
{
    const bool shares = property("AvailableSourceTypes") != 0;
    const std::lock_guard lock(mutex_);
    sharesScreens_ = shares;
    answered_.notify_all();
}

bool PortalThread::sharesScreens()
{
    std::unique_lock lock(mutex_);
    if (!checkedUntil_) {
        checkedUntil_ = Clock::now() + 1s;
        urgent_.push_back([this] { check(); });
        g_main_context_wakeup(context_);
    }
    answered_.wait_until(lock, *checkedUntil_, [this] { return sharesScreens_.has_value(); });
    // Where there is no portal, the bus says so at once. The desktop may take longer to start one.
    return sharesScreens_.value_or(true);
}

std::string PortalThread::randomToken()
{
    return "vireocast" + std::to_string(g_random_int()) + std::to_string(g_random_int());
}

std::string PortalThread::objectPath(const char* kind, const std::string& token)
{
    std::string sender = g_dbus_connection_get_unique_name(bus_.get()) + 1;
    std::ranges::replace(sender, '.', '_');
    return std::string(portalPath) + '/' + kind + '/' + sender + '/' + token;
}

PortalThread::Response PortalThread::ask(const char* method, std::vector<GVariant*> arguments,
                                         Options& options, const std::function<bool()>& cancelled,
                                         Clock::duration limit, const Task& late)
{
    const std::string token = randomToken(), path = objectPath("request", token);
    struct {
        bool came = false;
        Response response;
    } answer;
    const auto answered = [](GDBusConnection*, const char*, const char*, const char*, const char*,
                             GVariant* body, void* to) {
        auto& [came, response] = *static_cast<decltype(answer)*>(to);
        if (came || !g_variant_is_of_type(body, G_VARIANT_TYPE("(ua{sv})"))) return;
        guint32 code = 0;
        GVariant* results = nullptr;
        g_variant_get(body, "(u@a{sv})", &code, &results);
        response = {Outcome(std::min(code, guint32(Outcome::Failed))), Variant(results)};
        came = true;
    };
    GDBusConnection* const connection = bus_.get();
    // The answer may arrive before the call returns.
    const guint subscription = g_dbus_connection_signal_subscribe(
        connection, portalService, "org.freedesktop.portal.Request", "Response", path.c_str(), nullptr,
        G_DBUS_SIGNAL_FLAGS_NONE, answered, &answer, nullptr);
    options.add("handle_token", g_variant_new_string(token.c_str()));
    arguments.push_back(options.end());
    const int lossesBefore = losses_;
    GError* raw = nullptr;
    const Variant reply(
        g_dbus_connection_call_sync(connection, portalService, portalPath, screenCastInterface, method,
                                    g_variant_new_tuple(arguments.data(), arguments.size()), nullptr,
                                    G_DBUS_CALL_FLAGS_NONE, callTimeoutMs, nullptr, &raw));
    const Handle<GError, g_error_free> error(raw);
    const auto ended = [&] { return answer.came || losses_ != lossesBefore || cancelled(); };
    if (reply && !waitFor(ended, limit)) {
        late();
        waitFor(ended, unlimited);
    }
    g_dbus_connection_signal_unsubscribe(connection, subscription);
    if (!cancelled() && answer.response.outcome == Outcome::Failed)
        VC_LOG(Warning, "The desktop's portal fails in %s: %s", method,
               error         ? error->message
               : answer.came ? "it gives no reason"
                             : "no answer");
    return std::move(answer.response);
}

} // namespace vc::screen
