#include "qvxsdk/Log/CallTrace.h"
#include "qvxsdk/VirtualDevice/Manager/DeviceTable.h"
#include <qvxsdk/VirtualDevice/Manager/QvxVirtualAudioDeviceManager.h>

namespace QVXSDK::VirtualDevice::Manager {
namespace {

const char logTag[] = "VirtualAudioDeviceManager";
const char hostTag[] = "QvxVirtualAudioDeviceManager"; // of the calls that the host makes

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
    const Log::CallTrace trace(hostTag, __func__);
    return microphones().start();
}

QvxResult QvxVirtualAudioDeviceManager::stopService()
{
    const Log::CallTrace trace(hostTag, __func__);
    return microphones().stop();
}

QvxResult QvxVirtualAudioDeviceManager::getServiceState(bool& running)
{
    const Log::CallTrace trace(hostTag, __func__);
    return microphones().getState(running);
}

QvxResult QvxVirtualAudioDeviceManager::createDevice(const char* deviceId, const wchar_t* name,
                                                     const QvxVirtualAudioDeviceProperty& property)
{
    const Log::CallTrace trace(hostTag, __func__);
    const QvxResult result = microphones().create(deviceId, property, [name](Microphone& microphone) {
        microphone.record.mName.setString(name);
        return SUCCESS;
    });
    if (result == INVALID_DEVICE_KEY) QVX_LOG(WARNING, "Device ID existed");
    return result;
}

QvxResult QvxVirtualAudioDeviceManager::destroyDevice(const char* deviceId)
{
    const Log::CallTrace trace(hostTag, __func__);
    return microphones().destroy(deviceId);
}

QvxResult QvxVirtualAudioDeviceManager::getDevice(const char* deviceId, QvxVirtualAudioDevice& device)
{
    const Log::CallTrace trace(hostTag, __func__);
    return microphones().get(deviceId, device);
}

QvxResult QvxVirtualAudioDeviceManager::getDeviceList(QvxList<QvxVirtualAudioDevice>& devices)
{
    const Log::CallTrace trace(hostTag, __func__);
    return microphones().appendTo(devices);
}

} // namespace QVXSDK::VirtualDevice::Manager
