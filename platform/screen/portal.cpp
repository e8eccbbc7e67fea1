#include "platform/screen/portal.h"
#include "platform/log/log.h"
#include "platform/screen/portalthread.h"
#include "platform/screen/screencast.h"
#include "platform/tasks/queue.h"
#include <atomic>
#include <cstdlib>
#include <gio/gunixfdlist.h>
#include <map>
#include <optional>
#include <utility>

namespace vc::screen {
namespace {

using session::Object;
using session::Variant;
using namespace std::chrono_literals;
using Outcome = PortalThread::Outcome;

// The portal's cursor modes: not in the stream at all, or beside the pictures.
constexpr guint32 hiddenCursor = 1, separateCursor = 4;

// Without a question, desktops answer in a tenth of a second.
constexpr PortalThread::Clock::duration longestRestoration = std::chrono::seconds(1);

std::string variable(const char* name)
{
    const char* const value = std::getenv(name);
    return value ? value : "";
}

void endLostShares();

// A session of the portal. Only the portal's thread uses it.
class Session {
public:
    static std::unique_ptr<Session> create(const std::function<bool()>& cancelled)
    {
        PortalThread& portal = PortalThread::instance();
        // The first answer of a portal that was restarted can be a failure.
        for (int attempt = 0; attempt < 2 && !cancelled() && portal.bus(); ++attempt) {
            const std::string token = PortalThread::randomToken();
            std::unique_ptr<Session> session(new Session(portal.bus(), portal.objectPath("session", token)));
            PortalThread::Options options;
            options.add("session_handle_token", g_variant_new_string(token.c_str()));
            if (portal.ask("CreateSession", {}, options, cancelled).outcome == Outcome::Granted)
                return session;
        }
        return nullptr;
    }

    ~Session()
    {
        g_dbus_connection_signal_unsubscribe(bus_.get(), subscription_);
        if (!isClosed_)
            g_dbus_connection_call(bus_.get(), portalService, path_.c_str(), interface, "Close", nullptr,
                                   nullptr, G_DBUS_CALL_FLAGS_NO_AUTO_START, -1, nullptr, nullptr, nullptr);
    }
    Session(const Session&) = delete;

    GVariant* path() const { return g_variant_new_object_path(path_.c_str()); }
    // The user stopped the sharing, the window was closed or the portal is gone.
    bool isClosed() const { return isClosed_ || losses_ != PortalThread::instance().losses(); }

    // The PipeWire connection on which the shared node is visible, or none.
    Descriptor openPipeWire() const
    {
        GUnixFDList* raw = nullptr;
        PortalThread::Options options;
        const Variant reply(g_dbus_connection_call_with_unix_fd_list_sync(
            bus_.get(), portalService, portalPath, screenCastInterface, "OpenPipeWireRemote",
            g_variant_new("(@o@a{sv})", path(), options.end()), G_VARIANT_TYPE("(h)"), G_DBUS_CALL_FLAGS_NONE,
            -1, nullptr, &raw, nullptr, nullptr));
        const Object<GUnixFDList> descriptors(raw);
        return Descriptor(descriptors ? g_unix_fd_list_get(descriptors.get(), 0, nullptr) : -1);
    }

private:
    static constexpr char interface[] = "org.freedesktop.portal.Session";

    Session(GDBusConnection* bus, std::string path)
        : bus_(G_DBUS_CONNECTION(g_object_ref(bus))), path_(std::move(path)),
          losses_(PortalThread::instance().losses())
    {
        const auto onClosed = [](GDBusConnection*, const char*, const char*, const char*, const char*,
                                 GVariant*, void* self) {
            static_cast<Session*>(self)->isClosed_ = true;
            PortalThread::instance().interrupt(endLostShares);
        };
        subscription_ =
            g_dbus_connection_signal_subscribe(bus, portalService, interface, "Closed", path_.c_str(),
                                               nullptr, G_DBUS_SIGNAL_FLAGS_NONE, onClosed, this, nullptr);
    }

    const Object<GDBusConnection> bus_;
    const std::string path_;
    const int losses_;
    guint subscription_ = 0;
    bool isClosed_ = false;
};

class OpenShare final : public Share {
public:
    OpenShare(std::shared_ptr<ScreenCast> cast, std::unique_ptr<Session> session, std::string usedToken,
              std::string token)
        : cast_(std::move(cast)), session_(std::move(session)), usedToken_(std::move(usedToken)),
          token_(std::move(token))
    {
    }
    ~OpenShare() override
    {
        PortalThread::instance().interrupt([cast = cast_, session = std::move(session_)] { cast->close(); });
    }

    Kind kind() const override { return cast_->kind(); }
    int monitor() const override { return kind() == Kind::Screen ? int(cast_->id()) : -1; }
    std::uint64_t window() const override { return kind() == Kind::Window ? cast_->handle() : 0; }
    std::string token() const override { return token_; }
    bool ended() const override { return cast_->closed(); }

