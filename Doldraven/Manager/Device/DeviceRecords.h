// The values that DeviceManager keeps for each attached device.
#pragma once
#include "Doldraven/Manager/Device/DeviceInfoController.h"
#include "Doldraven/Util/Settings/FillId.h"
#include <qvxsdk/Device/QvxDevice.h>

struct DeviceRecord {
    QString strId;
    QString strPath;
    QString strName;
    QString strContainerId; // shared by the functions of one physical device
    QVXSDK::Device::QvxDeviceType nType = QVXSDK::Device::DEVICE_TYPE_UNKNOWN;
    QVXSDK::Device::QvxTransportType nTransportType = QVXSDK::Device::TRANSPORT_TYPE_USB;
    quint32 nVid = 0;    // USB or PCI vendor
    quint32 nPid = 0;    // USB product or PCI device
    quint32 nSubsys = 0; // PCI only
    QString strSerialNumber;
    QString strRevision;        // the USB release number
    bool bDolbyEnabled = false; // the capture device is set to deliver Dolby audio
    DeviceInfoPtr pInfo;        // null for audio outputs
};

// A camera or the video function of a capture card.
struct VideoDeviceInfo : DeviceRecord {
    int nUsbSpeed = 0; // 3 high speed, 4 super speed, 5 above; 0 unknown or not USB
    // Empty until DeviceManager::catchDeviceTotalVersion() has finished.
    QString strFirmwareVersion;
    QString strSubFirmwareVersion;
    QString strTotalFirmwareVersion;

    bool isSuperSpeed() const { return nUsbSpeed > 3; }
};

// A microphone, the audio function of a capture card, or an audio output.
struct AudioDeviceInfo : DeviceRecord {
    QString strVidPid;        // the product key; empty when the device is neither on USB nor a PCI card
    QString strVideoDeviceId; // the video function of the same physical device, or empty
    bool bIsCaptureCard = false;
    // The card leaves the bus when its mode is switched, and its video must wait for its audio afterwards.
    bool bRelinksWithVideo = false;
    bool bSupportDolby = false;
    bool bSupportPcmMulti = false;
    bool bPcmMultiOnOtherPort = false;
    bool bIsDefault = false; // the system's default input or output
};
