#include "service/Halvorin/Startup/InstanceLock.h"
#include "platform/channel/channel.h"
#include <cerrno>

static constexpr char instanceKey[] = "com.quorvane.Halvorin.SingleInstance";

InstanceLock::InstanceLock()
{
    vc::Channel channel = vc::Channel::own(instanceKey);
    if (!channel) {
        m_error = errno;
        return;
    }
    m_channel = std::make_unique<vc::Channel>(std::move(channel));
    // Channel::wait wakes a hundred times a second, which is too often for a program that idles all day.
    m_pollTimer.callOnTimeout([this, seen = m_channel->signalCount()]() mutable {
        const uint32_t now = m_channel->signalCount();
        if (std::exchange(seen, now) != now) emit startedAgain();
    });
    m_pollTimer.start(std::chrono::milliseconds(300));
}

InstanceLock::~InstanceLock() = default;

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
