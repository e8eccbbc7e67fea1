// Lists capture devices, microphones and audio outputs, and reports hot-plug events.
//
// The first call of any operation enumerates the devices before it returns. Results are appended to the
// caller's list. Callable from any thread, including a hot-plug callback.
#pragma once
#include <qvxsdk/Device/QvxDevice.h>
#include <qvxsdk/Device/QvxDeviceInfo.h>
#include <qvxsdk/QvxResult.h>

namespace QVXSDK::Device::Manager {

// Called on one SDK thread, one at a time, in order of registration. It may query this class, but not
// register or deregister. The id is valid during the call.
using QvxHotplugCallback = void (*)(QvxDeviceType type, QvxDeviceEvent event, const char* deviceId,
                                    void* user);

class QVXSDK_API QvxDeviceManager {
public:
    // Devices that are already present are not announced: list them first. Returns FAILED for a null
    // callback.
    static int registerHotplugCallback(QvxHotplugCallback callback, void* user);
    static void deregisterHotplugCallback(int registrationId);

    static void getVideoSourceDeviceList(QvxList<QvxVideoSourceDevice>& devices);
    static void getAudioSourceDeviceList(QvxList<QvxAudioSourceDevice>& devices);
    static void getAudioSinkDeviceList(QvxList<QvxAudioSinkDevice>& devices);
    static void getSerialDeviceList(QvxList<QvxSerialDevice>& devices); // this SDK lists none

    // Return DEVICE_NOT_FOUND and leave the record unchanged for an unknown id.
    static QvxResult getVideoSourceDevice(const char* deviceId, QvxVideoSourceDevice& device);
    static QvxResult getAudioSourceDevice(const char* deviceId, QvxAudioSourceDevice& device);
    static QvxResult getAudioSinkDevice(const char* deviceId, QvxAudioSinkDevice& device);
    static QvxResult getSerialDevice(const char* deviceId, QvxSerialDevice& device);

    static QvxResult getUSBDeviceInfo(const char* deviceId, QvxDeviceType type, QvxUSBDeviceInfo& info);
    static QvxResult getUSBDeviceInfo(const char* deviceId, QvxDeviceType type, QvxUSBDeviceInfoSimple& info);
    static QvxResult getPCIDeviceInfo(const char* deviceId, QvxDeviceType type, QvxPCIDeviceInfo& info);
    static QvxResult getPCIDeviceInfo(const char* deviceId, QvxDeviceType type, QvxPCIDeviceInfoSimple& info);
    static QvxResult getThunderboltDeviceInfo(const char* deviceId, QvxDeviceType type,
                                              QvxThunderboltDeviceInfo& info);
    // Whether the device can be opened now, or another program has it.
    static QvxResult isDeviceAvailable(const char* deviceId, QvxDeviceType type, bool& available);
};

} // namespace QVXSDK::Device::Manager
