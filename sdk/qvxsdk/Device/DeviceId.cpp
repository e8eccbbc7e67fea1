#include "qvxsdk/Device/DeviceId.h"
#include "platform/devices/capture.h"
#include "platform/products/products.h"
#include "platform/text/text.h"
#include "qvxsdk/Util/Text.h"
#include <cerrno>
#include <climits>
#include <cstdlib>
#include <optional>
#include <qvxsdk/QvxResult.h>
#include <stdexcept>

namespace QVXSDK {
namespace {

std::string decodeKey(const std::string& deviceId)
{
    try {
        return base64Decode(deviceId);
    } catch (const std::invalid_argument&) {
        return {};
    }
}

std::optional<int> readNumber(const std::string& field)
{
    char* end = nullptr;
    errno = 0;
    const long value = std::strtol(field.c_str(), &end, 10);
    if (end == field.c_str() || errno || value < INT_MIN || value > INT_MAX) return std::nullopt;
    return static_cast<int>(value);
}

template <size_t Count>
QvxResult readNumbers(const std::string& deviceId, int* const (&outputs)[Count])
{
    const auto fields = vc::text::split(decodeKey(deviceId), "-");
    if (fields.size() < Count) return INVALID_DEVICE_KEY;
    int values[Count];
    for (size_t i = 0; i < Count; ++i) {
        const auto value = readNumber(fields[i]);
        if (!value) return INVALID_DEVICE_KEY;
        values[i] = *value;
    }
    for (size_t i = 0; i < Count; ++i) *outputs[i] = values[i];
    return SUCCESS;
}

QvxResult readThirdField(const std::string& key, std::string& text)
{
    size_t at = key.find_first_not_of('-');
    for (int skipped = 0; skipped < 2 && at != key.npos; ++skipped)
        at = key.find_first_not_of('-', key.find('-', at));
    if (at == key.npos) return INVALID_DEVICE_KEY;
    // A serial number may hold the separator; only "-&&" ends the field.
    text = key.substr(at, key.find("-&&", at) - at);
    return SUCCESS;
}

QvxResult readPathPart(const std::string& path, size_t index, size_t needed, std::string& part)
{
    const auto parts = vc::text::split(path, "&&");
    if (parts.size() < needed) return INVALID_DEVICE_PATH;
    part = parts[index];
    return SUCCESS;
}

} // namespace

QvxResult stoiDeviceFields(const std::string& deviceId, int& vendorId, int& productId)
{
    return readNumbers(deviceId, {&vendorId, &productId});
}

QvxResult stoiPCIDeviceFields(const std::string& deviceId, int& vendorId, int& pciDeviceId, int& subsystemId)
{
    return readNumbers(deviceId, {&vendorId, &pciDeviceId, &subsystemId});
}

QvxResult getDevicePathField(const std::string& deviceId, std::string& text)
{
    return readThirdField(decodeKey(deviceId), text);
}

QvxResult getDevicePathFromId(const std::string& deviceId, std::string& text)
{
    const std::string key = decodeKey(deviceId);
    return isPrintableText(key) ? readThirdField(key, text) : INVALID_DEVICE_KEY;
}

bool isMediaFoundationDevice(const std::string& deviceId)
{
    const auto fields = vc::text::split(decodeKey(deviceId), "-");
    return fields.size() >= 3 && fields[2] == "mediafoundation";
}

QvxResult getFirstPathPart(const std::string& path, std::string& part)
{
    return readPathPart(path, 0, 2, part);
}
QvxResult getSecondPathPart(const std::string& path, std::string& part)
{
    return readPathPart(path, 1, 2, part);
}
QvxResult getThirdPathPart(const std::string& path, std::string& part)
{
    return readPathPart(path, 2, 3, part);
}

namespace Device {

QvxResult findCaptureFilter(const std::string& devicePath, std::string& node)
{
    const auto found = vc::devices::findCaptureNode(devicePath);
    if (!found) return PORT_OPEN_FAILED;
    node = *found;
    return SUCCESS;
}

QvxResult findElementDevice(const QvxDevice& device, std::string& name)
{
    const std::string path = device.mPath.getString();
    if (device.mType == DEVICE_TYPE_VIDEO_SOURCE) return findCaptureFilter(path, name);
    if (device.mType == DEVICE_TYPE_AUDIO_SOURCE) return getSecondPathPart(path, name);
    if (path.empty()) return INVALID_DEVICE_PATH;
    name = path;
    return SUCCESS;
}

bool isNotToUseDevice(const QvxDevice& device)
{
    return std::string_view(device.mDisplayName.getString()).starts_with("Not To Use (");
}

bool hasCardAudio(const QvxDevice& device)
{
    if (device.mTransport != TRANSPORT_TYPE_PCI) return false;
    const int model = SupportedDeviceTable::getModelId(device);
    return model == vc::products::TK417D || model == vc::products::TK439;
}

int SupportedDeviceTable::getModelIdByIds(QvxTransportType transport, int vendorId, int productId)
{
    if (transport != TRANSPORT_TYPE_USB && transport != TRANSPORT_TYPE_THUNDERBOLT) return 0;
    const vc::products::Product* product = vc::products::findUsb(vendorId, productId);
    return product ? product->model : 0;
}

QvxResult SupportedDeviceTable::find(const QvxDevice& device, const vc::products::Product*& product)
{
    const std::string id = device.mId.getString();
    int vendor = 0, number = 0, subsystem = 0;
    if (device.mTransport == TRANSPORT_TYPE_PCI) {
        if (stoiPCIDeviceFields(id, vendor, number, subsystem)) return INVALID_DEVICE_KEY;
        product = vc::products::findPci(vendor, number, static_cast<std::uint32_t>(subsystem));
    } else if (device.mTransport == TRANSPORT_TYPE_USB || device.mTransport == TRANSPORT_TYPE_THUNDERBOLT) {
        if (stoiDeviceFields(id, vendor, number)) return INVALID_DEVICE_KEY;
        product = vc::products::findUsb(vendor, number);
    } else {
        return NOT_SUPPORTED;
    }
    return product ? SUCCESS : NOT_SUPPORTED;
}

int SupportedDeviceTable::getModelId(const QvxDevice& device)
{
    const vc::products::Product* product = nullptr;
    return find(device, product) ? 0 : product->model;
}

QvxDevice deviceFromPath(const char* path)
{
    const std::string text = path ? path : "";
    const auto numberAfter = [&text](std::string_view label) -> std::string {
        const size_t at = text.find(label);
        return at == text.npos ? ""
                               : std::to_string(std::strtoul(text.c_str() + at + label.size(), nullptr, 16));
    };
    const bool usb = text.find("usb#") != text.npos;
    const std::string vendor = numberAfter(usb ? "vid_" : "ven_"),
                      product = numberAfter(usb ? "pid_" : "dev_");
    if ((!usb && text.find("pci#") == text.npos) || vendor.empty() || product.empty()) return {};

    std::string key = vendor + "-" + product;
    if (const std::string subsystem = numberAfter("subsys_"); !usb && !subsystem.empty())
        key += "-" + subsystem;
    QvxDevice device;
    device.mType = DEVICE_TYPE_VIDEO_SOURCE;
    device.mTransport = usb ? TRANSPORT_TYPE_USB : TRANSPORT_TYPE_PCI;
    device.mId.setString(base64Encode(key).c_str());
    device.mPath.setString(path);
    return device;
}

bool isFullRangeJpegModel(int modelId)
{
    for (const int model : {4, 8, 13, 14, 17, 18, 21, 23})
        if (model == modelId) return true;
    return false;
}

int sampleRateFromCode(int code)
{
    return code == 1 ? 32000 : code == 2 ? 44100 : code == 3 ? 48000 : 0;
}

} // namespace Device

} // namespace QVXSDK
