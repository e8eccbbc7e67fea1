#include "platform/devices/soundcapture.h"
#include "platform/devices/playbackdelay.h"
#include <pulse/pulseaudio.h>
#include <stdexcept>

namespace vc::devices {
namespace {

template <class T>
using Owned = std::unique_ptr<T, void (*)(T*)>;

// Eight channels are in the order of HDMI and of GStreamer.
pa_channel_map channelMap(int channels)
{
    pa_channel_map map;
    if (channels == 8)
        pa_channel_map_parse(&map, "front-left,front-right,front-center,lfe,rear-left,rear-right,side-left,"
                                   "side-right");
    else
        pa_channel_map_init_extend(&map, unsigned(channels), PA_CHANNEL_MAP_WAVEEX);
    return map;
}

// On the clock of the connection's timers.
std::chrono::microseconds now()
{
    return std::chrono::microseconds(pa_rtclock_now());
}

} // namespace

struct SoundCapture::State {
    const std::string endpoint;
    const pa_sample_spec format;
    const Receiver receiver;
    const std::function<void()> onLost;
    const std::chrono::microseconds lead;
    const Frames period;
    Owned<pa_threaded_mainloop> loop{pa_threaded_mainloop_new(), pa_threaded_mainloop_free};
    Owned<pa_context> context{pa_context_new(pa_threaded_mainloop_get_api(loop.get()), "Vireocast"),
                              pa_context_unref};
    Owned<pa_stream> stream{nullptr, pa_stream_unref};
    std::unique_ptr<const PlaybackDelay> pipeWireDelay{}; // of a speaker
    bool isLate = false;                                  // the speaker

    std::vector<std::uint8_t> pending{}; // less than a block, or what a speaker has yet to play
    std::chrono::microseconds end{};     // when the last of it is heard
    pa_time_event* timer = nullptr;      // the loop's

    bool openStream();
    void read();
    std::chrono::microseconds untilHeard();
    void deliver();
    void deliverAt(std::chrono::microseconds time);
    std::chrono::microseconds durationOf(std::uint64_t bytes) const
    {
        return std::chrono::microseconds(pa_bytes_to_usec(bytes, &format));
    }
};

bool SoundCapture::State::openStream()
{
    const pa_channel_map map = channelMap(format.channels);
    stream.reset(pa_stream_new(context.get(), "Audio capture", &format, &map));
    if (!stream) return false;
    pa_stream_set_state_callback(
        stream.get(),
        [](pa_stream* stream, void* self) {
            if (pa_stream_get_state(stream) == PA_STREAM_FAILED) static_cast<State*>(self)->onLost();
        },
        this);
    pa_stream_set_read_callback(
        stream.get(), [](pa_stream*, std::size_t, void* self) { static_cast<State*>(self)->read(); }, this);
    const std::int64_t frames = (fragment.count() * format.rate + 47999) / 48000; // rounded up
    const pa_buffer_attr buffer{.maxlength = ~0u, .fragsize = unsigned(frames * pa_frame_size(&format))};
    const auto flags =
        pa_stream_flags_t(PA_STREAM_ADJUST_LATENCY | PA_STREAM_DONT_MOVE | PA_STREAM_AUTO_TIMING_UPDATE);
    return pa_stream_connect_record(stream.get(), endpoint.c_str(), &buffer, flags) == 0;
}

void SoundCapture::State::read()
{
    const void* data = nullptr;
    std::size_t size = 0;
    while (pa_stream_peek(stream.get(), &data, &size) == 0 && size > 0) {
        const auto* const bytes = static_cast<const std::uint8_t*>(data);
        if (bytes) pending.insert(pending.end(), bytes, bytes + size); // null marks a hole
        pa_stream_drop(stream.get());
    }
    end = now() + untilHeard();
    deliver();
}

// How long after now a speaker plays the last sample that was read; 0 for a microphone. PulseAudio's latency
// of a speaker shrinks until it renders the next block, which can have 100 ms, so it belongs to the position
// in the stream at which it was measured.
std::chrono::microseconds SoundCapture::State::untilHeard()
{
    using namespace std::chrono;
    auto delay = duration_cast<microseconds>(pipeWireDelay ? pipeWireDelay->get() : 0ns);
    const pa_timing_info* const timing = pa_stream_get_timing_info(stream.get());
    if (timing && timing->sink_usec > 0)
        delay = std::max(delay, microseconds(timing->sink_usec) - microseconds(timing->source_usec) -
                                    microseconds(pa_timeval_age(&timing->timestamp)) +
                                    durationOf(std::uint64_t(timing->read_index)) -
                                    durationOf(std::uint64_t(timing->write_index)));
    // Of other speakers, the time of arrival is steadier than what the server reports.
    isLate |= delay > 50ms;
    return isLate ? delay : 0us;
}

// Passes on what is heard by now, and returns for the rest when it is due.
void SoundCapture::State::deliver()
{
    const std::size_t block = std::size_t(period.count()) * format.rate / 48000 * pa_frame_size(&format);
    auto rest = std::span<const std::uint8_t>(pending);
    while (rest.size() >= block) {
        const std::chrono::microseconds heard = end - durationOf(rest.size() - block), time = now();
        if (heard - lead > time) {
            deliverAt(heard - lead);
            break;
        }
        receiver(rest.first(block), time - heard);
        rest = rest.subspan(block);
    }
    pending.erase(pending.begin(), pending.end() - std::ptrdiff_t(rest.size()));
}

void SoundCapture::State::deliverAt(std::chrono::microseconds time)
{
    const auto onTime = [](pa_mainloop_api*, pa_time_event*, const timeval*, void* self) {
        static_cast<State*>(self)->deliver();
    };
    if (timer)
        pa_context_rttime_restart(context.get(), timer, pa_usec_t(time.count()));
    else
        timer = pa_context_rttime_new(context.get(), pa_usec_t(time.count()), onTime, this);
}

SoundCapture::SoundCapture(const std::string& endpoint, SampleType type, int sampleRate, int channels,
                           Receiver receiver, std::function<void()> onLost, std::chrono::milliseconds lead,
                           Frames period)
    : state_(new State{endpoint,
                       {type == Int16 ? PA_SAMPLE_S16LE : PA_SAMPLE_FLOAT32LE, unsigned(sampleRate),
                        std::uint8_t(channels)},
                       std::move(receiver),
                       std::move(onLost),
                       lead,
                       period})
{
    // The server would take an empty name for its default source.
    if (endpoint.empty()) throw std::runtime_error("No audio endpoint was given.");
    constexpr std::string_view monitor = ".monitor";
    if (endpoint.ends_with(monitor))
        state_->pipeWireDelay =
            std::make_unique<PlaybackDelay>(endpoint.substr(0, endpoint.size() - monitor.size()));
    pa_context_set_state_callback(
        state_->context.get(),
        [](pa_context* context, void* data) {
            State& self = *static_cast<State*>(data);
            const pa_context_state_t state = pa_context_get_state(context);
            if (state == PA_CONTEXT_FAILED || (state == PA_CONTEXT_READY && !self.openStream()))
                self.onLost();
        },
        state_.get());
    if (pa_context_connect(state_->context.get(), nullptr, PA_CONTEXT_NOAUTOSPAWN, nullptr) < 0 ||
        pa_threaded_mainloop_start(state_->loop.get()) < 0)
        throw std::runtime_error("The sound server cannot be reached.");
}

SoundCapture::~SoundCapture()
{
    pa_threaded_mainloop_stop(state_->loop.get());
    pa_context_disconnect(state_->context.get());
}

} // namespace vc::devices
