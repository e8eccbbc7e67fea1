// Describes what one attached device can do: its product's group of the capability table (deviceInfo.ini),
// with the rule for products that have several ports applied. Records are immutable and shared between
// threads.
//
//     if (const auto info = DeviceManager::singleton()->getDeviceInfoController(id, true))
//         offerFillModes(info->flag("SupportFillMode"));
#pragma once
#include <QList>
#include <QMap>
#include <QVariant>
#include <memory>

struct DeviceInfoController {
    // `values` are the keys of the group. `deviceName` tells the ports of a product apart.
    DeviceInfoController(const QString& groupName, const QVariantMap& values, const QString& deviceName,
                         const QString& devicePath = {});

    // Any key of the group. A missing key is false or `fallback`.
    bool flag(const QString& key) const { return mapValue.value(key).toBool(); }
    QString text(const QString& key, const QString& fallback = {}) const
    {
        return mapValue.value(key, fallback).toString();
    }

    QVariantMap mapValue;
    QString strGroupName; // empty when no group matches the product
    QString strDevicePath;
    QList<int> listSupportFunction; // feature ids, in descending order

    // An ordinary webcam has the product name "Unknown" and an empty strApDeviceName.
    QString strProductName = text("ProductName", "Unknown");
    QString strProductType = text("ProductType", "Unknown");
    QString strUpgradeId = text("UpgradeId", "0");
    QString strDeviceTabName = text("DeviceTabName", "Unknown");
    QString strUiDeviceName = text("Ui_DeviceName", "Unknown");
    QString strApDeviceName = text("ApDeviceName");
    QString strDirection = text("Direction", "Center");
    QString strPort1 = text("Port1"); // part of the display name of the product's first port
    QString strPipToolBarType = text("SupportPipToolBarType");        // "TK208", "VRR", "SourceRec" or empty
    int nDefaultFormat = mapValue.value("DefaultFormat", -1).toInt(); // a QvxVideoFormat, or -1

    bool bIsCaptureCard = text("IconType") == "CaptureCard";
    bool bVrrToolBar = strPipToolBarType == "VRR";
    bool bSourceRecToolBar = strPipToolBarType == "SourceRec";
    bool bSupportRegion = flag("SupportDevice_China") || flag("SupportDevice_Global");
    bool bSupportVTuberMode = flag("SupportVTuberMode");
    bool bFixResolutionBySource = flag("FixResolutionBySource");
    bool bFixResolutionBySourceTK208 = flag("FixResolutionBySourceTK208");
    bool bAutoVideoFormat = flag("AutoVideoFormat");
    bool bSupportPcFree = flag("SupportPcFree");
    bool bLedPattern = flag("LedPattern");
    bool bLedIndex = flag("LedIndex");
    bool bSupportGreenLight = flag("SupportGreenLight");
    bool bSupportHotButton = flag("SupportHotButton");
    bool bSupportSetRtc = flag("SupportSetRtc");
    bool bDefaultNoiseReduce = flag("DefaultNoiseReduce");
    bool bDefaultAddAudio = flag("DefaultAddAudio");
    bool bSupportDolby = flag("SupportDolby");
    bool bDeviceSetting4K144 = flag("DeviceSetting_4K_144p");
    bool bRtkDevice = flag("RTKDevice");
    bool bSupportDeviceLevel = flag("SupportDeviceLevel");
    bool bWaitRelink = flag("WaitRelink");

    // Only the first port of a product has these two.
    bool bSupportHdrRecord = flag("SupportHdrRecord");
    bool bSupportPcmMulti = flag("SupportPcmMulti");
    bool bPcmMultiOnOtherPort = false;
};

using DeviceInfoPtr = std::shared_ptr<const DeviceInfoController>;
