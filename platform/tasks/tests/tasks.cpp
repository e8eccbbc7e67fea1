#include "platform/tasks/queue.h"
#include <future>
#include <gtest/gtest.h>

using namespace std::chrono_literals;
using vc::tasks::Queue;

TEST(TaskQueue, RunsInOrderWithReplacedAndCancelledTasks)
{
    Queue queue;
    std::promise<void> release, done;
    std::string ran;
    queue.post([&] { release.get_future().wait(); });
    queue.post([&] { ran += "never"; }, 1h);
    queue.post(
        1, [&] { ran += "old "; }, 7);
    queue.post(
        2, [&] { ran += "cancelled "; }, 7);
    queue.post(1, [&] { ran += "plain"; });
    queue.post(
        1, [&] { ran += "new "; }, 7);
    queue.cancel(2);
    queue.post([&] { done.set_value(); }, 10ms);
    release.set_value();
    done.get_future().wait();
    EXPECT_EQ(ran, "new plain");
}

TEST(TaskQueue, WaitsOnlyForTheRunningTaskOfTheGroup)
{
    Queue queue;
    std::promise<void> started, release;
    bool finished = false;
    queue.post(1, [&] {
        started.set_value();
        release.get_future().wait();
        finished = true;
    });
    started.get_future().wait();
    queue.waitForRunning(2);
    release.set_value();
    queue.waitForRunning(1);
    EXPECT_TRUE(finished);
}

TEST(TaskQueue, StopWakesASleepingTaskAndATaskMayDestroyItsQueue)
{
    auto queue = std::make_unique<Queue>();
    std::promise<void> started;
    bool sleptThrough = true;
    queue->post([&] {
        started.set_value();
        sleptThrough = queue->sleepUntil(Queue::Clock::now() + 1h);
    });
    started.get_future().wait();
    queue->stop();
    EXPECT_FALSE(sleptThrough);

    queue = std::make_unique<Queue>();
    const auto destroyed = std::make_shared<std::promise<void>>();
    queue->post([&queue, destroyed] {
        queue.reset();
        destroyed->set_value();
    });
    destroyed->get_future().wait();
}
