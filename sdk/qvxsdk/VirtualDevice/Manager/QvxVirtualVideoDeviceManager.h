// The camera that other programs open: its service, its devices and what their clients do.
#pragma once
#include <qvxsdk/VirtualDevice/QvxVirtualDevice.h>

namespace QVXSDK::VirtualDevice::Manager {

// Called in order on one thread of the SDK, and may use the manager. The message may be null.
using QvxVirtualDeviceEventCallback = void (*)(const char* deviceId, QvxVirtualDeviceEvent event,
                                               const QvxVirtualDeviceEventMessage* message, void* user);

class QVXSDK_API QvxVirtualVideoDeviceManager {
public:
    // Return WRONG_STATE when it is already started or stopped.
    static QvxResult startService(const char* reserved);
    static QvxResult stopService(); // ends every device
    static QvxResult getServiceState(bool& running);

    static QvxResult createDevice(const char* deviceId, const char* name,
                                  const QvxVirtualVideoDeviceProperty& property);
    static QvxResult destroyDevice(const char* deviceId);
    static QvxResult getDevice(const char* deviceId, QvxVirtualVideoDevice& device);
    static QvxResult getDeviceList(QvxList<QvxVirtualVideoDevice>& devices); // appends
    // What the client asked for last.
    static QvxResult getCurrentFormat(const char* deviceId, QvxVideoFormat& format, QvxResolution& size,
                                      QvxFrameRate& rate);

    static int registerDeviceEventCallback(QvxVirtualDeviceEventCallback callback, void* user);
    // No further calls follow. Waits for a running call, unless called from it.
    static void deregisterDeviceEventCallback(int registrationId);
};

} // namespace QVXSDK::VirtualDevice::Manager
