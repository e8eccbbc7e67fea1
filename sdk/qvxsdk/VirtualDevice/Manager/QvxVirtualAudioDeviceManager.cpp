#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/VirtualDevice/Manager/DeviceTable.h"
#include <qvxsdk/VirtualDevice/Manager/QvxVirtualAudioDeviceManager.h>

namespace QVXSDK::VirtualDevice::Manager {
namespace {

const char logTag[] = "VirtualAudioDeviceManager";

struct Microphone {
    QvxVirtualAudioDevice record;
};

DeviceTable<Microphone>& microphones()
{
    static auto* const table = new DeviceTable<Microphone>;
    return *table;
}

} // namespace

QvxResult QvxVirtualAudioDeviceManager::startService()
{
    return microphones().start();
}

QvxResult QvxVirtualAudioDeviceManager::stopService()
{
    return microphones().stop();
}

QvxResult QvxVirtualAudioDeviceManager::getServiceState(bool& running)
{
    return microphones().getState(running);
}

QvxResult QvxVirtualAudioDeviceManager::createDevice(const char* deviceId, const wchar_t* name,
                                                     const QvxVirtualAudioDeviceProperty& property)
{
    const QvxResult result = microphones().create(deviceId, property, [name](Microphone& microphone) {
        microphone.record.mName.setString(name);
        return SUCCESS;
    });
    if (result == INVALID_DEVICE_KEY) QVX_LOG(WARNING, "Device ID existed");
    return result;
}

QvxResult QvxVirtualAudioDeviceManager::destroyDevice(const char* deviceId)
{
    return microphones().destroy(deviceId);
}

QvxResult QvxVirtualAudioDeviceManager::getDevice(const char* deviceId, QvxVirtualAudioDevice& device)
{
    return microphones().get(deviceId, device);
}

QvxResult QvxVirtualAudioDeviceManager::getDeviceList(QvxList<QvxVirtualAudioDevice>& devices)
{
    return microphones().appendTo(devices);
}

} // namespace QVXSDK::VirtualDevice::Manager