    // `listener` runs on a thread of this share.
    void whenEnded(std::function<void()> listener)
    {
        if (!listener) return;
        const std::lock_guard lock(mutex_);
        if (ended())
            teller_.post(std::move(listener));
        else
            listeners_.push_back(std::move(listener));
    }

    // Only on the portal's thread.
    bool hasToken(const std::string& token) const { return token == usedToken_ || token == token_; }
    void endIfLost()
    {
        if (ended() || !(session_->isClosed() || cast_->failed())) return;
        cast_->close();
        session_.reset();
        const std::lock_guard lock(mutex_);
        for (auto& listener : std::exchange(listeners_, {})) teller_.post(std::move(listener));
    }

private:
    const std::shared_ptr<ScreenCast> cast_;
    std::shared_ptr<Session> session_;
    const std::string usedToken_, token_;
    std::mutex mutex_;
    std::vector<std::function<void()>> listeners_;
    tasks::Queue teller_;
};

// What only the portal's thread uses. It never ends, hence neither do these.
std::vector<std::weak_ptr<OpenShare>>& openShares()
{
    static auto& shares = *new std::vector<std::weak_ptr<OpenShare>>;
    return shares;
}
std::map<std::string, std::string>& successors() // of used tokens
{
    static auto& tokens = *new std::map<std::string, std::string>;
    return tokens;
}

void endLostShares()
{
    std::erase_if(openShares(), [](const auto& share) { return share.expired(); });
    for (const auto& each : openShares())
        if (const auto share = each.lock()) share->endIfLost();
}

// The share of this process that the token belongs to. Otherwise replaces a used token by the newest one.
std::shared_ptr<OpenShare> findShare(std::string& token)
{
    while (!token.empty()) {
        for (const auto& each : openShares())
            if (auto share = each.lock(); share && !share->ended() && share->hasToken(token)) return share;
        const auto next = successors().find(token);
        if (next == successors().end()) break;
        token = next->second;
    }
    return nullptr;
}

// GNOME's portal (version 43) crashes when its chooser is closed from outside, which ends the sharing of
// every program. There it stays open until the user closes it.
bool canCloseChooser()
{
    return variable("XDG_CURRENT_DESKTOP").find("GNOME") == std::string::npos;
}

// What the user chose, or a token restored. Some desktops ask when the sources are selected, others when the
// session starts.
struct Choice {
    Share::Kind kind;
    std::unique_ptr<Session> session;
    Outcome outcome = Outcome::Failed;
    Variant results; // once the session has started
};

// The answer to a request that was cancelled with its chooser open. It is the next request's if that one
// already waits, since the user sees only one chooser.
std::optional<Choice>& leftAnswer()
{
    static auto& answer = *new std::optional<Choice>;
    return answer;
}

} // namespace

bool isWaylandSession()
{
    // A compositor that is started from a text console leaves the type of the session as it is.
    const std::string type = variable("XDG_SESSION_TYPE");
    return type == "wayland" || (type != "x11" && !variable("WAYLAND_DISPLAY").empty());
}

Portal portal()
{
    if (!isWaylandSession()) return Portal::NotNeeded;
    return PortalThread::instance().sharesScreens() ? Portal::Available : Portal::Missing;
}

// ---- Requests ------------------------------------------------------------------------------------------

class ShareRequest::Work {
public:
    Work(Options options, Answer answer) : options_(std::move(options)), answer_(std::move(answer)) {}

    // On the portal's thread.
    void run()
    {
        if (!isCancelled)
            if (Result result = obtain(); !isCancelled) answer(std::move(result));
        if (!PortalThread::instance().hasMore()) leftAnswer().reset();
    }

    tasks::Queue worker;
    std::atomic<bool> isCancelled = false;

private:
    using Result = std::pair<std::shared_ptr<OpenShare>, ShareError>;

    void answer(Result result)
    {
        worker.post(
            [answer = std::move(answer_), ended = std::move(options_.ended), result = std::move(result)] {
                const auto& [share, error] = result;
                answer(share, error);
                // The caller knows the share by now.
                if (share) share->whenEnded(ended);
            });
    }

    Result obtain()
    {
        std::string token = options_.token;
        if (auto share = findShare(token)) return {std::move(share), ShareError::None};

        PortalThread& portal = PortalThread::instance();
        portal.onLoss = [&portal] { portal.interrupt(endLostShares); };
        auto& left = leftAnswer();
        Choice choice =
            left && left->kind == options_.kind && token.empty() ? std::move(*left) : select(token);
        left.reset();
        if (choice.outcome == Outcome::Granted && !choice.results && !isCancelled) start(choice);
        if (isCancelled) {
            if (choice.outcome != Outcome::Failed) left = std::move(choice);
            return {nullptr, ShareError::Failed};
        }
        if (choice.outcome != Outcome::Granted)
            return {nullptr, choice.outcome == Outcome::Refused ? ShareError::Refused : ShareError::Failed};

        const char* newToken = "";
        g_variant_lookup(choice.results.get(), "restore_token", "&s", &newToken);
        successors().erase(newToken);
        if (!token.empty() && token != newToken) successors()[token] = newToken;
        auto cast = receive(*choice.session, choice.results.get());
        if (!cast) return {nullptr, ShareError::Failed};
        auto share = std::make_shared<OpenShare>(std::move(cast), std::move(choice.session), token, newToken);
        openShares().push_back(share);
        return {std::move(share), ShareError::None};
    }

