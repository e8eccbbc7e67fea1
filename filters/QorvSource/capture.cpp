#include "capture.h"
#include "filters/virtualcamera.h"
#include "source.h"

namespace vc::virtualcamera {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr auto idleInterval = 200ms;
// A scene switch replaces the writer; the placeholder must not flash in between.
constexpr auto writerTimeout = 500ms;

void deliverUntilStopped(const std::stop_token& stop, const Format& format, const Capture::Receiver& receiver)
{
    pthread_setname_np(pthread_self(), "vc-camera");
    Source source(frameChannel, format);
    std::optional<Image> waiting;
    bool hasVideo = false;
    Clock::time_point delivered = Clock::now(), writerSeen;

    while (!stop.stop_requested()) {
        const bool fresh = source.poll();
        const Clock::time_point now = Clock::now();
        if (source.hasWriter()) writerSeen = now;
        hasVideo = fresh || (hasVideo && now - writerSeen < writerTimeout);
        if (!fresh && now - delivered < idleInterval) continue;

        delivered = now;
        if (!hasVideo && !waiting) waiting = placeholder(format.size);
        receiver(hasVideo ? source.frame() : waiting->view());
    }
}

} // namespace

Capture::Capture(const Format& format, Receiver receiver)
    : runState_(format), delivery_(deliverUntilStopped, format, std::move(receiver))
{
}

} // namespace vc::virtualcamera
