#include "Doldraven/Manager/Device/RelinkState.h"
#include <algorithm>

void RelinkState::expect(const QString& id, const QString& name)
{
    m_devices[id].name = name;
    m_devices[id].isExpected = true;
}

QMap<QString, QString> RelinkState::takeExpected()
{
    QMap<QString, QString> expected;
    for (auto device = m_devices.begin(); device != m_devices.end(); ++device)
        if (std::exchange(device->isExpected, false)) expected.insert(device.key(), device->name);
    return expected;
}

void RelinkState::beginSwitch(const QString& id, const QString& name, const QString& containerId,
                              bool postponed)
{
    expect(id, name);
    Device& device = m_devices[id];
    device.heldAudio = containerId;
    (postponed ? device.isPostponed : device.hasSwitched) = true;
}

QMap<QString, QString> RelinkState::takePostponed()
{
    QMap<QString, QString> postponed;
    for (auto device = m_devices.begin(); device != m_devices.end(); ++device)
        if (std::exchange(device->isPostponed, false)) postponed.insert(device.key(), device->heldAudio);
    return postponed;
}

bool RelinkState::isAudioHeld(const QString& containerId) const
{
    return !containerId.isEmpty() && std::ranges::count(m_devices, containerId, &Device::heldAudio) > 0;
}

bool RelinkState::releaseAudio(const QString& containerId)
{
    const bool held = isAudioHeld(containerId);
    for (Device& device : m_devices)
        if (device.heldAudio == containerId) device.heldAudio.clear();
    return held;
}

bool RelinkState::onArrived(const QString& id, const QString& containerId)
{
    m_devices[id].isExpected = m_devices[id].hasSwitched = false;
    return releaseAudio(containerId);
}

void RelinkState::announceAfterAudio(const QString& id, const QString& containerId)
{
    m_devices[id].audioFirst = containerId;
}

bool RelinkState::waitsForAudio(const QString& id) const
{
    const QString container = m_devices.value(id).audioFirst;
    return !container.isEmpty() && m_audioInUse.values().contains(container);
}

QString RelinkState::deviceWaitingFor(const QString& containerId) const
{
    for (auto device = m_devices.begin(); device != m_devices.end(); ++device)
        if (!containerId.isEmpty() && device->audioFirst == containerId) return device.key();
    return {};
}

void RelinkState::setAudioInUse(const QString& audioId, const QString& containerId)
{
    if (containerId.isEmpty())
        m_audioInUse.remove(audioId);
    else
        m_audioInUse.insert(audioId, containerId);
}
