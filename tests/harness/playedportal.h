// Plays the desktop's portal for class Wayland, on a thread of its own.
#pragma once
#include "playedcompositor.h"
#include "sharednode.h"
#include <gio/gio.h>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <thread>
#include <vector>

namespace vc::harness {

class PlayedPortal {
public:
    explicit PlayedPortal(std::string bus); // its address
    ~PlayedPortal();

    // The name of the service that takes commands. It outlives the portal's death.
    static constexpr char controlService[] = "test.Desktop";

private:
    enum Kind : std::uint32_t { Screen = 1, Window = 2 };
    enum class Answer { Allow, Refuse, Wait };
    struct Session {
        std::string client;
        std::uint32_t kind = Screen, cursorMode = 1;
        bool isAllowed = false; // by a token or the user: nobody is asked again
        std::unique_ptr<SharedNode> node;
    };
    struct Question {
        std::string client, request, session;
        bool isSelection; // or a start
    };

    GDBusConnection* connect(const char* name);
    void disconnect(GDBusConnection*& bus);
    static GDBusMessage* filter(GDBusConnection* bus, GDBusMessage* message, gboolean incoming, void* self);
    void receive(GDBusConnection* bus, GDBusMessage* call);

    void callPortal(GDBusMessage* call);
    bool mayGoOn(const Question& question);
    void start(const Question& question);
    void respond(const Question& question, std::uint32_t code, GVariantBuilder* results = nullptr);
    void closeSession(const std::string& path, bool tell);
    int connectToPipeWire() const;

    std::string command(const std::vector<std::string>& words);
    void answerOpenQuestion();
    void showLooks();
    SharedNode::Look lookOf(const Session& session) const;

    const std::string m_address;
    GMainContext* const m_context = g_main_context_new();
    GMainLoop* const m_main = g_main_loop_new(m_context, false);
    GDBusConnection *m_portal = nullptr, *m_control = nullptr;
    pw_thread_loop* m_loop = nullptr;

    std::map<std::string, Session> m_sessions;
    std::vector<Question> m_open;
    std::map<std::string, std::uint32_t> m_tokens; // with the kind that they restore
    Answer m_answer = Answer::Allow;
    int m_questions = 0, m_lastToken = 0;
    bool m_justStarted = false, m_asksEarly = false;
    std::uint32_t m_cursorModes = 7;
    SharedNode::Look m_screen, m_window;
    std::unique_ptr<PlayedCompositor> m_compositor;
    std::thread m_thread;
};

} // namespace vc::harness
