#include "platform/log/writer.h"
#include <cerrno>
#include <condition_variable>
#include <fcntl.h>
#include <mutex>
#include <string>
#include <thread>
#include <unistd.h>
#include <utility>
#include <vector>

namespace vc::log {

// Lines are collected in one string, and each queued action records its offset in it. The writer swaps both
// out at once and processes them without the lock.
struct Writer::Queue {
    struct Step {
        std::size_t after; // bytes of the text that come first
        std::function<void()> work;
    };

    std::mutex mutex;
    std::condition_variable wake;
    std::string text;
    std::vector<Step> steps;
    bool end = false;

    int withoutFile = -1; // from here on: the writer's thread only
    int file = -1;
    std::thread thread;

    void push(std::function<void()> work)
    {
        std::lock_guard lock(mutex);
        steps.push_back({text.size(), std::move(work)});
        wake.notify_one();
    }

    void put(std::string_view part) const
    {
        const int target = file >= 0 ? file : withoutFile;
        while (target >= 0 && !part.empty()) {
            const ssize_t written = ::write(target, part.data(), part.size());
            if (written < 0 && errno == EINTR) continue;
            if (written <= 0) return; // a full disk must not stop the program
            part.remove_prefix(static_cast<std::size_t>(written));
        }
    }

    void run()
    {
        std::string lines;
        std::vector<Step> between;
        std::unique_lock lock(mutex);
        while (true) {
            wake.wait(lock, [this] { return end || !text.empty() || !steps.empty(); });
            if (text.empty() && steps.empty()) return;
            lines.swap(text);
            between.swap(steps);
            lock.unlock();
            std::size_t done = 0;
            for (Step& step : between) {
                put(std::string_view(lines).substr(done, step.after - done));
                done = step.after;
                step.work();
            }
            put(std::string_view(lines).substr(done));
            lines.clear();
            between.clear();
            if (lines.capacity() > 1 << 20) std::string().swap(lines); // after a burst
            lock.lock();
        }
    }
};

Writer::Writer(int withoutFile) : queue_(std::make_unique<Queue>())
{
    queue_->withoutFile = withoutFile;
    queue_->thread = std::thread([queue = queue_.get()] { queue->run(); });
}

Writer::~Writer()
{
    {
        std::lock_guard lock(queue_->mutex);
        queue_->end = true;
        queue_->wake.notify_one();
    }
    queue_->thread.join();
    if (queue_->file >= 0) ::close(queue_->file);
}

void Writer::write(std::string_view head, std::string_view text)
{
    std::lock_guard lock(queue_->mutex);
    // A busy writer checks the queue again before it sleeps.
    const bool asleep = queue_->text.empty();
    queue_->text.append(head).append(text).push_back('\n');
    if (asleep) queue_->wake.notify_one();
}

std::future<bool> Writer::open(std::filesystem::path file)
{
    auto opened = std::make_shared<std::promise<bool>>();
    auto result = opened->get_future();
    queue_->push([queue = queue_.get(), file = std::move(file), opened] {
        const int next = ::open(file.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_APPEND | O_CLOEXEC, 0600);
        if (next >= 0) {
            if (queue->file >= 0) ::close(queue->file);
            queue->file = next;
        }
        opened->set_value(next >= 0);
    });
    return result;
}

void Writer::queue(std::function<void()> work)
{
    queue_->push(std::move(work));
}

void Writer::flush()
{
    auto written = std::make_shared<std::promise<void>>();
    auto result = written->get_future();
    queue_->push([written] { written->set_value(); });
    result.wait();
}

} // namespace vc::log
