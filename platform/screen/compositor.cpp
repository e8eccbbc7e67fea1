#include "platform/handle.h"
#include "platform/screen/portal.h"
#include <list>
#include <string_view>
#include <wayland-client.h>

namespace vc::screen {
namespace {

struct Output {
    Handle<wl_output, wl_output_destroy> proxy;
    std::string text;
};
using Outputs = std::list<Output>;

Output& outputOf(void* output)
{
    return *static_cast<Output*>(output);
}

constexpr wl_output_listener outputEvents{
    .geometry = [](void* output, wl_output*, int, int, int, int, int, const char* make, const char* model,
                   int) { outputOf(output).text = std::string(make) + ' ' + model; },
    .mode = [](void*, wl_output*, std::uint32_t, int, int, int) {},
    .done = [](void*, wl_output*) {},
    .scale = [](void*, wl_output*, int) {},
    .name = [](void*, wl_output*, const char*) {},
    .description = [](void* output, wl_output*,
                      const char* text) { outputOf(output).text += std::string(" ") + text; }};

constexpr wl_registry_listener registryEvents{
    .global =
        [](void* outputs, wl_registry* registry, std::uint32_t name, const char* interface,
           std::uint32_t version) {
            if (std::string_view(interface) != wl_output_interface.name) return;
            void* const proxy =
                wl_registry_bind(registry, name, &wl_output_interface,
                                 std::min(version, std::uint32_t(WL_OUTPUT_DESCRIPTION_SINCE_VERSION)));
            if (!proxy) return;
            Output& output = static_cast<Outputs*>(outputs)->emplace_back();
            output.proxy.reset(static_cast<wl_output*>(proxy));
            wl_output_add_listener(output.proxy.get(), &outputEvents, &output);
        },
    .global_remove = [](void*, wl_registry*, std::uint32_t) {}};

} // namespace

std::vector<std::string> compositorMonitors()
{
    const Handle<wl_display, wl_display_disconnect> display(wl_display_connect(nullptr));
    if (!display) return {};
    const Handle<wl_registry, wl_registry_destroy> registry(wl_display_get_registry(display.get()));
    Outputs outputs;
    wl_registry_add_listener(registry.get(), &registryEvents, &outputs);
    wl_display_roundtrip(display.get()); // the objects
    wl_display_roundtrip(display.get()); // their properties
    std::vector<std::string> monitors;
    for (const Output& output : outputs) monitors.push_back(output.text);
    return monitors;
}

} // namespace vc::screen
