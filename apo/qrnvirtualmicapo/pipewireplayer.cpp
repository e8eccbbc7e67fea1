#include "apo/microphone/endpoint.h"
#include "apo/qrnvirtualmicapo/player.h"
#include <cstdlib>
#include <pipewire/pipewire.h>
#include <spa/param/audio/format-utils.h>

namespace vc::microphone {
namespace {

// PipeWire calls for the audio on a realtime thread. Before 1.4 it needs this configuration for that.
constexpr const char* realtimeConfiguration = PW_CHECK_VERSION(1, 4, 0) ? "client.conf" : "client-rt.conf";

// PipeWire calls for the audio on a thread of its own. No session manager connects a playing stream to a
// source, so each of its ports is linked here as soon as it appears.
class PipeWirePlayer : public Player {
public:
    explicit PipeWirePlayer(Feed& feed) : feed_(feed) { pw_init(nullptr, nullptr); }
    PipeWirePlayer(const PipeWirePlayer&) = delete;
    ~PipeWirePlayer() override
    {
        if (loop_) pw_thread_loop_stop(loop_);
        for (pw_proxy* const proxy : proxies_) pw_proxy_destroy(proxy);
        if (stream_) pw_stream_destroy(stream_);
        if (context_) pw_context_destroy(context_);
        if (loop_) pw_thread_loop_destroy(loop_);
        pw_deinit();
    }

    bool connect()
    {
        static constexpr pw_stream_events streamEvents{
            .version = PW_VERSION_STREAM_EVENTS,
            .process = [](void* player) { static_cast<PipeWirePlayer*>(player)->process(); }};
        static constexpr pw_registry_events registryEvents{
            .version = PW_VERSION_REGISTRY_EVENTS,
            .global = [](void* player, std::uint32_t id, std::uint32_t, const char* type, std::uint32_t,
                         const spa_dict* properties) {
                if (properties && std::strcmp(type, PW_TYPE_INTERFACE_Port) == 0)
                    static_cast<PipeWirePlayer*>(player)->link(id, *properties);
            }};
        loop_ = pw_thread_loop_new("microphone", nullptr);
        if (!loop_) return false;
        context_ = pw_context_new(pw_thread_loop_get_loop(loop_),
                                  pw_properties_new(PW_KEY_CONFIG_NAME, realtimeConfiguration, nullptr), 0);
        pw_core* const core = context_ ? pw_context_connect(context_, nullptr, 0) : nullptr;
        if (!core) return false;
        // Without the latency, a program with a long buffer would make the server ask for as much at once.
        // The server rounds it down to a power of two: 10 ms would halve the time that each thread has.
        // A passive stream does not keep the source running when nobody else is linked to it.
        stream_ =
            pw_stream_new(core, "Virtual microphone",
                          pw_properties_new(PW_KEY_NODE_AUTOCONNECT, "false", PW_KEY_NODE_PASSIVE, "true", //
                                            PW_KEY_NODE_LATENCY, "512/48000", nullptr));
        if (!stream_) return false;
        pw_stream_add_listener(stream_, &streamListener_, &streamEvents, this);

        std::array<std::uint8_t, 1024> memory;
        spa_pod_builder builder;
        spa_pod_builder_init(&builder, memory.data(), memory.size());
        spa_audio_info_raw format{.format = SPA_AUDIO_FORMAT_S16,
                                  .rate = sampleRate,
                                  .channels = channels,
                                  .position = {SPA_AUDIO_CHANNEL_FL, SPA_AUDIO_CHANNEL_FR}};
        const spa_pod* parameter = spa_format_audio_raw_build(&builder, SPA_PARAM_EnumFormat, &format);
        const auto flags = pw_stream_flags(PW_STREAM_FLAG_MAP_BUFFERS | PW_STREAM_FLAG_RT_PROCESS);
        if (pw_stream_connect(stream_, PW_DIRECTION_OUTPUT, PW_ID_ANY, flags, &parameter, 1) < 0)
            return false;
        pw_registry* const registry = pw_core_get_registry(core, PW_VERSION_REGISTRY, 0);
        if (!registry) return false;
        proxies_.push_back(reinterpret_cast<pw_proxy*>(registry));
        pw_registry_add_listener(registry, &registryListener_, &registryEvents, this);
        return pw_thread_loop_start(loop_) >= 0;
    }

private:
    void link(std::uint32_t port, const spa_dict& properties)
    {
        const char* const node = spa_dict_lookup(&properties, PW_KEY_NODE_ID);
        const char* const channel = spa_dict_lookup(&properties, PW_KEY_AUDIO_CHANNEL);
        if (!node || !channel || std::strtoul(node, nullptr, 10) != pw_stream_get_node_id(stream_)) return;
        const std::string from = std::to_string(port), to = std::string("input_") + channel;
        const spa_dict_item items[] = {{PW_KEY_LINK_OUTPUT_NODE, node},
                                       {PW_KEY_LINK_OUTPUT_PORT, from.c_str()},
                                       {PW_KEY_LINK_INPUT_NODE, sourceName},
                                       {PW_KEY_LINK_INPUT_PORT, to.c_str()},
                                       {PW_KEY_LINK_PASSIVE, "true"}}; // for PipeWire 0.3
        const spa_dict ends = SPA_DICT_INIT_ARRAY(items);
        void* const link = pw_core_create_object(pw_stream_get_core(stream_), "link-factory",
                                                 PW_TYPE_INTERFACE_Link, PW_VERSION_LINK, &ends, 0);
        if (link) proxies_.push_back(static_cast<pw_proxy*>(link));
    }

    void process()
    {
        constexpr std::uint32_t frameBytes = sizeof(Block) / blockFrames;
        pw_buffer* const buffer = pw_stream_dequeue_buffer(stream_);
        if (!buffer) return;
        const spa_data& data = buffer->buffer->datas[0];
        const std::uint32_t wanted = buffer->requested ? std::uint32_t(buffer->requested) : blockFrames;
        const std::uint32_t frames = std::min(wanted, data.maxsize / frameBytes);
        feed_.read({static_cast<std::int16_t*>(data.data), frames * channels});
        *data.chunk = {.offset = 0, .size = frames * frameBytes, .stride = frameBytes};
        pw_stream_queue_buffer(stream_, buffer);
    }

    Feed& feed_;
    pw_thread_loop* loop_ = nullptr;
    pw_context* context_ = nullptr;
    pw_stream* stream_ = nullptr;
    spa_hook streamListener_{}, registryListener_{};
    std::vector<pw_proxy*> proxies_; // the registry and the links
};

} // namespace

std::unique_ptr<Player> createPipeWirePlayer(Feed& feed)
{
    auto player = std::make_unique<PipeWirePlayer>(feed);
    return player->connect() ? std::move(player) : nullptr;
}

} // namespace vc::microphone
