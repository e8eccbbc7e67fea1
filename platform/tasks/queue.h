// A worker thread that runs tasks one at a time: by due time, and equal ones in the order of posting.
//
//     vc::tasks::Queue queue;
//     queue.post([] { rescan(); }, 800ms);
//
// Every member may be called from any thread, including from a task. No lock is held while a task runs or
// is destroyed.
#pragma once
#include "platform/api.h"
#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <thread>

namespace vc::tasks {

class VC_API Queue {
public:
    using Clock = std::chrono::steady_clock;
    using Task = std::function<void()>;
    // Tasks of one group are cancelled and waited for together. Where optional, none means all tasks.
    using Group = std::uint64_t;

    Queue();
    ~Queue(); // calls stop()
    Queue(const Queue&) = delete;
    Queue& operator=(const Queue&) = delete;

    void post(Task task, Clock::duration delay = {});
    // With a topic, the task replaces a pending one of the same group and topic and keeps its position.
    void post(Group group, Task task, std::optional<int> topic = {});

    // Drops pending tasks.
    void cancel(std::optional<Group> group = {});
    // Returns when no task of the group is running; at once when called from a task.
    void waitForRunning(std::optional<Group> group = {});

    // Drops pending and future tasks and joins the thread. From a task it returns at once, and the thread
    // ends after that task, which may destroy the queue.
    void stop();
    bool stopped() const;
    // For a task that loops: sleeps, and returns false as soon as the queue is stopped.
    bool sleepUntil(Clock::time_point time);
    bool isCurrent() const;

private:
    struct State; // shared with the thread, which can outlive this object
    const std::shared_ptr<State> state_;
    std::thread thread_;
    const std::thread::id threadId_;
};

} // namespace vc::tasks
