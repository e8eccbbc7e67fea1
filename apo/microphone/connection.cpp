#include "apo/microphone/connection.h"
#include <utility>

namespace vc::microphone {

using namespace std::chrono_literals;

namespace {

constexpr auto replyTimeout = 5s;

} // namespace

void Connection::Release::operator()(pa_context* context) const
{
    pa_context_disconnect(context);
    pa_context_unref(context);
}

Connection::Connection()
    : loop_(pa_mainloop_new()), context_(pa_context_new(pa_mainloop_get_api(loop_.get()), "Vireocast"))
{
    pa_context_set_subscribe_callback(
        context(),
        [](pa_context*, auto, auto, void* self) { static_cast<Connection*>(self)->changed_ = true; }, this);
    pa_context_connect(context(), nullptr, PA_CONTEXT_NOAUTOSPAWN, nullptr);
    const auto events = pa_subscription_mask_t(PA_SUBSCRIPTION_MASK_MODULE | PA_SUBSCRIPTION_MASK_SOURCE |
                                               PA_SUBSCRIPTION_MASK_SOURCE_OUTPUT);
    if (await([this] { return isReady(); })) await(pa_context_subscribe(context(), events, nullptr, nullptr));
}

bool Connection::isReady() const
{
    return pa_context_get_state(context()) == PA_CONTEXT_READY;
}

bool Connection::isPipeWire()
{
    const auto onServer = [](pa_context*, const pa_server_info* info, void* found) {
        *static_cast<bool*>(found) = info && std::strstr(info->server_name, "PipeWire");
    };
    bool found = false;
    await(pa_context_get_server_info(context(), onServer, &found));
    return found;
}

void Connection::dispatch(std::chrono::milliseconds limit)
{
    pa_mainloop* const loop = loop_.get();
    if (pa_mainloop_prepare(loop, int(std::chrono::microseconds(limit).count())) < 0) return;
    if (pa_mainloop_poll(loop) < 0) return;
    // One pass sends or receives a single packet.
    for (int handled = pa_mainloop_dispatch(loop); handled > 0;)
        handled = pa_mainloop_iterate(loop, 0, nullptr);
}

bool Connection::await(const std::function<bool()>& condition)
{
    const auto deadline = std::chrono::steady_clock::now() + replyTimeout;
    while (!condition()) {
        if (!PA_CONTEXT_IS_GOOD(pa_context_get_state(context()))) return false;
        if (std::chrono::steady_clock::now() > deadline) {
            pa_context_disconnect(context());
            return false;
        }
        dispatch(100ms);
    }
    return true;
}

bool Connection::await(pa_operation* operation)
{
    if (!operation) return false;
    const bool done = await([operation] { return pa_operation_get_state(operation) == PA_OPERATION_DONE; });
    pa_operation_cancel(operation);
    pa_operation_unref(operation);
    return done;
}

bool Connection::takeChange()
{
    return std::exchange(changed_, false);
}

} // namespace vc::microphone
