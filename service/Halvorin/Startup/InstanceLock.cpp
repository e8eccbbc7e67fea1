#include "service/Halvorin/Startup/InstanceLock.h"
#include "platform/tasks/queue.h"
#include <cerrno>
// Channel has a function of this name.
#undef signals
#include "platform/channel/channel.h"

static constexpr char instanceKey[] = "com.quorvane.Halvorin.SingleInstance";

struct InstanceLock::Data {
    vc::Channel channel;
    std::atomic<bool> stopping = false;
    vc::tasks::Queue listener;
};

InstanceLock::InstanceLock() : m_data(std::make_unique<Data>())
{
    vc::Channel channel = vc::Channel::own(instanceKey);
    if (!channel) {
        m_error = errno;
        return;
    }
    const uint32_t initial = channel.signals();
    m_data->channel = std::move(channel);
    m_data->listener.post([this, initial] {
        const vc::Channel joined = vc::Channel::join(instanceKey);
        for (uint32_t seen = initial; joined && joined.hasOwner() && !m_data->stopping;) {
            if (!joined.wait(seen, std::chrono::minutes(1))) continue;
            seen = joined.signals();
            if (!m_data->stopping)
                QMetaObject::invokeMethod(this, &InstanceLock::startedAgain, Qt::QueuedConnection);
        }
    });
}

InstanceLock::~InstanceLock()
{
    m_data->stopping = true;
    if (m_data->channel) m_data->channel.signal();
    m_data->listener.stop();
}

bool InstanceLock::isHeldByAnother() const
{
    return m_error == EBUSY;
}

QString InstanceLock::error() const
{
    return m_error && !isHeldByAnother() ? qt_error_string(m_error) : QString();
}

void InstanceLock::notifyHolder() const
{
    if (const vc::Channel channel = vc::Channel::join(instanceKey)) channel.signal();
}
