// Capture devices, audio outputs and serial devices as the device manager describes them.
#pragma once
#include <qvxsdk/QvxFormat.h>
#include <qvxsdk/QvxFrameRate.h>
#include <qvxsdk/QvxList.h>
#include <qvxsdk/QvxResolution.h>
#include <qvxsdk/QvxString.h>

namespace QVXSDK::Device {

enum QvxDeviceType : int {
    DEVICE_TYPE_UNKNOWN = 0,
    DEVICE_TYPE_VIDEO_SOURCE = 1,
    DEVICE_TYPE_AUDIO_SOURCE = 2,
    DEVICE_TYPE_AUDIO_SINK = 3,
};

enum QvxDeviceEvent : int {
    DEVICE_EVENT_ARRIVED = 0,
    DEVICE_EVENT_REMOVED = 1,
};

enum QvxTransportType : int {
    TRANSPORT_TYPE_UNKNOWN = 0,
    TRANSPORT_TYPE_USB = 1,
    TRANSPORT_TYPE_THUNDERBOLT = 2,
    TRANSPORT_TYPE_VIRTUAL = 3,
    TRANSPORT_TYPE_PCI = 4,
};

struct QVXSDK_API QvxDevice {
    QvxDeviceType mType = DEVICE_TYPE_UNKNOWN;
    QvxString mContainerId; // shared by the interfaces of one physical device
    QvxString mId;          // opaque; hand it back as it is
    QvxString mDisplayName;
    QvxString mPath;
    QvxTransportType mTransport = TRANSPORT_TYPE_UNKNOWN;
    bool mBuiltIn = false;
    bool mIsDefault = false; // the system's default audio output
};

struct QVXSDK_API QvxVideoDeviceFrameRate { // equal, or the bounds of a range
    QvxFrameRate mMin;
    QvxFrameRate mMax;
};

struct QVXSDK_API QvxVideoDeviceCapability {
    QvxVideoFormat mFormat = VIDEO_FORMAT_UNKNOWN;
    QvxResolution mResolution;
    QvxList<QvxVideoDeviceFrameRate> mFrameRates;
};

struct QVXSDK_API QvxAudioDeviceCapability {
    QvxAudioFormat mFormat = AUDIO_FORMAT_UNKNOWN;
    int mSampleRate = 0;    // Hz
    QvxList<int> mChannels; // the channel counts at that rate
};

struct QVXSDK_API QvxVideoSourceDevice : QvxDevice {
    QvxList<QvxVideoDeviceCapability> mCapabilities;
};

struct QVXSDK_API QvxEmptyVideoSourceDevice : QvxVideoSourceDevice {};

struct QVXSDK_API QvxAudioSourceDevice : QvxDevice {
    QvxList<QvxAudioDeviceCapability> mCapabilities;
};

struct QVXSDK_API QvxAudioSinkDevice : QvxDevice {
    QvxList<QvxAudioDeviceCapability> mCapabilities;
};

struct QVXSDK_API QvxSerialDevice : QvxDevice {};

} // namespace QVXSDK::Device
