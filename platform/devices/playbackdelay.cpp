#include "platform/devices/playbackdelay.h"
#include "platform/handle.h"
#include <cstring>
#include <list>
#include <pipewire/pipewire.h>
#include <spa/param/latency-utils.h>

namespace vc::devices {

struct PlaybackDelay::Connection {
    struct Proxy {
        void operator()(void* proxy) const { pw_proxy_destroy(static_cast<pw_proxy*>(proxy)); }
    };
    struct Port {
        std::unique_ptr<pw_port, Proxy> proxy;
        spa_hook hook{};
    };

    Connection(std::string speaker, std::atomic<std::int64_t>& delay);
    ~Connection()
    {
        if (thread) pw_thread_loop_stop(thread.get());
    }
    void onGlobal(std::uint32_t id, std::string_view type, const spa_dict& properties);
    void onLatency(const spa_pod* latency);

    const std::string speaker;
    std::atomic<std::int64_t>& delay;
    Handle<pw_thread_loop, pw_thread_loop_destroy> thread;
    Handle<pw_context, pw_context_destroy> context;
    Handle<pw_core, pw_core_disconnect> core;
    std::unique_ptr<pw_registry, Proxy> registry;
    spa_hook hook{};
    std::string node; // the speaker's id
    std::list<Port> ports;
};

PlaybackDelay::Connection::Connection(std::string name, std::atomic<std::int64_t>& result)
    : speaker(std::move(name)), delay(result)
{
    static constexpr pw_registry_events events{
        .version = PW_VERSION_REGISTRY_EVENTS,
        .global = [](void* self, std::uint32_t id, std::uint32_t, const char* type, std::uint32_t,
                     const spa_dict* properties) {
            if (properties) static_cast<Connection*>(self)->onGlobal(id, type, *properties);
        }};
    static const bool initialised = (pw_init(nullptr, nullptr), true);
    thread.reset(initialised ? pw_thread_loop_new("speaker-delay", nullptr) : nullptr);
    if (thread) context.reset(pw_context_new(pw_thread_loop_get_loop(thread.get()), nullptr, 0));
    if (context) core.reset(pw_context_connect(context.get(), nullptr, 0));
    if (!core) return; // PipeWire does not run
    registry.reset(pw_core_get_registry(core.get(), PW_VERSION_REGISTRY, 0));
    pw_registry_add_listener(registry.get(), &hook, &events, this);
    pw_thread_loop_start(thread.get());
}

// A node is announced before its ports.
void PlaybackDelay::Connection::onGlobal(std::uint32_t id, std::string_view type, const spa_dict& properties)
{
    const auto property = [&](const char* key) {
        const char* const value = spa_dict_lookup(&properties, key);
        return std::string_view(value ? value : "");
    };
    if (type == PW_TYPE_INTERFACE_Node && property(PW_KEY_NODE_NAME) == speaker) node = std::to_string(id);
    if (type != PW_TYPE_INTERFACE_Port || node.empty() || property(PW_KEY_NODE_ID) != node ||
        property(PW_KEY_PORT_DIRECTION) != "in")
        return;
    static constexpr pw_port_events events{
        .version = PW_VERSION_PORT_EVENTS,
        .param = [](void* self, int, std::uint32_t, std::uint32_t, std::uint32_t, const spa_pod* latency) {
            static_cast<Connection*>(self)->onLatency(latency);
        }};
    Port& port = ports.emplace_back();
    port.proxy.reset(
        static_cast<pw_port*>(pw_registry_bind(registry.get(), id, type.data(), PW_VERSION_PORT, 0)));
    if (!port.proxy) return;
    std::uint32_t wanted = SPA_PARAM_Latency;
    pw_port_add_listener(port.proxy.get(), &port.hook, &events, this);
    pw_port_subscribe_params(port.proxy.get(), &wanted, 1);
}

void PlaybackDelay::Connection::onLatency(const spa_pod* latency)
{
    constexpr std::int64_t second = 1'000'000'000, rate = 48000;
    spa_latency_info info;
    if (latency && spa_latency_parse(latency, &info) >= 0 && info.direction == SPA_DIRECTION_INPUT)
        delay = std::int64_t(info.max_ns) + info.max_rate * second / rate;
}

PlaybackDelay::PlaybackDelay(std::string speaker)
    : connection_(std::make_unique<Connection>(std::move(speaker), delay_))
{
}

PlaybackDelay::~PlaybackDelay() = default;

} // namespace vc::devices
