#include "platform/devices/sound.h"
#include <chrono>
#include <future>
#include <mutex>
#include <pulse/pulseaudio.h>
#include <utility>

namespace vc::devices {
namespace {

constexpr auto replyTimeout = std::chrono::seconds(1);
constexpr pa_usec_t retryUs = 1'000'000;

// The mask bit of a channel position, or -1 if it has none.
int positionOf(pa_channel_position_t position)
{
    switch (position) {
    case PA_CHANNEL_POSITION_FRONT_LEFT:
        return 0;
    case PA_CHANNEL_POSITION_FRONT_RIGHT:
        return 1;
    case PA_CHANNEL_POSITION_MONO:
    case PA_CHANNEL_POSITION_FRONT_CENTER:
        return 2;
    case PA_CHANNEL_POSITION_LFE:
        return 3;
    case PA_CHANNEL_POSITION_REAR_LEFT:
        return 4;
    case PA_CHANNEL_POSITION_REAR_RIGHT:
        return 5;
    case PA_CHANNEL_POSITION_FRONT_LEFT_OF_CENTER:
        return 6;
    case PA_CHANNEL_POSITION_FRONT_RIGHT_OF_CENTER:
        return 7;
    case PA_CHANNEL_POSITION_REAR_CENTER:
        return 8;
    case PA_CHANNEL_POSITION_SIDE_LEFT:
        return 10;
    case PA_CHANNEL_POSITION_SIDE_RIGHT:
        return 11;
    case PA_CHANNEL_POSITION_TOP_FRONT_LEFT:
        return 12;
    case PA_CHANNEL_POSITION_TOP_FRONT_RIGHT:
        return 13;
    case PA_CHANNEL_POSITION_TOP_FRONT_CENTER:
        return 14;
    case PA_CHANNEL_POSITION_TOP_CENTER:
        return 15;
    case PA_CHANNEL_POSITION_TOP_REAR_LEFT:
        return 16;
    case PA_CHANNEL_POSITION_TOP_REAR_RIGHT:
        return 17;
    case PA_CHANNEL_POSITION_TOP_REAR_CENTER:
        return 20;
    default:
        return -1;
    }
}

std::uint64_t maskOf(const pa_channel_map& map)
{
    static constexpr std::uint64_t usual[] = {0, 0x4, 0x3, 0xb, 0x33, 0xc07, 0x3f, 0xc37, 0xff};
    std::uint64_t mask = 0;
    for (unsigned channel = 0; channel < map.channels; ++channel) {
        const int position = positionOf(map.map[channel]);
        if (position < 0 || mask >> position & 1)
            return map.channels < std::size(usual) ? usual[map.channels] : 0;
        mask |= std::uint64_t{1} << position;
    }
    return mask;
}

template <class Info>
SoundFormat formatFrom(const Info& info)
{
    return {static_cast<int>(info.sample_spec.rate), info.sample_spec.channels, maskOf(info.channel_map)};
}

template <class Info>
SoundServer::Output describe(const Info& info)
{
    return {info.name, formatFrom(info)};
}

using EndpointPromise = std::promise<std::optional<SoundServer::Output>>;

// The server signals the end of the list, or a failure, with a null info.
template <class Info>
void onEndpoint(pa_context*, const Info* info, int, void* data)
{
    auto& [promise, replied] = *static_cast<std::pair<EndpointPromise, bool>*>(data);
    if (std::exchange(replied, true)) return;
    promise.set_value(info ? std::optional(describe(*info)) : std::nullopt);
}

} // namespace

struct SoundServer::State {
    pa_threaded_mainloop* loop = pa_threaded_mainloop_new(); // its lock guards the context
    pa_context* context = nullptr;
    bool connectedBefore = false; // the first connection is not a reconnection
    std::promise<void> first;
    std::string inputName;               // used on the server's thread only
    std::function<void()> outputChanged; // guarded by the loop's lock

    std::mutex mutex;
    std::optional<Output> output;
    std::function<void()> returned, defaultChanged;

