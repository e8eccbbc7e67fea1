#include "platform/devices/capture.h"
#include <cerrno>
#include <cstring>
#include <map>
#include <poll.h>
#include <set>
#include <sys/eventfd.h>
#include <sys/inotify.h>
#include <thread>
#include <unistd.h>
#include <utility>

namespace vc::devices {
namespace {

// A new node gets its permissions in several steps.
constexpr int settleMs = 200;

bool canOpen(const std::string& node)
{
    return access(node.c_str(), R_OK | W_OK) == 0;
}

} // namespace

struct AccessWatch::State {
    explicit State(std::function<void()> callback) : changed(std::move(callback)) {}
    ~State()
    {
        eventfd_write(end, 1);
        if (thread.joinable()) thread.join();
        close(events);
        close(end);
    }

    void run();
    void readEvents();
    bool compare();

    const std::function<void()> changed;
    const int events = inotify_init1(IN_CLOEXEC | IN_NONBLOCK), end = eventfd(0, EFD_CLOEXEC);
    std::map<std::string, bool> allowed; // by node
    std::set<std::string> touched;
    std::thread thread;
};

void AccessWatch::State::readEvents()
{
    alignas(inotify_event) char buffer[4096];
    for (ssize_t size; (size = read(events, buffer, sizeof buffer)) > 0;)
        for (char* at = buffer; at < buffer + size;) {
            const auto* const event = reinterpret_cast<inotify_event*>(at);
            at += sizeof *event + event->len;
            if (event->len && !std::strncmp(event->name, "video", 5))
                touched.insert(std::string("/dev/") + event->name);
        }
}

// Adding or removing a node is not a permission change, unless it cannot be opened once it has settled: it
// may have been listed before.
bool AccessWatch::State::compare()
{
    bool different = false;
    for (const std::string& node : touched) {
        const bool now = canOpen(node);
        if (!now && errno == ENOENT) {
            allowed.erase(node);
            continue;
        }
        const auto known = allowed.try_emplace(node, true).first;
        different |= std::exchange(known->second, now) != now;
    }
    touched.clear();
    return different;
}

void AccessWatch::State::run()
{
    pollfd files[] = {{events, POLLIN, 0}, {end, POLLIN, 0}};
    for (;;) {
        const int ready = poll(files, 2, touched.empty() ? -1 : settleMs);
        if (files[1].revents || (ready < 0 && errno != EINTR)) return;
        if (ready > 0)
            readEvents();
        else if (ready == 0 && compare())
            changed();
    }
}

AccessWatch::AccessWatch(std::function<void()> changed) : m_state(std::make_unique<State>(std::move(changed)))
{
    inotify_add_watch(m_state->events, "/dev", IN_CREATE | IN_ATTRIB | IN_DELETE);
    for (const CaptureNode& capture : captureNodes()) m_state->allowed[capture.node] = canOpen(capture.node);
    m_state->thread = std::thread([state = m_state.get()] { state->run(); });
}

AccessWatch::~AccessWatch() = default;

} // namespace vc::devices
