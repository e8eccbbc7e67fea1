#include "platform/screen/lists.h"
#include "platform/screen/screencast.h"
#include "platform/tasks/queue.h"
#include <algorithm>
#include <cstring>
#include <filesystem>
#include <mutex>
#include <xcb/randr.h>

namespace vc::screen {
namespace {

// X11 has one scale for all monitors: the DPI value in its resources.
float desktopScaling(const Connection& x)
{
    const std::string resources = x.text(x.ask(x.root(), XCB_ATOM_RESOURCE_MANAGER));
    const auto at = resources.find("Xft.dpi:");
    if (at == std::string::npos) return 1;
    switch (std::atoi(resources.c_str() + at + std::strlen("Xft.dpi:"))) {
    case 120:
        return 1.25F;
    case 144:
        return 1.5F;
    case 192:
        return 2;
    default:
        return 1;
    }
}

// The EDID has four 18-byte descriptors; the one of type 0xfc is the monitor's name.
std::string makersName(const Connection& x, xcb_randr_output_t output, xcb_atom_t edid)
{
    const auto response =
        VC_XCB_ASK(randr_get_output_property, x, output, edid, XCB_ATOM_ANY, 0, 128 / 4, false, false);
    if (!response || response->format != 8 || response->num_items < 128) return {};
    const std::uint8_t* data = xcb_randr_get_output_property_data(response.get());
    for (const int block : {54, 72, 90, 108}) {
        if (data[block] || data[block + 1] || data[block + 3] != 0xfc) continue;
        const std::string name(reinterpret_cast<const char*>(data + block + 5), 13);
        const auto end = name.find_first_of(std::string("\n\0", 2));
        const auto last = name.find_last_not_of(' ', end == std::string::npos ? end : end - 1);
        return end == 0 || last == std::string::npos ? std::string()
                                                     : name.substr(0, std::min(end, last + 1));
    }
    return {};
}

std::string programOf(const std::vector<std::uint32_t>& pid, const std::string& windowClass)
{
    if (!pid.empty()) {
        std::error_code failed;
        const auto program =
            std::filesystem::read_symlink("/proc/" + std::to_string(pid[0]) + "/exe", failed);
        if (!failed) {
            const std::string name = program.filename();
            const auto replaced = name.find(" (deleted)"); // updated while it runs
            return name.substr(0, replaced);
        }
    }
    // Old clients report no pid, and a sandboxed one reports the pid in its own namespace.
    return windowClass.substr(0, windowClass.find('\0'));
}

struct Questions {
    xcb_get_window_attributes_cookie_t attributes;
    xcb_get_geometry_cookie_t geometry;
    xcb_get_property_cookie_t type, state, title, oldTitle, pid, windowClass, shadow;
};

Questions askAbout(const Connection& x, xcb_window_t window)
{
    return {xcb_get_window_attributes(x, window), xcb_get_geometry(x, window),
            x.ask(window, x.atom(WindowType)),    x.ask(window, x.atom(WindowState)),
            x.ask(window, x.atom(TitleUtf8)),     x.ask(window, XCB_ATOM_WM_NAME),
            x.ask(window, x.atom(ProcessId)),     x.ask(window, XCB_ATOM_WM_CLASS),
            x.ask(window, x.atom(ShadowExtents))};
}

bool canSwitchTo(const Connection& x, const std::vector<std::uint32_t>& types,
                 const std::vector<std::uint32_t>& states)
{
    const auto holds = [](const auto& list, xcb_atom_t atom) {
        return std::find(list.begin(), list.end(), atom) != list.end();
    };
    if (holds(states, x.atom(SkipTaskbar)) || holds(states, x.atom(Hidden))) return false;
    return types.empty() || holds(types, x.atom(TypeNormal)) || holds(types, x.atom(TypeDialog)) ||
           holds(types, x.atom(TypeUtility));
}

// Follows the window manager's list on a thread of its own.
class WindowHistory {
public:
    WindowHistory()
    {
        const std::uint32_t events = XCB_EVENT_MASK_PROPERTY_CHANGE;
        xcb_change_window_attributes(x_, x_.root(), XCB_CW_EVENT_MASK, &events);
        worker_.post([this] { follow(); });
    }

    WindowLives read()
    {
        const std::lock_guard lock(mutex_);
        update();
        return lives_;
    }

private:
    void follow()
    {
        while (worker_.sleepUntil(std::chrono::steady_clock::now() + std::chrono::milliseconds(50)) &&
               !x_.broken()) {
            const std::lock_guard lock(mutex_);
            bool changed = false;
            while (const Reply<xcb_generic_event_t> event{xcb_poll_for_event(x_)}) changed = true;
            if (changed) update();
        }
    }

