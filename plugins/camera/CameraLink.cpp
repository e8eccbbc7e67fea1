#include "plugins/camera/CameraLink.h"
#include <map>
#include <mutex>

using vc::tasks::Queue;

namespace {

// The threads by the id of their camera. They end with their last user.
class Threads {
public:
    static Threads& instance()
    {
        static Threads threads;
        return threads;
    }

    std::shared_ptr<Queue> of(const QString& deviceId)
    {
        const std::lock_guard lock(m_mutex);
        std::weak_ptr<Queue>& known = m_queues[deviceId];
        std::shared_ptr<Queue> queue = known.lock();
        if (!queue) known = queue = std::make_shared<Queue>();
        return queue;
    }

private:
    // No call may still run while the process destroys its static objects.
    Threads()
    {
        qAddPostRoutine([] {
            std::unique_lock lock(instance().m_mutex);
            const auto queues = std::exchange(instance().m_queues, {});
            lock.unlock();
            for (const auto& [deviceId, known] : queues)
                if (const auto queue = known.lock()) queue->stop();
        });
    }

    std::mutex m_mutex;
    std::map<QString, std::weak_ptr<Queue>> m_queues;
};

Queue::Group nextGroup()
{
    static std::atomic<Queue::Group> last = 0;
    return ++last;
}

} // namespace

CameraThread::CameraThread(const QString& deviceId)
    : m_queue(Threads::instance().of(deviceId)), m_group(nextGroup())
{
}

// The queue's last owner waits for its thread, which is idle once it has run this.
CameraThread::~CameraThread()
{
    m_queue->post(m_group, [queue = m_queue] {});
}

void CameraThread::post(std::function<void()> call, std::optional<int> topic)
{
    m_queue->post(m_group, std::move(call), topic);
}
