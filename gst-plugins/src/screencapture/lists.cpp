#include "lists.h"
#include "items.h"
#include <algorithm>
#include <cstring>
#include <memory>

namespace vc::screencapture {
namespace {

// Writes at most `room` - 1 units and never splits a surrogate pair.
std::u16string wide(const std::string& text, std::size_t room)
{
    const std::unique_ptr<char, decltype(&g_free)> valid(g_utf8_make_valid(text.data(), gssize(text.size())),
                                                         g_free);
    glong length = 0;
    const std::unique_ptr<gunichar2, decltype(&g_free)> units(
        g_utf8_to_utf16(valid.get(), -1, nullptr, &length, nullptr), g_free);
    std::u16string result(units.get(), units.get() + length);
    if (result.size() < room) return result;
    result.resize(room - 1);
    if ((result.back() & 0xfc00) == 0xd800) result.pop_back();
    return result;
}

template <std::size_t Room>
void put(const std::string& text, gunichar2 (&to)[Room])
{
    const std::u16string units = wide(text, Room);
    std::copy(units.begin(), units.end(), to);
    to[units.size()] = 0;
}

std::u16string read(const Bytes& bytes)
{
    std::u16string text(bytes.size() / 2, 0);
    if (!text.empty()) std::memcpy(text.data(), bytes.data(), text.size() * 2);
    return text.substr(0, text.find(u'\0'));
}

} // namespace

GQueue* listWindows()
{
    GQueue* list = g_queue_new();
    for (const auto& window : screen::windows()) {
        auto* item = new GstQvxScWindowItem{window.handle, {}, {}, window.width, window.height};
        put(window.owner, item->owner);
        put(window.title, item->name);
        g_queue_push_tail(list, item);
    }
    return list;
}

GQueue* listMonitors()
{
    GQueue* list = g_queue_new();
    for (const auto& monitor : screen::monitors()) {
        auto* item =
            new GstQvxScMonitorItem{monitor.index, {}, monitor.width, monitor.height, monitor.scaling, {}};
        g_strlcpy(item->name, monitor.device.c_str(), sizeof item->name);
        put(monitor.name, item->friendly_name);
        g_queue_push_tail(list, item);
    }
    return list;
}

void freeWindows(GQueue* list)
{
    if (list) g_queue_free_full(list, [](gpointer item) { delete static_cast<GstQvxScWindowItem*>(item); });
}

void freeMonitors(GQueue* list)
{
    if (list) g_queue_free_full(list, [](gpointer item) { delete static_cast<GstQvxScMonitorItem*>(item); });
}

bool isOwnedBy(const screen::Window& window, const Bytes& owner)
{
    return wide(window.owner, 128) == read(owner);
}

bool isNamed(const screen::Window& window, const Bytes& owner, const Bytes& title)
{
    return isOwnedBy(window, owner) && wide(window.title, 256) == read(title);
}

} // namespace vc::screencapture
