// Whether a camera or microphone can be opened now.
#pragma once
#include <qvxsdk/Device/QvxDevice.h>
#include <qvxsdk/QvxResult.h>

namespace QVXSDK::Device {

// Opens the device for a moment, which can take seconds: never with a lock held.
QvxResult probeDevice(const QvxDevice& device, bool& available);

// Some models know better than their driver whether they are free. NOT_SUPPORTED: the driver decides.
QvxResult askDevice(const QvxDevice& device, bool& available);

} // namespace QVXSDK::Device
