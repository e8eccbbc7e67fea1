#include "Doldraven/Manager/Device/DeviceArrival.h"
#include "Doldraven/Manager/Device/CapabilityTable.h"
#include "Doldraven/Manager/SdkText.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "filters/virtualcamera.h"
#include "platform/devices/sound.h"
#include "platform/products/products.h"
#include "ui/AutoLogger.h"
#include "ui/SettingsGroup.h"
#include <QDateTime>
#include <qvxsdk/Device/Controller/QvxQVXDeviceController.h>
#include <qvxsdk/Device/Manager/QvxDeviceManager.h>

using namespace QVXSDK;
using namespace QVXSDK::Device;
using Manager::QvxDeviceManager;

namespace DeviceArrival {
namespace {

constexpr int idleLed = 2;
constexpr int idleLedPattern = 1;

template <class Record>
Record describe(const QvxDevice& device)
{
    return {{.strId = toQString(device.mId),
             .strPath = toQString(device.mPath),
             .strName = toQString(device.mDisplayName),
             .strContainerId = toQString(device.mContainerId),
             .nType = device.mType,
             .nTransportType = device.mTransport}};
}

// A failed query leaves the numbers at 0; the device is listed all the same.
QvxUSBDeviceInfo readUsbIds(const QvxDevice& device, DeviceRecord& record)
{
    QvxUSBDeviceInfo usb;
    if (QvxDeviceManager::getUSBDeviceInfo(device.mId.getString(), device.mType, usb) != SUCCESS) return {};
    record.nVid = usb.vendorId;
    record.nPid = usb.productId;
    record.strSerialNumber = toQString(usb.serialNumber);
    record.strRevision = toQString(usb.version);
    return usb;
}

VideoDeviceInfo describeVideo(const QvxVideoSourceDevice& device, const CapabilityTable& table)
{
    auto info = describe<VideoDeviceInfo>(device);
    if (device.mTransport != TRANSPORT_TYPE_PCI) {
        info.nUsbSpeed = readUsbIds(device, info).speed;
    } else if (QvxPCIDeviceInfoSimple pci;
               QvxDeviceManager::getPCIDeviceInfo(device.mId.getString(), device.mType, pci) == SUCCESS) {
        std::tie(info.nVid, info.nPid, info.nSubsys) = std::tie(pci.vendorId, pci.deviceId, pci.subsystemId);
    }
    info.pInfo = table.record(CapabilityTable::productKey(info), info.strName, info.strPath);
    return info;
}

// The application's virtual camera and microphone are outputs; as sources they would feed back. A
// v4l2loopback device may have the name that the user has given to the camera.
bool isOwnDevice(const DeviceRecord& device)
{
    const std::string cameraName = GlobalSettingController::getInstance()->getVirtualCamName().toStdString();
    return device.strName.contains("Vireocast") || device.strPath.startsWith("pipewire:vireocast") ||
           (device.strPath.startsWith("/dev/") &&
            device.strName == QString::fromStdString(vc::virtualcamera::loopbackLabel(cameraName)));
}

bool startsSlowly(const DeviceRecord& device)
{
    const vc::products::Product* const product = vc::products::findUsb(device.nVid, device.nPid);
    return product && product->model == vc::products::TK208;
}

// A device that cannot be asked or switched is used in the mode that it has.
Outcome align4K144(const QString& id, DeviceController::VendorController& vendor, bool maySwitch)
{
    const bool wanted =
        SettingsGroup("DeviceSetting/Video/DeviceSetting_Mjpg4K144").child(id).get("OnOff", true);
    bool current = false;
    QvxResult result = vendor.get4K144(current);
    if (result == SUCCESS && current != wanted) {
        if (!maySwitch) return Outcome::Postponed;
        result = vendor.set4K144(wanted);
        if (result == SUCCESS) return Outcome::Switched;
    }
    if (result != SUCCESS) UI_LOG(Error) << "Cannot align the 4K144 mode, result =" << result;
    return Outcome::Ready;
}

// On a slow link such a device shows green, which warns the user and must stay.
bool takesIdleLed(const VideoDeviceInfo& info)
{
    return info.pInfo->bLedIndex && (!info.pInfo->bSupportGreenLight || info.isSuperSpeed());
}

void setClock(DeviceController::VendorController& vendor)
{
    const QDateTime now = QDateTime::currentDateTime();
    const QDate date = now.date();
    const QTime time = now.time();
    const QvxResult result = vendor.setRTCDateTime(
        {date.year() - 1900, date.month(), date.day(), time.hour(), time.minute(), time.second()});
    if (result != SUCCESS) UI_LOG(Error) << "Failed to set RTC. result =" << result;
}

void setUp(VideoDeviceInfo& info, DeviceController& controller)
{
    DeviceController::VendorController& vendor = *controller.vendorController();
    if (info.pInfo->bSupportDolby && info.nTransportType == TRANSPORT_TYPE_USB) {
        bool enabled = true;
        info.bDolbyEnabled = vendor.getDolbyDevice(enabled) != SUCCESS || enabled;
    }
    if (takesIdleLed(info)) controller.setLed(idleLed);
    if (info.pInfo->bSupportHotButton) {
        controller.setAppControl(true);
        controller.setLedPattern(idleLedPattern);
    }
    if (info.pInfo->bSupportSetRtc) setClock(vendor);
    DeviceController::StateInfo state;
    controller.refreshSourceStateInfo(state);
}

template <class Device>
QStringList idsOf(void (*list)(QvxList<Device>&))
{
    QvxList<Device> devices;
    list(devices);
    QStringList ids;
    for (const Device& device : devices) ids.append(toQString(device.mId));
    return ids;
}

} // namespace

QStringList attachedIds(QvxDeviceType type)
{
    if (type == DEVICE_TYPE_VIDEO_SOURCE) return idsOf(QvxDeviceManager::getVideoSourceDeviceList);
    if (type == DEVICE_TYPE_AUDIO_SOURCE) return idsOf(QvxDeviceManager::getAudioSourceDeviceList);
    return idsOf(QvxDeviceManager::getAudioSinkDeviceList);
}

Video prepareVideo(const QString& id, const CapabilityTable& table, const Options& options)
{
    QvxVideoSourceDevice device;
    if (QvxDeviceManager::getVideoSourceDevice(qUtf8Printable(id), device) != SUCCESS) return {};
    VideoDeviceInfo info = describeVideo(device, table);
    if (isOwnDevice(info)) return {};
    if (options.mayBeParked && startsSlowly(info)) return {Outcome::Parked, {info}};

    const DeviceControllerPtr controller = DeviceController::open(device, info.pInfo);
    DeviceController::VendorController* const vendor = controller->vendorController();
    Outcome outcome = Outcome::Ready;
    if (!vendor && options.mayBeRetried && startsSlowly(info))
        outcome = Outcome::Parked;
    else if (vendor && info.pInfo && info.pInfo->bDeviceSetting4K144 && options.check4K144)
        outcome = align4K144(id, *vendor, options.maySwitchMode);
    if (outcome != Outcome::Ready) {
        controller->close();
        return {outcome, {info}};
    }
    if (vendor && info.pInfo) setUp(info, *controller);
    return {outcome, {info, controller}};
}

Audio describeAudio(QvxDeviceType type, const QString& id, const Options& options)
{
    if (type == DEVICE_TYPE_AUDIO_SINK) {
        QvxAudioSinkDevice sink;
        if (QvxDeviceManager::getAudioSinkDevice(qUtf8Printable(id), sink) != SUCCESS) return {};
        return {Outcome::Ready, describe<AudioDeviceInfo>(sink)};
    }
    QvxAudioSourceDevice source;
    if (QvxDeviceManager::getAudioSourceDevice(qUtf8Printable(id), source) != SUCCESS) return {};
    auto info = describe<AudioDeviceInfo>(source);
    if (isOwnDevice(info)) return {};
    if (source.mTransport == TRANSPORT_TYPE_USB) readUsbIds(source, info);
    return {options.mayBeParked && startsSlowly(info) ? Outcome::Parked : Outcome::Ready, info};
}

DefaultEndpoints defaultEndpoints()
{
    auto& server = vc::devices::SoundServer::instance();
    const auto output = server.defaultOutput();
    return {QString::fromStdString(server.defaultInput().value_or("")),
            output ? QString::fromStdString(output->name) : QString()};
}

void handBack(const VideoDeviceInfo& info, DeviceController& controller)
{
    if (!info.pInfo) return;
    if (info.pInfo->bSupportHotButton)
        controller.setAppControl(false);
    else if (takesIdleLed(info))
        controller.setLed(idleLed);
}

} // namespace DeviceArrival
