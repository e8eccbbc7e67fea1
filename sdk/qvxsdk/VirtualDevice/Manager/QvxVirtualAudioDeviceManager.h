// The microphone that other programs record from: the records of its devices.
#pragma once
#include <qvxsdk/VirtualDevice/QvxVirtualDevice.h>

namespace QVXSDK::VirtualDevice::Manager {

class QVXSDK_API QvxVirtualAudioDeviceManager {
public:
    // Return WRONG_STATE when it is already started or stopped.
    static QvxResult startService();
    static QvxResult stopService(); // ends every device
    static QvxResult getServiceState(bool& running);

    static QvxResult createDevice(const char* deviceId, const wchar_t* name,
                                  const QvxVirtualAudioDeviceProperty& property);
    static QvxResult destroyDevice(const char* deviceId);
    static QvxResult getDevice(const char* deviceId, QvxVirtualAudioDevice& device);
    static QvxResult getDeviceList(QvxList<QvxVirtualAudioDevice>& devices); // appends
};

} // namespace QVXSDK::VirtualDevice::Manager
