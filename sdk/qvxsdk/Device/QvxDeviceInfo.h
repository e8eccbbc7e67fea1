// How a device is connected. The SDK fills the fields it can determine and leaves the rest.
#pragma once
#include <qvxsdk/QvxString.h>

namespace QVXSDK::Device {

struct QVXSDK_API QvxUSBDeviceInfo {
    int vendorId = 0;
    int productId = 0;
    int speed = 0; // 2 full, 3 high, 4 super, 5 super plus and above; 0 unknown
    QvxString serialNumber;
    QvxString version; // the device's release
};

struct QVXSDK_API QvxUSBDeviceInfoSimple {
    int vendorId = 0;
    int productId = 0;
    QvxString serialNumber;
};

// For a USB camera: its USB ids and the link of its USB controller.
struct QVXSDK_API QvxPCIDeviceInfo {
    int vendorId = 0;
    int deviceId = 0;
    int subsystemId = 0;
    int currentLinkSpeed = 0;
    int currentLinkWidth = 0;
    int maxLinkSpeed = 0;
    int maxLinkWidth = 0;
};

struct QVXSDK_API QvxPCIDeviceInfoSimple {
    int vendorId = 0;
    int deviceId = 0;
    int subsystemId = 0;
};

struct QVXSDK_API QvxThunderboltDeviceInfo {
    int vendorId = 0;
    int productId = 0;
};

} // namespace QVXSDK::Device
