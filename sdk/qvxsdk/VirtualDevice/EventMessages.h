// The concrete messages of the virtual camera's events.
#pragma once
#include <qvxsdk/VirtualDevice/QvxVirtualDevice.h>

namespace QVXSDK::VirtualDevice {

struct CameraFormat {
    QvxVideoFormat format = VIDEO_FORMAT_YUY2;
    QvxResolution resolution;
    QvxFrameRate frameRate;
};

struct VirtualDeviceClientConnectEventMessage final : QvxVirtualDeviceEventMessage {
    VirtualDeviceClientConnectEventMessage(int processId, std::string processName)
        : QvxVirtualDeviceEventMessage(CLIENT_CONNECT), mProcessId(processId),
          mProcessName(std::move(processName))
    {
    }
    QvxVirtualDeviceEventMessage* clone() const override { return new auto(*this); }

    const int mProcessId;
    const std::string mProcessName;
};

struct VirtualDeviceVideoFormatChangeEventMessage final : QvxVirtualDeviceEventMessage {
    explicit VirtualDeviceVideoFormatChangeEventMessage(const CameraFormat& format)
        : QvxVirtualDeviceEventMessage(VIDEO_FORMAT_CHANGE), mFormat(format)
    {
    }
    QvxVirtualDeviceEventMessage* clone() const override { return new auto(*this); }

    const CameraFormat mFormat;
};

} // namespace QVXSDK::VirtualDevice
