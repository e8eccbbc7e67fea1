#include "gst-plugins/src/qvxaudioaec/loopback.h"
#include "platform/devices/sound.h"
#include <algorithm>
#include <stdexcept>

using namespace std::chrono_literals;
using vc::devices::SoundCapture, vc::devices::SoundServer;

constexpr size_t block = 480, most = 10 * block; // 100 ms
constexpr size_t jitter = 240;                   // 5 ms

// An echo may come up to 120 ms after its reference, but never before it. What a Bluetooth speaker has yet to
// play therefore becomes the reference this long before it is heard, as its latency is not known exactly.
constexpr auto lead = 80ms;

// What is left of a fragment waits for the next one. That delays the reference, and fast echoes would precede
// it. PipeWire's fragments leave nothing. PulseAudio's have other sizes, and leave less than 3 ms.
constexpr auto period = SoundCapture::fragment / 8;

Loopback::Loopback()
{
    watcher_.post([this] { follow(); });
}

void Loopback::follow()
{
    const auto output = SoundServer::instance().defaultOutput();
    const std::string speaker = output ? output->name : "";
    if (lost_ || speaker != speaker_) open(speaker);
    watcher_.post([this] { follow(); }, 250ms);
}

void Loopback::open(const std::string& speaker)
try {
    capture_.reset();
    lost_ = false;
    speaker_ = speaker;
    if (speaker.empty()) return;
    capture_ = std::make_unique<SoundCapture>(
        speaker + ".monitor", SoundCapture::Float32, 48000, 1,
        [this](std::span<const std::uint8_t> bytes, std::chrono::nanoseconds) {
            add({reinterpret_cast<const float*>(bytes.data()), bytes.size() / sizeof(float)});
        },
        [this] { lost_ = true; }, lead, period);
} catch (const std::runtime_error&) {
    lost_ = true;
}

void Loopback::add(std::span<const float> samples)
{
    std::lock_guard lock(mutex_);
    if (!running_) return;
    waiting_.insert(waiting_.end(), samples.begin(), samples.end());
    if (waiting_.size() <= most) return;
    waiting_.clear();
    running_ = false;
}

// Whenever the delay of the reference changes, the canceller must adapt, and meanwhile the guest hears the
// echo. With a long delay, a fast echo precedes its reference and cannot be cancelled at all. So the delay
// grows only when a block is incomplete, by what it lacks and some jitter. The server delivers both the
// reference and the microphone a few blocks at a time, so the delay that suffices depends on which comes
// first.
void Loopback::take(std::span<float> sound)
{
    std::lock_guard lock(mutex_);
    running_ = true;
    if (waiting_.size() < sound.size())
        waiting_.insert(waiting_.begin(), sound.size() - waiting_.size() + jitter, 0);
    std::copy_n(waiting_.begin(), sound.size(), sound.begin());
    waiting_.erase(waiting_.begin(), waiting_.begin() + long(sound.size()));

    // The speaker's clock may be faster.
    spare_ = std::min(spare_, waiting_.size());
    if (++taken_ < 1000) return;
    if (spare_ > 2 * block) waiting_.erase(waiting_.begin(), waiting_.begin() + long(spare_ - block));
    spare_ = waiting_.size();
    taken_ = 0;
}
