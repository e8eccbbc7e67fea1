#include "platform/screen/screencast.h"
#include "platform/screen/tracker.h"
#include "platform/tasks/queue.h"

namespace vc::screen {

class Watch::Work {
public:
    Work(Target target, State known, Report report)
        : cast_(findCast(target)), known_(std::move(known)), report_(std::move(report))
    {
        if (!cast_) tracker_.emplace(std::move(target));
    }

    void run()
    {
        do {
            if (cast_)
                compare(placeOf(*cast_));
            else
                track();
        } while (worker.sleepUntil(Clock::now() + std::chrono::milliseconds(50)) &&
                 !(tracker_ && tracker_->display().broken()));
        compare({}); // lost with the whole display
    }

    tasks::Queue worker;

private:
    using Clock = std::chrono::steady_clock;

    static std::optional<Found> placeOf(const ScreenCast& cast)
    {
        const Monitor now = cast.monitor();
        if (!now.width) return {};
        return Found{now.name, 0, {0, 0, now.width, now.height}};
    }

    void track()
    {
        bool look = !known_.present && Clock::now() - lastLook_ >= Tracker::searchAgain;
        while (const Reply<xcb_generic_event_t> event{xcb_poll_for_event(tracker_->display())})
            look |= tracker_->concerns(*event);
        if (!look && lastLook_ != Clock::time_point{}) return;
        lastLook_ = Clock::now();
        compare(tracker_->find());
    }

    void compare(const std::optional<Found>& found)
    {
        if (found.has_value() != known_.present) {
            known_.present = found.has_value();
            notify(known_.present ? Event::Back : Event::Lost);
        }
        if (!found) return;
        if (found->inside.width != known_.width || found->inside.height != known_.height) {
            known_.width = found->inside.width;
            known_.height = found->inside.height;
            notify(Event::Resized);
        }
        if (found->name != known_.name) {
            known_.name = found->name;
            notify(Event::Renamed);
        }
    }

    void notify(Event event)
    {
        if (!worker.stopped()) report_(event, known_);
    }

    const std::shared_ptr<ScreenCast> cast_; // or else an X11 target
    std::optional<Tracker> tracker_;
    Clock::time_point lastLook_;
    State known_; // to the caller
    Report report_;
};

Watch::Watch(Target target, State known, Report report)
    : work_(std::make_shared<Work>(std::move(target), std::move(known), std::move(report)))
{
    work_->worker.post([work = work_] { work->run(); });
}

Watch::~Watch()
{
    work_->worker.stop();
}

} // namespace vc::screen
