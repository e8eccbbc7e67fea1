#include "platform/screen/screencast.h"
#include "platform/screen/source.h"
#include "platform/tasks/queue.h"
#include <atomic>
#include <stdexcept>

namespace vc::screen {
namespace {

using namespace std::chrono_literals;

class SharedSource final : public Source {
public:
    SharedSource(std::shared_ptr<ScreenCast> cast, std::chrono::nanoseconds interval)
        : cast_(std::move(cast)), patience_(std::min<std::chrono::nanoseconds>(interval / 3, 5ms))
    {
    }

    bool find(Time) override { return cast_->hasFrame(); }
    // The desktop's frames come at the same rate, but not on the beat. Without some patience, one that is a
    // little late would be left out, and the one before it repeated.
    Frame read(Time now, bool cursor) override { return cast_->frame(cursor, seen_, now + patience_); }

private:
    const std::shared_ptr<ScreenCast> cast_;
    const std::chrono::nanoseconds patience_;
    std::uint64_t seen_ = 0;
};

std::unique_ptr<Source> sourceOf(Target target, std::chrono::nanoseconds interval)
{
    if (auto cast = findCast(target)) return std::make_unique<SharedSource>(std::move(cast), interval);
    return x11Source(std::move(target));
}

} // namespace

class Capture::Work {
public:
    Work(Target target, std::chrono::nanoseconds interval, Listener listener)
        : source_(sourceOf(std::move(target), interval)),
          interval_(std::max<std::chrono::nanoseconds>(interval, std::chrono::milliseconds(1))),
          listener_(std::move(listener))
    {
    }

    void run()
    try {
        // Frames carry their scheduled time, so they are evenly spaced under load. A late one is skipped.
        auto beat = std::chrono::steady_clock::now();
        do {
            const bool present = source_->find(beat);
            if (present != present_) {
                present_ = present;
                if (!worker.stopped() && listener_.present) listener_.present(present);
            }
            if (present) deliver(beat);
            beat += interval_ * (1 + (std::chrono::steady_clock::now() - beat) / interval_);
        } while (worker.sleepUntil(beat));
    } catch (const std::exception& error) {
        if (!worker.stopped() && listener_.failed) listener_.failed(error.what());
    }

    tasks::Queue worker;
    std::atomic<bool> showCursor = false;

private:
    void deliver(std::chrono::steady_clock::time_point beat)
    {
        Frame frame = source_->read(beat, showCursor);
        if (!frame.pixels) return;
        frame.time = beat;
        if (!worker.stopped()) listener_.frame(frame);
    }

    const std::unique_ptr<Source> source_;
    const std::chrono::nanoseconds interval_;
    const Listener listener_;
    std::optional<bool> present_;
};

Capture::Capture(Target target, std::chrono::nanoseconds interval, Listener listener)
    : work_(std::make_shared<Work>(std::move(target), interval, std::move(listener)))
{
    work_->worker.post([work = work_] { work->run(); });
}

Capture::~Capture()
{
    work_->worker.stop();
}

void Capture::showCursor(bool show)
{
    work_->showCursor = show;
}

} // namespace vc::screen