    void connect();
    void askForDefaults();
    void setOutput(std::optional<Output> value)
    {
        std::unique_lock lock(mutex);
        const bool changed = (output ? output->name : "") != (value ? value->name : "");
        output = std::move(value);
        lock.unlock();
        if (changed) notifyDefaultChange();
    }
    void notifyDefaultChange()
    {
        std::unique_lock lock(mutex);
        const std::function<void()> callback = defaultChanged;
        lock.unlock();
        if (callback) callback();
    }
    std::optional<Output> query(SoundKind kind, const std::string& name);
    void onConnectResult(bool ready);
    static void onState(pa_context* context, void* data);
};

void SoundServer::State::connect()
{
    pa_mainloop_api* const api = pa_threaded_mainloop_get_api(loop);
    context = pa_context_new(api, "Vireocast devices");
    pa_context_set_state_callback(context, onState, this);
    pa_context_set_subscribe_callback(
        context,
        [](pa_context*, pa_subscription_event_type_t event, std::uint32_t, void* data) {
            State& self = *static_cast<State*>(data);
            self.askForDefaults();
            const int sinkChanged = PA_SUBSCRIPTION_EVENT_SINK | PA_SUBSCRIPTION_EVENT_CHANGE;
            if (event == sinkChanged && self.outputChanged) self.outputChanged();
        },
        this);
    // Do not autospawn a server that the user has stopped.
    pa_context_connect(context, nullptr, connectedBefore ? PA_CONTEXT_NOAUTOSPAWN : PA_CONTEXT_NOFLAGS,
                       nullptr);
}

void SoundServer::State::onConnectResult(bool ready)
{
    if (!std::exchange(connectedBefore, true)) {
        first.set_value();
        return;
    }
    std::function<void()> callback;
    if (std::lock_guard lock(mutex); ready) callback = returned;
    if (callback) callback();
}

void SoundServer::State::onState(pa_context* context, void* data)
{
    State& self = *static_cast<State*>(data);
    const pa_context_state_t state = pa_context_get_state(context);
    if (state == PA_CONTEXT_READY) {
        const auto events = pa_subscription_mask_t(PA_SUBSCRIPTION_MASK_SERVER | PA_SUBSCRIPTION_MASK_SINK);
        if (auto* operation = pa_context_subscribe(context, events, nullptr, nullptr))
            pa_operation_unref(operation);
        self.askForDefaults();
        self.onConnectResult(true);
    } else if (!PA_CONTEXT_IS_GOOD(state)) {
        self.setOutput(std::nullopt);
        self.onConnectResult(false);
        // Reconnect from a timer, not from inside the dying context's callback.
        const pa_mainloop_api* const api = pa_threaded_mainloop_get_api(self.loop);
        timeval when;
        pa_timeval_add(pa_gettimeofday(&when), retryUs);
        api->time_new(
            const_cast<pa_mainloop_api*>(api), &when,
            [](pa_mainloop_api* api, pa_time_event* event, const timeval*, void* data) {
                State& self = *static_cast<State*>(data);
                api->time_free(event);
                pa_context_set_state_callback(self.context, nullptr, nullptr);
                pa_context_unref(self.context);
                self.connect();
            },
            data);
    }
}

void SoundServer::State::askForDefaults()
{
    const auto onSink = [](pa_context*, const pa_sink_info* info, int end, void* data) {
        State& self = *static_cast<State*>(data);
        if (info) self.setOutput(describe(*info));
        if (end < 0) self.setOutput(std::nullopt);
    };
    if (auto* operation = pa_context_get_sink_info_by_name(context, "@DEFAULT_SINK@", onSink, this))
        pa_operation_unref(operation);

    const auto onServer = [](pa_context*, const pa_server_info* info, void* data) {
        State& self = *static_cast<State*>(data);
        const std::string name = info && info->default_source_name ? info->default_source_name : "";
        if (std::exchange(self.inputName, name) != name) self.notifyDefaultChange();
    };
    if (auto* operation = pa_context_get_server_info(context, onServer, this)) pa_operation_unref(operation);
}

SoundServer& SoundServer::instance()
{
    static SoundServer* const server = new SoundServer;
    return *server;
}

SoundServer::SoundServer() : m_state(new State)
{
    std::future<void> first = m_state->first.get_future();
    pa_threaded_mainloop_lock(m_state->loop);
    pa_threaded_mainloop_start(m_state->loop);
    m_state->connect();
    pa_threaded_mainloop_unlock(m_state->loop);
    first.wait_for(replyTimeout);
}

std::optional<SoundServer::Output> SoundServer::State::query(SoundKind kind, const std::string& name)
{
    std::pair<EndpointPromise, bool> reply{EndpointPromise(), false};
    auto future = reply.first.get_future();
    pa_threaded_mainloop_lock(loop);
    pa_operation* const operation =
        kind == SoundKind::Source
            ? pa_context_get_source_info_by_name(context, name.c_str(), onEndpoint<pa_source_info>, &reply)
            : pa_context_get_sink_info_by_name(context, name.c_str(), onEndpoint<pa_sink_info>, &reply);
    pa_threaded_mainloop_unlock(loop);
    if (!operation) return std::nullopt;
    const bool replied = future.wait_for(replyTimeout) == std::future_status::ready;
    pa_threaded_mainloop_lock(loop);
    pa_operation_cancel(operation); // after this no call uses `reply`
    pa_operation_unref(operation);
    pa_threaded_mainloop_unlock(loop);
    return replied ? future.get() : std::nullopt;
}

std::optional<SoundFormat> SoundServer::formatOf(SoundKind kind, const std::string& name)
{
    const auto endpoint = m_state->query(kind, name);
    return endpoint ? std::optional(endpoint->format) : std::nullopt;
}

std::optional<std::string> SoundServer::defaultInput()
{
    const auto endpoint = m_state->query(SoundKind::Source, "@DEFAULT_SOURCE@");
    return endpoint ? std::optional(endpoint->name) : std::nullopt;
}

void SoundServer::onDefaultChange(std::function<void()> callback)
{
    // The callback runs under the loop's lock, so taking that lock waits for a call in progress.
    pa_threaded_mainloop_lock(m_state->loop);
    {
        std::lock_guard lock(m_state->mutex);
        m_state->defaultChanged = std::move(callback);
    }
    pa_threaded_mainloop_unlock(m_state->loop);
}

void SoundServer::onOutputChange(std::function<void()> callback)
{
    pa_threaded_mainloop_lock(m_state->loop);
    m_state->outputChanged = std::move(callback);
    pa_threaded_mainloop_unlock(m_state->loop);
}

std::optional<SoundServer::Output> SoundServer::defaultOutput()
{
    std::lock_guard lock(m_state->mutex);
    return m_state->output;
}

void SoundServer::onReturn(std::function<void()> callback)
{
    std::lock_guard lock(m_state->mutex);
    m_state->returned = std::move(callback);
}

} // namespace vc::devices