    void update()
    {
        const std::vector<xcb_window_t> open = clients(x_);
        if (x_.broken()) return;
        ++changes_;
        for (auto& [handle, life] : lives_)
            if (life.isOpen() && std::ranges::find(open, handle.first) == open.end()) life.closed = changes_;
        for (const xcb_window_t window : open) {
            if (findOpen(lives_, window) != lives_.end()) continue;
            const auto process = x_.numbers(x_.ask(window, x_.atom(ProcessId)));
            lives_[{window, process.empty() ? 0 : int(process.front())}].opened = changes_;
        }
    }

    const Connection x_;
    std::mutex mutex_;
    WindowLives lives_;
    unsigned changes_ = 0;
    tasks::Queue worker_;
};

} // namespace

std::vector<Monitor> monitors(const Connection& x)
{
    const auto response = VC_XCB_ASK(randr_get_monitors, x, x.root(), true);
    if (!response) return {};
    const float scaling = desktopScaling(x);
    const auto edid = VC_XCB_ASK(intern_atom, x, false, 4, "EDID");
    std::vector<Monitor> found;
    for (auto each = xcb_randr_get_monitors_monitors_iterator(response.get()); each.rem;
         xcb_randr_monitor_info_next(&each)) {
        const auto& info = *each.data;
        Monitor monitor{int(found.size()), x.atomName(info.name), {},     info.x, info.y,
                        info.width,        info.height,           scaling};
        if (edid && xcb_randr_monitor_info_outputs_length(each.data) > 0)
            monitor.name = makersName(x, *xcb_randr_monitor_info_outputs(each.data), edid->atom);
        if (monitor.name.empty()) monitor.name = monitor.device;
        found.push_back(std::move(monitor));
    }
    return found;
}

std::vector<xcb_window_t> clients(const Connection& x)
{
    return x.numbers(x.ask(x.root(), x.atom(ClientList)));
}

std::vector<ListedWindow> describe(const Connection& x, const std::vector<xcb_window_t>& windows)
{
    // Send all requests before waiting for the first reply: one round trip in total.
    std::vector<Questions> questions;
    for (const auto window : windows) questions.push_back(askAbout(x, window));

    std::vector<ListedWindow> found;
    for (std::size_t i = 0; i < windows.size(); ++i) {
        const Questions& asked = questions[i];
        const auto attributes = VC_XCB_ANSWER(get_window_attributes, x, asked.attributes);
        const auto geometry = VC_XCB_ANSWER(get_geometry, x, asked.geometry);
        const auto types = x.numbers(asked.type), states = x.numbers(asked.state);
        std::string title = x.text(asked.title), oldTitle = x.text(asked.oldTitle);
        const auto pid = x.numbers(asked.pid);
        const std::string windowClass = x.text(asked.windowClass);
        auto shadow = x.numbers(asked.shadow); // left, right, top, bottom
        if (!attributes || !geometry || attributes->map_state != XCB_MAP_STATE_VIEWABLE) continue;
        if (!canSwitchTo(x, types, states)) continue;

        const std::uint32_t w = geometry->width, h = geometry->height;
        if (shadow.size() != 4 || std::uint64_t(shadow[0]) + shadow[1] >= w ||
            std::uint64_t(shadow[2]) + shadow[3] >= h)
            shadow.assign(4, 0);
        ListedWindow window;
        window.handle = windows[i];
        window.owner = programOf(pid, windowClass);
        window.title = title.empty() ? std::move(oldTitle) : std::move(title);
        window.width = int(w - shadow[0] - shadow[1]);
        window.height = int(h - shadow[2] - shadow[3]);
        window.inside = {int(shadow[0]), int(shadow[2]), window.width, window.height};
        found.push_back(std::move(window));
    }
    return found;
}

std::vector<Monitor> monitors()
{
    std::vector<Monitor> found;
    try {
        found = monitors(Connection());
    } catch (const std::runtime_error&) {
    }
    for (const auto& cast : listedCasts())
        if (cast->kind() == Share::Kind::Screen) found.push_back(cast->monitor());
    return found;
}

std::vector<Window> windows()
{
    std::vector<Window> found;
    try {
        const Connection x;
        const auto listed = describe(x, clients(x));
        found.assign(listed.begin(), listed.end());
    } catch (const std::runtime_error&) {
    }
    for (const auto& cast : listedCasts())
        if (cast->kind() == Share::Kind::Window) found.push_back(cast->window());
    return found;
}

bool windowExists(std::uint64_t handle)
try {
    if (handle > UINT32_MAX) return findCast(windowWith(handle)) != nullptr;
    const Connection x;
    return VC_XCB_ASK(get_window_attributes, x, xcb_window_t(handle)) != nullptr;
} catch (const std::runtime_error&) {
    return false;
}

WindowLives::const_iterator findOpen(const WindowLives& lives, std::uint64_t handle)
{
    return std::ranges::find_if(
        lives, [=](const auto& each) { return each.first.first == handle && each.second.isOpen(); });
}

WindowLives windowLives()
try {
    static WindowHistory history;
    return history.read();
} catch (const std::runtime_error&) {
    return {};
}

} // namespace vc::screen
