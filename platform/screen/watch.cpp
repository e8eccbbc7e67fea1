#include "platform/screen/tracker.h"
#include "platform/tasks/queue.h"

namespace vc::screen {

class Watch::Work {
public:
    Work(Target target, Report report, bool present)
        : tracker_(std::move(target)), report_(std::move(report)), present_(present)
    {
    }

    void run()
    {
        using namespace std::chrono;
        auto lastLook = steady_clock::time_point{};
        do {
            bool look = !present_ && steady_clock::now() - lastLook >= Tracker::searchAgain;
            while (const Reply<xcb_generic_event_t> event{xcb_poll_for_event(tracker_.display())})
                look |= tracker_.concerns(*event);
            if (!look && lastLook != steady_clock::time_point{}) continue;
            lastLook = steady_clock::now();
            compare(tracker_.find());
        } while (worker.sleepUntil(steady_clock::now() + milliseconds(50)) && !tracker_.display().broken());
        if (present_) notify(Event::Lost); // with the whole display
    }

    tasks::Queue worker;

private:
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

    Tracker tracker_;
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
