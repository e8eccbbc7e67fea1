// Parsing of device ids and paths. An id is the base64 text of a key whose fields are joined by "-". The key
// of a USB device begins with its vendor and product id, that of a PCI device with its vendor, device and
// subsystem id. Ids come from the host, so any text is accepted: invalid input is treated like an id with too
// few fields, and the outputs are left unchanged.
#pragma once
#include <qvxsdk/Device/QvxDevice.h>
#include <qvxsdk/QvxResult.h>
#include <string>

namespace vc::products {
struct Product;
}

namespace QVXSDK {

// 0 or INVALID_DEVICE_KEY.
QvxResult stoiDeviceFields(const std::string& deviceId, int& vendorId, int& productId);
QvxResult stoiPCIDeviceFields(const std::string& deviceId, int& vendorId, int& pciDeviceId, int& subsystemId);
// The third field: the capture API if the key has one, else the serial number or its substitute, which may
// itself contain a "-".
QvxResult getDevicePathField(const std::string& deviceId, std::string& text);
QvxResult getDevicePathFromId(const std::string& deviceId,
                              std::string& text); // the same, from printable keys only

bool isMediaFoundationDevice(const std::string& deviceId);

// The path of an audio device is a list joined by "&&". These return INVALID_DEVICE_PATH when the part is
// missing; a path without "&&" has no parts.
QvxResult getFirstPathPart(const std::string& path, std::string& part);
QvxResult getSecondPathPart(const std::string& path, std::string& part);
QvxResult getThirdPathPart(const std::string& path, std::string& part);

namespace Device {

// The node to open for the path of a video device. 0, or PORT_OPEN_FAILED when it is not there.
QvxResult findCaptureFilter(const std::string& devicePath, std::string& node);
// Gets the "device" property for "v4l2src", "pulsesrc" or "pulsesink". Fetch a current record from the device
// manager first, because a stored path may be stale. Fails when the camera is absent or the path is invalid.
QvxResult findElementDevice(const QvxDevice& device, std::string& name);

// The record of a video device with the ids that its path holds in lower case; empty when it holds none.
QvxDevice deviceFromPath(const char* path);

// An endpoint that its driver marks as not for direct use; its audio is captured another way.
bool isNotToUseDevice(const QvxDevice& device);
// One of the maker's PCI cards, whose audio is captured with qvxdsaudiosrc.
bool hasCardAudio(const QvxDevice& device);
// The number of the maker's model, 0 for any other device.
namespace SupportedDeviceTable {
int getModelId(const QvxDevice& device);
// The device's row of the product table. Returns NOT_SUPPORTED when it has none, or INVALID_DEVICE_KEY.
QvxResult find(const QvxDevice& device, const vc::products::Product*& product);
int getModelIdByIds(QvxTransportType transport, int vendorId, int productId);
} // namespace SupportedDeviceTable
// Whether this model's JPEG frames are full-range.
bool isFullRangeJpegModel(int modelId);
int sampleRateFromCode(int code); // the codes of an HDMI signal; 0 for any other

} // namespace Device

} // namespace QVXSDK
