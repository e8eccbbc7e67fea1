// The thread that talks to the desktop's portal. It exists from its first use until the process ends.
#pragma once
#include "platform/session/bus.h"
#include <chrono>
#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

namespace vc::screen {

class PortalThread {
public:
    using Task = std::function<void()>;
    using Clock = std::chrono::steady_clock;
    static constexpr Clock::duration unlimited = std::chrono::hours(24 * 24); // GLib's longest timer
    static PortalThread& instance();

    // From any thread. One runs after the other.
    void post(Task task);
    // From any thread. Runs as soon as possible, also while a posted task waits.
    void interrupt(Task task);
    // From any thread: waits for the first answer for at most a second.
    bool sharesScreens();

    // ---- Only on this thread, in a posted task ----

    // The options of a call: a map of variants.
    class Options {
    public:
        Options() { g_variant_builder_init(&builder_, G_VARIANT_TYPE_VARDICT); }
        Options(const Options&) = delete;
        ~Options() { g_variant_builder_clear(&builder_); }
        Options& add(const char* key, GVariant* value)
        {
            g_variant_builder_add(&builder_, "{sv}", key, value);
            return *this;
        }
        GVariant* end() { return g_variant_builder_end(&builder_); }

    private:
        GVariantBuilder builder_;
    };

    enum class Outcome : guint32 { Granted, Refused, Failed };
    struct Response {
        Outcome outcome = Outcome::Failed;
        session::Variant results;
    };
    // Calls a method that the portal answers later, perhaps after asking the user, who may take any time.
    // Calls `late` if that takes longer than `limit`, and goes on waiting. The options come last. An
    // unanswered call ends with its session.
    Response ask(
        const char* method, std::vector<GVariant*> arguments, Options& options,
        const std::function<bool()>& cancelled, Clock::duration limit = unlimited, const Task& late = [] {});

    bool hasMore(); // whether another task was posted
    // Returns the condition's value. Interrupting tasks run meanwhile, and each is followed by another look.
    bool waitFor(const std::function<bool()>& condition, Clock::duration limit);
    // Connects if necessary; null when there is no session bus.
    GDBusConnection* bus();
    guint32 property(const char* name);                                 // 0 when the portal does not have it
    std::string objectPath(const char* kind, const std::string& token); // of a request or session
    static std::string randomToken();
    // How often the portal or the bus has gone away.
    int losses() const { return losses_; }
    // Called on each loss.
    Task onLoss;

private:
    PortalThread();
    void run();
    void check();
    void lose();
    void step();

    GMainContext* const context_ = g_main_context_new();
    session::Object<GDBusConnection> bus_;
    int losses_ = 0;

    std::mutex mutex_;
    std::condition_variable answered_;
    std::deque<Task> tasks_, urgent_;
    std::optional<bool> sharesScreens_;
    std::optional<Clock::time_point> checkedUntil_;
};

constexpr char portalService[] = "org.freedesktop.portal.Desktop";
constexpr char portalPath[] = "/org/freedesktop/portal/desktop";
constexpr char screenCastInterface[] = "org.freedesktop.portal.ScreenCast";

} // namespace vc::screen
