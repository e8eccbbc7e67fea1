#include "qvxsdk/Device/Availability.h"
#include "qvxsdk/Device/Manager/DeviceManager.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Util/ToString.h"

namespace QVXSDK::Device::Manager {
namespace {

constexpr char logTag[] = "QvxDeviceManager";

// One call of the host, from "Enter" to "Leave".
class HostCall {
public:
    explicit HostCall(const char* name) : mName(name) { QVX_LOG_AS(mName, DEBUG, "Enter"); }
    HostCall(const char* name, const char* deviceId) : HostCall(name)
    {
        QVX_LOG_AS(mName, INFO, "Device id: %s", deviceId ? deviceId : "NULL");
    }
    HostCall(const char* name, const char* deviceId, QvxDeviceType type) : HostCall(name)
    {
        QVX_LOG_AS(mName, INFO, "Device id: %s QvxDeviceType: %s", deviceId ? deviceId : "NULL",
                   toString(type).c_str());
    }
    ~HostCall() { QVX_LOG_AS(mName, DEBUG, "Leave"); }
    HostCall(const HostCall&) = delete;

    QvxResult refuse(QvxResult result, const char* reason) const
    {
        QVX_LOG_AS(mName, ERROR, "%s", reason);
        return result;
    }

private:
    const char* const mName;
};

template <class Device>
void listDevices(const char* name, QvxList<Device>& devices)
{
    const HostCall call(name);
    for (const Device& device : DeviceManager::instance().getDevices<Device>()) {
        QVX_LOG_AS(name, DEBUG, "%s", toString(device).c_str());
        devices.pushBack(device);
    }
}

template <class Device>
QvxResult findDevice(const char* name, const char* deviceId, Device& device)
{
    const HostCall call(name, deviceId);
    if (!deviceId) return call.refuse(INVALID_PARAMETER, "Device id can not be null");
    return DeviceManager::instance().getDevice(deviceId, device);
}

// Looks up a camera or microphone; returns INVALID_PARAMETER unless it uses one of these transports.
QvxResult findOn(const HostCall& call, std::initializer_list<QvxTransportType> transports, const char* names,
                 const char* deviceId, QvxDeviceType type, Hardware& hardware)
{
    if (!deviceId) return call.refuse(INVALID_PARAMETER, "Device id is NULL");
    QvxDevice device;
    if (!DeviceManager::instance().getSource(type, deviceId, device, hardware))
        for (const QvxTransportType transport : transports)
            if (device.mTransport == transport) return SUCCESS;
    return call.refuse(INVALID_PARAMETER, names);
}

QvxResult findUSB(const HostCall& call, const char* deviceId, QvxDeviceType type, Hardware& hardware)
{
    return findOn(call, {TRANSPORT_TYPE_USB}, "Device transport type is not USB", deviceId, type, hardware);
}

QvxResult findPCI(const HostCall& call, const char* deviceId, QvxDeviceType type, Hardware& hardware)
{
    const QvxResult result = findOn(call, {TRANSPORT_TYPE_PCI, TRANSPORT_TYPE_USB},
                                    "Device transport type is not pci or usb", deviceId, type, hardware);
    if (result || type == DEVICE_TYPE_VIDEO_SOURCE) return result;
    return call.refuse(INVALID_PARAMETER, "Unsupported device type");
}

} // namespace

int QvxDeviceManager::registerHotplugCallback(QvxHotplugCallback callback, void* user)
{
    const HostCall call(__func__);
    return DeviceManager::instance().registerHotplugCallback(callback, user);
}

void QvxDeviceManager::deregisterHotplugCallback(int registrationId)
{
    const HostCall call(__func__);
    QVX_LOG(INFO, "id: %d", registrationId);
    DeviceManager::instance().deregisterHotplugCallback(registrationId);
}

void QvxDeviceManager::getVideoSourceDeviceList(QvxList<QvxVideoSourceDevice>& devices)
{
    listDevices(__func__, devices);
}
void QvxDeviceManager::getAudioSourceDeviceList(QvxList<QvxAudioSourceDevice>& devices)
{
    listDevices(__func__, devices);
}
void QvxDeviceManager::getAudioSinkDeviceList(QvxList<QvxAudioSinkDevice>& devices)
{
    listDevices(__func__, devices);
}
void QvxDeviceManager::getSerialDeviceList(QvxList<QvxSerialDevice>&)
{
    const HostCall call(__func__);
}

QvxResult QvxDeviceManager::getVideoSourceDevice(const char* deviceId, QvxVideoSourceDevice& device)
{
    return findDevice(__func__, deviceId, device);
}
QvxResult QvxDeviceManager::getAudioSourceDevice(const char* deviceId, QvxAudioSourceDevice& device)
{
    return findDevice(__func__, deviceId, device);
}
QvxResult QvxDeviceManager::getAudioSinkDevice(const char* deviceId, QvxAudioSinkDevice& device)
{
    return findDevice(__func__, deviceId, device);
}
QvxResult QvxDeviceManager::getSerialDevice(const char* deviceId, QvxSerialDevice&)
{
    const HostCall call(__func__, deviceId);
    return deviceId ? DEVICE_NOT_FOUND : call.refuse(INVALID_PARAMETER, "Device id can not be null");
}

QvxResult QvxDeviceManager::getUSBDeviceInfo(const char* deviceId, QvxDeviceType type, QvxUSBDeviceInfo& info)
{
    const HostCall call(__func__, deviceId, type);
    Hardware hardware;
    if (const QvxResult result = findUSB(call, deviceId, type, hardware)) return result;
    const vc::devices::UsbFacts facts = usbFacts(hardware);
    info.vendorId = hardware.vendor;
    info.productId = hardware.product;
    info.speed = facts.speed;
    info.serialNumber.setString(hardware.unique.c_str());
    if (!facts.release.empty()) info.version.setString(facts.release.c_str());
    return SUCCESS;
}

QvxResult QvxDeviceManager::getUSBDeviceInfo(const char* deviceId, QvxDeviceType type,
                                             QvxUSBDeviceInfoSimple& info)
{
    const HostCall call(__func__, deviceId, type);
    Hardware hardware;
    if (const QvxResult result = findUSB(call, deviceId, type, hardware)) return result;
    info.vendorId = hardware.vendor;
    info.productId = hardware.product;
    info.serialNumber.setString(hardware.unique.c_str());
    return SUCCESS;
}

QvxResult QvxDeviceManager::getPCIDeviceInfo(const char* deviceId, QvxDeviceType type, QvxPCIDeviceInfo& info)
{
    const HostCall call(__func__, deviceId, type);
    Hardware hardware;
    if (const QvxResult result = findPCI(call, deviceId, type, hardware)) return result;
    const vc::devices::PciLink link = pciLink(hardware);
    info = {.vendorId = hardware.vendor,
            .deviceId = hardware.product,
            .subsystemId = static_cast<int>(hardware.subsystem),
            .currentLinkSpeed = link.speed,
            .currentLinkWidth = link.width,
            .maxLinkSpeed = link.maxSpeed,
            .maxLinkWidth = link.maxWidth};
    return SUCCESS;
}

QvxResult QvxDeviceManager::getPCIDeviceInfo(const char* deviceId, QvxDeviceType type,
                                             QvxPCIDeviceInfoSimple& info)
{
    const HostCall call(__func__, deviceId, type);
    Hardware hardware;
    if (const QvxResult result = findPCI(call, deviceId, type, hardware)) return result;
    info = {hardware.vendor, hardware.product, static_cast<int>(hardware.subsystem)};
    return SUCCESS;
}

// The system shows Thunderbolt devices as PCI or USB devices.
QvxResult QvxDeviceManager::getThunderboltDeviceInfo(const char* deviceId, QvxDeviceType type,
                                                     QvxThunderboltDeviceInfo&)
{
    const HostCall call(__func__, deviceId, type);
    Hardware hardware;
    return findOn(call, {}, "Device transport type is not thunderbolt", deviceId, type, hardware);
}

QvxResult QvxDeviceManager::isDeviceAvailable(const char* deviceId, QvxDeviceType type, bool& available)
{
    const HostCall call(__func__, deviceId, type);
    if (!deviceId) return call.refuse(INVALID_PARAMETER, "Device id is NULL");
    QvxDevice device;
    Hardware hardware;
    QvxResult result = DeviceManager::instance().getSource(type, deviceId, device, hardware);
    if (!result) result = probeDevice(device, available);
    QVX_LOG(DEBUG, "Result %d available %s", result, available ? "TRUE" : "FALSE");
    return result;
}

} // namespace QVXSDK::Device::Manager
