// What the id and the path of a device tell. The id is the base64 text of a key whose fields are joined by
// "-"; the key of a USB device begins with its vendor and product id, that of a PCI device with its vendor,
// device and subsystem id. Ids come back from the host, so every reader copes with any text: it answers like
// for an id with too few fields, and leaves its outputs as they were.
#pragma once
#include <qvxsdk/Device/QvxDevice.h>
#include <string>

namespace QVXSDK {

// 0 or INVALID_DEVICE_KEY.
int stoiDeviceFields(const std::string& deviceId, int& vendorId, int& productId);
int stoiPCIDeviceFields(const std::string& deviceId, int& vendorId, int& pciDeviceId, int& subsystemId);
// The third field: the name of the capture interface where the key has one, else the serial number or what
// stands for it, which may itself hold a "-".
int getDevicePathField(const std::string& deviceId, std::string& text);
int getDevicePathFromId(const std::string& deviceId, std::string& text); // the same, from printable keys only

bool isMediaFoundationDevice(const std::string& deviceId);

// The path of an audio device is a list joined by "&&". 0, or INVALID_DEVICE_PATH when it has no such part;
// a path without "&&" is no list and has no first part either.
int getFirstPathPart(const std::string& path, std::string& part);
int getSecondPathPart(const std::string& path, std::string& part);
int getThirdPathPart(const std::string& path, std::string& part);

namespace Device {

// The node to open for the path of a video device. 0, or PORT_OPEN_FAILED when it is not there.
int findCaptureFilter(const std::string& devicePath, std::string& node);
// What "v4l2src", "pulsesrc" or "pulsesink" takes as its property "device". Ask the device manager for the
// record first: a path that was stored may name what the device was called last time. 0, or a negative code
// when the camera is not there or the path is none.
int findElementDevice(const QvxDevice& device, std::string& name);

// An endpoint that its driver asks programs to leave alone; its sound comes another way.
bool isNotToUseDevice(const QvxDevice& device);
// The number of the maker's model, 0 for any other device.
namespace SupportedDeviceTable {
int getModelId(const QvxDevice& device);
int getModelIdByIds(QvxTransportType transport, int vendorId, int productId);
} // namespace SupportedDeviceTable
// Whether the JPEG pictures of a model of the maker's use the full range.
bool isFullRangeJpegModel(int modelId);
int sampleRateFromCode(int code); // the codes of an HDMI signal; 0 for any other

} // namespace Device

} // namespace QVXSDK
