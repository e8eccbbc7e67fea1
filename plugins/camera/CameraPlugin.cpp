#include "plugins/camera/CameraPlugin.h"
#include <qvxsdk/Device/Manager/QvxDeviceManager.h>

using namespace QVXSDK::Device;

void CameraPlugin::slotDeviceChanged(const PluginGraph& graph, const QString& devicePath,
                                     const QString& deviceId, int sourceId)
{
    const bool sameSource = deviceId == source().deviceId && sourceId == source().sourceId;
    EffectPlugin::slotDeviceChanged(graph, devicePath, deviceId, sourceId);
    if (sameSource && isFunctionEnabled()) return;
    QvxVideoSourceDevice device;
    const bool present = !deviceId.isEmpty() && Manager::QvxDeviceManager::getVideoSourceDevice(
                                                    deviceId.toUtf8().constData(), device) == QVXSDK::SUCCESS;
    connectTo(present ? &device : nullptr);
}

std::optional<SettingsGroup> CameraPlugin::valueGroup() const
{
    return isFunctionEnabled() ? EffectPlugin::valueGroup() : std::nullopt;
}

void CameraPlugin::onValueEdited(const char* key, const QVariant& value)
{
    m_current = values();
    EffectPlugin::onValueEdited(key, value);
}

void CameraPlugin::changeFromCurrent(const EffectValues& next)
{
    m_current = values();
    change(next);
}

void CameraPlugin::apply(const EffectValues& next)
{
    const auto current = std::exchange(m_current, std::nullopt);
    send(next, current ? &*current : nullptr);
}