    // Makes a request that may ask the user. A restoration that does is withdrawn: the user did not ask for
    // the chooser, so a click into it may have been meant for something else.
    void ask(Choice& choice, const char* method, std::vector<GVariant*> arguments,
             PortalThread::Options& options, bool isClosable)
    {
        const auto withdraw = [this] {
            answer({nullptr, ShareError::Failed});
            isCancelled = true;
        };
        auto response = PortalThread::instance().ask(
            method, std::move(arguments), options, [&] { return isCancelled && isClosable; },
            options_.restoreOnly ? longestRestoration : PortalThread::unlimited, withdraw);
        choice.outcome = response.outcome;
        choice.results = std::move(response.results);
    }

    Choice select(const std::string& token)
    {
        PortalThread& portal = PortalThread::instance();
        Choice choice{.kind = options_.kind};
        // Some desktops would share the whole screen in place of a window.
        if (!(portal.property("AvailableSourceTypes") & guint32(options_.kind))) return choice;
        choice.session = Session::create([this] { return isCancelled.load(); });
        if (!choice.session) return choice;

        PortalThread::Options selection;
        selection.add("types", g_variant_new_uint32(guint32(options_.kind)));
        selection.add("multiple", g_variant_new_boolean(false));
        // The pointer is hidden unless the user asks for it, so this is the better half where it is not
        // separate.
        const guint32 modes = portal.property("AvailableCursorModes");
        if (const guint32 mode = modes & separateCursor ? separateCursor : modes & hiddenCursor)
            selection.add("cursor_mode", g_variant_new_uint32(mode));
        constexpr guint32 untilRevoked = 2;
        selection.add("persist_mode", g_variant_new_uint32(untilRevoked));
        if (!token.empty()) selection.add("restore_token", g_variant_new_string(token.c_str()));
        // Sway asks here, and its chooser cannot be closed.
        ask(choice, "SelectSources", {choice.session->path()}, selection, false);
        choice.results.reset();
        return choice;
    }

    void start(Choice& choice)
    {
        PortalThread::Options none;
        ask(choice, "Start", {choice.session->path(), g_variant_new_string(options_.parent.c_str())}, none,
            canCloseChooser());
    }

    std::shared_ptr<ScreenCast> receive(const Session& session, GVariant* results)
    {
        const Variant streams(g_variant_lookup_value(results, "streams", G_VARIANT_TYPE("a(ua{sv})")));
        if (!streams || !g_variant_n_children(streams.get())) return nullptr;
        guint32 node = 0;
        const Variant stream(g_variant_get_child_value(streams.get(), 0));
        g_variant_get_child(stream.get(), 0, "u", &node);

        // Not by the stream's "source_type", where some desktops call a screen a window.
        auto cast = std::make_shared<ScreenCast>(options_.kind);
        PortalThread& portal = PortalThread::instance();
        const auto ended = [&] { return isCancelled || session.isClosed(); };
        // A minimised window may have no frame yet.
        const auto deadline = PortalThread::Clock::now() + 3s;
        do {
            Descriptor remote = session.openPipeWire();
            if (!remote ||
                !cast->open(std::move(remote), node, [&portal] { portal.interrupt(endLostShares); })) {
                VC_LOG(Warning, "Cannot connect to the desktop's PipeWire server");
                return nullptr;
            }
            portal.waitFor([&] { return cast->hasFrame() || cast->failed() || ended(); },
                           deadline - PortalThread::Clock::now());
            // PipeWire's session manager refuses a node that it has not noticed yet.
        } while (cast->failed() && PortalThread::Clock::now() < deadline && !portal.waitFor(ended, 50ms));
        if (!cast->width() || cast->failed() || ended()) return nullptr;
        cast->list(cast);
        return cast;
    }

    Options options_;
    Answer answer_;
};

ShareRequest::ShareRequest(Options options, Answer answer)
    : work_(std::make_shared<Work>(std::move(options), std::move(answer)))
{
    PortalThread::instance().post([work = work_] { work->run(); });
}

ShareRequest::~ShareRequest()
{
    work_->isCancelled = true;
    PortalThread::instance().interrupt([] {});
    work_->worker.stop();
}

} // namespace vc::screen
