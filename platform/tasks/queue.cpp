#include "platform/tasks/queue.h"
#include <condition_variable>
#include <map>
#include <mutex>

namespace vc::tasks {

struct Queue::State {
    struct Entry {
        std::optional<Group> group;
        std::optional<int> topic;
        Task task;
    };
    using Entries = std::multimap<Clock::time_point, Entry>;

    void run()
    {
        std::unique_lock lock(mutex);
        while (!stopped) {
            if (pending.empty()) {
                changed.wait(lock);
            } else if (const auto due = pending.begin()->first; due > Clock::now()) {
                changed.wait_until(lock, due);
            } else {
                auto node = pending.extract(pending.begin());
                running = &node.mapped();
                lock.unlock();
                node.mapped().task();
                node.mapped().task = nullptr;
                lock.lock();
                running = nullptr;
                changed.notify_all();
            }
        }
    }

    std::mutex mutex;
    std::condition_variable changed;
    Entries pending;
    const Entry* running = nullptr;
    bool stopped = false;
};

Queue::Queue()
    : state_(std::make_shared<State>()), thread_([state = state_] { state->run(); }),
      threadId_(thread_.get_id())
{
}

Queue::~Queue()
{
    stop();
}

void Queue::post(Task task, Clock::duration delay)
{
    const std::lock_guard lock(state_->mutex);
    if (state_->stopped) return;
    state_->pending.emplace(Clock::now() + delay, State::Entry{{}, {}, std::move(task)});
    state_->changed.notify_all();
}

void Queue::post(Group group, Task task, std::optional<int> topic)
{
    const std::lock_guard lock(state_->mutex);
    if (state_->stopped) return;
    if (topic) {
        for (auto& [due, entry] : state_->pending) {
            // The replaced task is destroyed with the argument, after the lock is released.
            if (entry.group == group && entry.topic == topic) return entry.task.swap(task);
        }
    }
    state_->pending.emplace(Clock::now(), State::Entry{group, topic, std::move(task)});
    state_->changed.notify_all();
}

void Queue::cancel(std::optional<Group> group)
{
    State::Entries dropped; // destroyed after the lock is released
    const std::lock_guard lock(state_->mutex);
    for (auto next = state_->pending.begin(); next != state_->pending.end();) {
        const auto entry = next++;
        if (!group || entry->second.group == group) dropped.insert(state_->pending.extract(entry));
    }
}

void Queue::waitForRunning(std::optional<Group> group)
{
    if (isCurrent()) return;
    std::unique_lock lock(state_->mutex);
    state_->changed.wait(lock,
                         [&] { return !state_->running || (group && state_->running->group != group); });
}

void Queue::stop()
{
    State::Entries dropped;
    std::thread thread;
    {
        const std::lock_guard lock(state_->mutex);
        state_->stopped = true;
        dropped.swap(state_->pending);
        thread.swap(thread_);
        state_->changed.notify_all();
    }
    if (!thread.joinable()) return;
    if (isCurrent())
        thread.detach();
    else
        thread.join();
}

bool Queue::stopped() const
{
    const std::lock_guard lock(state_->mutex);
    return state_->stopped;
}

bool Queue::sleepUntil(Clock::time_point time)
{
    std::unique_lock lock(state_->mutex);
    return !state_->changed.wait_until(lock, time, [this] { return state_->stopped; });
}

bool Queue::isCurrent() const
{
    return std::this_thread::get_id() == threadId_;
}

} // namespace vc::tasks
