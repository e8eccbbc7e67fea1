#include "platform/screen/screencast.h"
#include "platform/screen/tracker.h"
#include "platform/tasks/queue.h"

namespace vc::screen {

class Watch::Work {
public:
    Work(Target target, Report report, bool present)
        : cast_(findCast(target)), report_(std::move(report)), present_(present)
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
        if (present_) notify(Event::Lost); // with the whole display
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
        bool look = !present_ && Clock::now() - lastLook_ >= Tracker::searchAgain;
        while (const Reply<xcb_generic_event_t> event{xcb_poll_for_event(tracker_->display())})
            look |= tracker_->concerns(*event);
        if (!look && lastLook_ != Clock::time_point{}) return;
        lastLook_ = Clock::now();
        compare(tracker_->find());
    }

    void compare(const std::optional<Found>& found)
    {
        const bool first = !seen_;
        const State before = last_;
        if (found) {
            last_ = {found->name, found->inside.width, found->inside.height};
            seen_ = true;
        }
        if (found.has_value() != present_) {
            present_ = found.has_value();
            notify(present_ ? Event::Back : Event::Lost);
        }
        if (!found || first) return;
        if (last_.width != before.width || last_.height != before.height) notify(Event::Resized);
        if (last_.name != before.name) notify(Event::Renamed);
    }

    void notify(Event event)
    {
        if (!worker.stopped()) report_(event, last_);
    }

    const std::shared_ptr<ScreenCast> cast_; // or else an X11 target
    std::optional<Tracker> tracker_;
    Clock::time_point lastLook_;
    Report report_;
    bool present_;
    bool seen_ = false;
    State last_;
};

Watch::Watch(Target target, Report report, bool present)
    : work_(std::make_shared<Work>(std::move(target), std::move(report), present))
{
    work_->worker.post([work = work_] { work->run(); });
}

Watch::~Watch()
{
    work_->worker.stop();
}

} // namespace vc::screen
