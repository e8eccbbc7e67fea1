#include "playedportal.h"
#include "process.h"
#include <algorithm>
#include <cstdlib>
#include <gio/gunixfdlist.h>
#include <sstream>
#include <stdexcept>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>
#include <utility>

namespace vc::harness {
namespace {

constexpr char service[] = "org.freedesktop.portal.Desktop", root[] = "/org/freedesktop/portal/desktop";
constexpr std::uint32_t granted = 0, refused = 1, failed = 2;

std::string pathOf(GDBusMessage* call, const char* kind, GVariant* options, const char* key)
{
    const char* token = "none";
    g_variant_lookup(options, key, "&s", &token);
    std::string sender = g_dbus_message_get_sender(call) + 1;
    std::ranges::replace(sender, '.', '_');
    return std::string(root) + '/' + kind + '/' + sender + '/' + token;
}

// PipeWire asks the portal for real-time threads.
bool asksForRealtime(GDBusMessage* call)
{
    constexpr char realtime[] = "org.freedesktop.portal.Realtime";
    const char* interface = g_dbus_message_get_interface(call);
    GVariant* const body = g_dbus_message_get_body(call);
    if (g_strcmp0(g_dbus_message_get_member(call), "Get") == 0 && body)
        g_variant_get_child(body, 0, "&s", &interface);
    return g_strcmp0(interface, realtime) == 0;
}

} // namespace

PlayedPortal::PlayedPortal(std::string bus) : m_address(std::move(bus))
{
    m_screen = {.width = 1280, .height = 720, .colour = 0x3366cc};
    m_window = {
        .width = 1280, .height = 720, .x = 100, .y = 50, .inWidth = 640, .inHeight = 360, .colour = 0xcc6633};
    pw_init(nullptr, nullptr);
    m_loop = pw_thread_loop_new("desktop", nullptr);
    if (!m_loop || pw_thread_loop_start(m_loop) < 0) throw std::runtime_error("PipeWire has no loop");
    m_control = connect(controlService);
    m_portal = connect(service);
    m_thread = std::thread([this] { g_main_loop_run(m_main); });
}

PlayedPortal::~PlayedPortal()
{
    g_main_context_invoke(
        m_context,
        [](void* loop) -> gboolean { return g_main_loop_quit(static_cast<GMainLoop*>(loop)), false; },
        m_main);
    m_thread.join();
    disconnect(m_portal);
    disconnect(m_control);
    while (!m_sessions.empty()) closeSession(m_sessions.begin()->first, false);
    pw_thread_loop_stop(m_loop);
    pw_thread_loop_destroy(m_loop);
    g_main_loop_unref(m_main);
    g_main_context_unref(m_context);
}

// ---- D-Bus ---------------------------------------------------------------------------------------------

GDBusConnection* PlayedPortal::connect(const char* name)
{
    const auto flags = GDBusConnectionFlags(G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT |
                                            G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION);
    GDBusConnection* const bus =
        g_dbus_connection_new_for_address_sync(m_address.c_str(), flags, nullptr, nullptr, nullptr);
    if (!bus) throw std::runtime_error("no connection to dbus-daemon");
    g_dbus_connection_add_filter(bus, filter, this, nullptr);
    g_autoptr(GVariant) reply = g_dbus_connection_call_sync(
        bus, "org.freedesktop.DBus", "/", "org.freedesktop.DBus", "RequestName",
        g_variant_new("(su)", name, 0), nullptr, G_DBUS_CALL_FLAGS_NONE, -1, nullptr, nullptr);
    if (!reply) throw std::runtime_error("dbus-daemon refuses a name");
    return bus;
}

void PlayedPortal::disconnect(GDBusConnection*& bus)
{
    g_dbus_connection_close_sync(bus, nullptr, nullptr);
    g_clear_object(&bus);
}

// On the connection's thread.
GDBusMessage* PlayedPortal::filter(GDBusConnection* bus, GDBusMessage* message, gboolean incoming, void* self)
{
    if (!incoming || g_dbus_message_get_message_type(message) != G_DBUS_MESSAGE_TYPE_METHOD_CALL)
        return message;
    if (asksForRealtime(message)) {
        // At once: the request may come from this process, and m_thread may be waiting for PipeWire.
        g_autoptr(GDBusMessage) reply = g_dbus_message_new_method_error_literal(
            message, "org.freedesktop.DBus.Error.UnknownInterface", "This portal shares screens only");
        g_dbus_connection_send_message(bus, reply, G_DBUS_SEND_MESSAGE_FLAGS_NONE, nullptr, nullptr);
        g_object_unref(message);
        return nullptr;
    }
    struct Received {
        PlayedPortal* portal;
        GDBusConnection* bus;
        GDBusMessage* call;
        ~Received()
        {
            g_object_unref(call);
            g_object_unref(bus);
        }
    };
    auto* const received =
        new Received{static_cast<PlayedPortal*>(self), G_DBUS_CONNECTION(g_object_ref(bus)), message};
    g_main_context_invoke_full(
        received->portal->m_context, G_PRIORITY_DEFAULT,
        [](void* data) -> gboolean {
            auto& [portal, bus, call] = *static_cast<Received*>(data);
            portal->receive(bus, call);
            return false;
        },
        received, [](void* data) { delete static_cast<Received*>(data); });
    return nullptr;
}

void PlayedPortal::receive(GDBusConnection* bus, GDBusMessage* call)
{
    if (bus == m_portal) return callPortal(call);
    if (bus != m_control) return; // a call to the portal that died
    const char* line = "";
    g_variant_get(g_dbus_message_get_body(call), "(&s)", &line);
    std::istringstream text(line);
    std::vector<std::string> words;
    for (std::string word; text >> word;) words.push_back(word);
    g_autoptr(GDBusMessage) reply = nullptr;
    try {
        reply = g_dbus_message_new_method_reply(call);
        g_dbus_message_set_body(reply, g_variant_new("(s)", command(words).c_str()));
    } catch (const std::exception& error) {
        g_clear_object(&reply);
        reply = g_dbus_message_new_method_error_literal(call, "test.Desktop.Error", error.what());
    }
    g_dbus_connection_send_message(bus, reply, G_DBUS_SEND_MESSAGE_FLAGS_NONE, nullptr, nullptr);
}

void PlayedPortal::respond(const Question& question, std::uint32_t code, GVariantBuilder* results)
{
    GVariantBuilder none;
    g_variant_builder_init(&none, G_VARIANT_TYPE_VARDICT);
    g_dbus_connection_emit_signal(m_portal, question.client.c_str(), question.request.c_str(),
                                  "org.freedesktop.portal.Request", "Response",
                                  g_variant_new("(ua{sv})", code, results ? results : &none), nullptr);
    if (results) g_variant_builder_clear(&none);
}

// ---- The portal ----------------------------------------------------------------------------------------

void PlayedPortal::callPortal(GDBusMessage* call)
{
    const std::string method = g_dbus_message_get_member(call), path = g_dbus_message_get_path(call);
    const std::string client = g_dbus_message_get_sender(call);
    GVariant* const body = g_dbus_message_get_body(call);
    const std::size_t count = body ? g_variant_n_children(body) : 0;
    g_autoptr(GDBusMessage) reply = g_dbus_message_new_method_reply(call);
    g_autoptr(GVariant) options = count ? g_variant_get_child_value(body, count - 1) : nullptr;
    g_autoptr(GVariant) first = count ? g_variant_get_child_value(body, 0) : nullptr;
    const auto send = [&] {
        g_dbus_connection_send_message(m_portal, reply, G_DBUS_SEND_MESSAGE_FLAGS_NONE, nullptr, nullptr);
    };

    if (method == "Get") {
        const std::string name = g_variant_get_string(options, nullptr);
        const std::uint32_t value = name == "version"                ? 4
                                    : name == "AvailableCursorModes" ? m_cursorModes
                                                                     : 3;
        g_dbus_message_set_body(reply, g_variant_new("(v)", g_variant_new_uint32(value)));
        return send();
    }
    if (method == "Close") {
        std::erase_if(m_open, [&](const Question& each) {
            return !each.isSelection && (each.request == path || each.session == path);
        });
        closeSession(path, false);
        return send();
    }
    if (method == "OpenPipeWireRemote") {
        const int descriptor = connectToPipeWire();
        g_autoptr(GUnixFDList) descriptors = g_unix_fd_list_new_from_array(&descriptor, 1);
        g_dbus_message_set_unix_fd_list(reply, descriptors);
        g_dbus_message_set_body(reply, g_variant_new("(h)", 0));
        return send();
    }

    const Question question{client, pathOf(call, "request", options, "handle_token"),
                            method == "CreateSession"
                                ? pathOf(call, "session", options, "session_handle_token")
                                : g_variant_get_string(first, nullptr),
                            method == "SelectSources"};
    g_dbus_message_set_body(reply, g_variant_new("(o)", question.request.c_str()));
    send();
    if (method == "CreateSession") {
        // As some desktops do after their portal died.
        if (std::exchange(m_justStarted, false)) return respond(question, failed);
        m_sessions[question.session].client = client;
        GVariantBuilder results;
        g_variant_builder_init(&results, G_VARIANT_TYPE_VARDICT);
        g_variant_builder_add(&results, "{sv}", "session_handle",
                              g_variant_new_string(question.session.c_str()));
        return respond(question, granted, &results);
    }
    if (!m_sessions.contains(question.session)) return respond(question, failed);
    if (method == "Start") return start(question);

    Session& session = m_sessions[question.session];
    const char* token = "";
    g_variant_lookup(options, "types", "u", &session.kind);
    g_variant_lookup(options, "cursor_mode", "u", &session.cursorMode);
    g_variant_lookup(options, "restore_token", "&s", &token);
    if (!(session.cursorMode & m_cursorModes)) {
        respond(question, failed);
        return closeSession(question.session, true);
    }
    // A token is used up, even if the session never starts.
    const auto known = m_tokens.extract(token);
    session.isAllowed = known && known.mapped() == session.kind;
    if (m_asksEarly && !mayGoOn(question)) return;
    session.isAllowed |= m_asksEarly;
    respond(question, granted);
}

bool PlayedPortal::mayGoOn(const Question& question)
{
    if (m_sessions[question.session].isAllowed) return true;
    ++m_questions;
    if (m_answer == Answer::Wait) m_open.push_back(question);
    if (m_answer == Answer::Refuse) respond(question, refused);
    return m_answer == Answer::Allow;
}

void PlayedPortal::start(const Question& question)
{
    if (!mayGoOn(question)) return;
    Session& session = m_sessions[question.session];
    pw_thread_loop_lock(m_loop);
    session.node = std::make_unique<SharedNode>(m_loop, lookOf(session));
    const std::uint32_t id = session.node->id();
    pw_thread_loop_unlock(m_loop);

    const std::string token = "token-" + std::to_string(++m_lastToken);
    m_tokens[token] = session.kind;
    GVariantBuilder results;
    g_variant_builder_init(&results, G_VARIANT_TYPE_VARDICT);
    // Some desktops call every share a window.
    g_variant_builder_add(&results, "{sv}", "streams",
                          g_variant_new_parsed("[(%u, {'source_type': <uint32 2>})]", id));
    g_variant_builder_add(&results, "{sv}", "restore_token", g_variant_new_string(token.c_str()));
    respond(question, granted, &results);
}

void PlayedPortal::closeSession(const std::string& path, bool tell)
{
    const auto session = m_sessions.extract(path);
    if (!session) return;
    pw_thread_loop_lock(m_loop);
    session.mapped().node.reset();
    pw_thread_loop_unlock(m_loop);
    if (tell)
        g_dbus_connection_emit_signal(m_portal, session.mapped().client.c_str(), path.c_str(),
                                      "org.freedesktop.portal.Session", "Closed",
                                      g_variant_new("(a{sv})", nullptr), nullptr);
}

int PlayedPortal::connectToPipeWire() const
{
    sockaddr_un address{AF_UNIX, {}};
    std::snprintf(address.sun_path, sizeof address.sun_path, "%s/pipewire-0",
                  std::getenv("PIPEWIRE_RUNTIME_DIR"));
    const int descriptor = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    if (::connect(descriptor, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0)
        throw std::runtime_error("PipeWire is gone");
    return descriptor;
}

// ---- Commands ------------------------------------------------------------------------------------------

SharedNode::Look PlayedPortal::lookOf(const Session& session) const
{
    SharedNode::Look look = session.kind == Window ? m_window : m_screen;
    look.hasCursor = session.cursorMode == 4;
    return look;
}

void PlayedPortal::showLooks()
{
    pw_thread_loop_lock(m_loop);
    for (const auto& [path, session] : m_sessions)
        if (session.node) session.node->show(lookOf(session));
    pw_thread_loop_unlock(m_loop);
}

void PlayedPortal::answerOpenQuestion()
{
    for (const Question& question : std::exchange(m_open, {})) {
        if (!m_sessions.contains(question.session)) continue;
        m_sessions[question.session].isAllowed = m_answer == Answer::Allow;
        if (m_answer == Answer::Refuse)
            respond(question, refused);
        else if (question.isSelection)
            respond(question, granted);
        else
            start(question);
    }
}

std::string PlayedPortal::command(const std::vector<std::string>& words)
{
    const auto word = [&](std::size_t at) { return at < words.size() ? words[at] : std::string(); };
    const std::string verb = word(0);
    SharedNode::Look& look = word(1) == "window" ? m_window : m_screen;
    const auto sessions = [this] {
        std::vector<std::string> paths;
        for (const auto& [path, session] : m_sessions) paths.push_back(path);
        return paths;
    };
    if (verb == "allow" || verb == "refuse") {
        m_answer = verb == "allow" ? Answer::Allow : Answer::Refuse;
        answerOpenQuestion();
    } else if (verb == "wait") {
        m_answer = Answer::Wait;
    } else if (verb == "asks-early" || verb == "asks-late") {
        m_asksEarly = verb == "asks-early";
    } else if (verb == "monitor" && words.size() == 2) {
        if (!m_compositor) m_compositor = std::make_unique<PlayedCompositor>(m_context);
        m_compositor->monitor = words[1];
    } else if (verb == "questions") {
        return std::to_string(m_questions);
    } else if (verb == "asking") {
        return m_open.empty() ? "no" : "yes";
    } else if (verb == "shares") {
        return std::to_string(
            std::ranges::count_if(m_sessions, [](const auto& each) { return !!each.second.node; }));
    } else if (verb == "stop") {
        for (const std::string& path : sessions()) closeSession(path, true);
    } else if (verb == "forget") {
        m_tokens.clear();
    } else if (verb == "die") {
        m_open.clear();
        disconnect(m_portal);
        for (const std::string& path : sessions()) closeSession(path, false);
        m_portal = connect(service);
        m_justStarted = true;
    } else if (verb == "still" || verb == "move") {
        m_screen.moving = m_window.moving = verb == "move";
    } else if (int width = 0, height = 0;
               verb == "size" && std::sscanf(word(2).c_str(), "%dx%d", &width, &height) == 2 && width > 0) {
        (&look == &m_window ? look.inWidth : look.width) = width;
        (&look == &m_window ? look.inHeight : look.height) = height;
    } else if (verb == "colour" && words.size() == 3) {
        look.colour = std::uint32_t(std::stoul(word(2), nullptr, 16));
    } else if (verb == "pointer" && words.size() == 3) {
        m_screen.pointerX = m_window.pointerX = std::stoi(word(1));
        m_screen.pointerY = m_window.pointerY = std::stoi(word(2));
    } else if (verb == "turn" && words.size() == 2) {
        m_screen.turn = std::uint32_t(std::stoul(word(1)));
    } else if (verb == "cursor-modes" && words.size() == 2) {
        m_cursorModes = std::uint32_t(std::stoul(word(1)));
    } else {
        throw std::runtime_error("unknown command; see tests/harness/wayland.h");
    }
    showLooks();
    return {};
}

} // namespace vc::harness
