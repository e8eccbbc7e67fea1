#include "apo/qrnvirtualmicapo/playback.h"
#include "platform/devices/sound.h"
#include <utility>

namespace vc::microphone {
namespace {

constexpr std::uint32_t frameBytes = sizeof(Block) / blockFrames;
// An idle feed renders up to 50 ms ahead. Audio that is written before it has caught up would stay that late.
constexpr auto settleTime = std::chrono::milliseconds(60);
// What was collected before a longer gap is outdated.
constexpr auto pauseTime = std::chrono::milliseconds(200);

void onTiming(pa_stream* stream, int success, void* backlog)
{
    const pa_timing_info* const timing = success ? pa_stream_get_timing_info(stream) : nullptr;
    if (timing && !timing->read_index_corrupt && !timing->write_index_corrupt)
        static_cast<Backlog*>(backlog)->observe(int((timing->write_index - timing->read_index) / frameBytes));
}

} // namespace

void Playback::Release::operator()(pa_stream* stream) const
{
    pa_stream_set_underflow_callback(stream, nullptr, nullptr);
    pa_stream_disconnect(stream);
    pa_stream_unref(stream);
}

void Playback::Release::operator()(pa_operation* operation) const
{
    pa_operation_cancel(operation);
    pa_operation_unref(operation);
}

Playback::Playback(Connection& server)
{
    const pa_sample_spec format{PA_SAMPLE_S16LE, sampleRate, channels};
    stream_.reset(pa_stream_new(server.context(), "Virtual microphone", &format, nullptr));
    if (!stream_) return;
    const auto onEmpty = [](pa_stream*, void* self) { static_cast<Playback*>(self)->isEmpty_ = true; };
    pa_stream_set_underflow_callback(stream_.get(), onEmpty, this);
    // With early requests the feed takes `minreq` at a time. The stream must never move to a real speaker.
    const pa_buffer_attr buffer{.maxlength = 50 * sizeof(Block),
                                .tlength = (Backlog::startFrames + 2 * blockFrames) * frameBytes,
                                .prebuf = Backlog::startFrames * frameBytes,
                                .minreq = 512 * frameBytes, // PipeWire rounds down to a power of two
                                .fragsize = ~0u};
    const auto flags = pa_stream_flags_t(PA_STREAM_EARLY_REQUESTS | PA_STREAM_DONT_MOVE);
    if (pa_stream_connect_playback(stream_.get(), devices::virtualMicrophoneFeed, &buffer, flags, nullptr,
                                   nullptr) < 0)
        return;
    server.await([this] { return pa_stream_get_state(stream_.get()) != PA_STREAM_CREATING; });
    std::this_thread::sleep_for(settleTime);
}

bool Playback::isReady() const
{
    return stream_ && pa_stream_get_state(stream_.get()) == PA_STREAM_READY;
}

// PulseAudio waits for `prebuf` before it plays, also after the queue ran empty. PipeWire does not, and
// without a reserve one gap would be followed by others. Collecting the first blocks here gives both the same
// start. After a stall they arrive at once.
void Playback::write(const Block& block)
{
    const auto now = std::chrono::steady_clock::now();
    if (now - std::exchange(lastWrite_, now) > pauseTime) reserve_.clear();
    if (isEmpty_)
        backlog_ = {};
    else if (backlog_.drops(block))
        return;
    reserve_.push_back(block);
    if (isEmpty_ && reserve_.size() * blockFrames < Backlog::startFrames) return;
    isEmpty_ = false;
    pa_stream_write(stream_.get(), reserve_.data(), reserve_.size() * sizeof block, nullptr, 0,
                    PA_SEEK_RELATIVE);
    reserve_.clear();
    if (!timing_ || pa_operation_get_state(timing_.get()) != PA_OPERATION_RUNNING)
        timing_.reset(pa_stream_update_timing_info(stream_.get(), onTiming, &backlog_));
}

} // namespace vc::microphone
