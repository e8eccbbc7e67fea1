// Whether a camera or microphone can be opened now.
#pragma once
#include <qvxsdk/Device/QvxDevice.h>
#include <qvxsdk/QvxResult.h>

namespace QVXSDK::Device {

// Opens the device briefly, which can take seconds: never call it with a lock held.
QvxResult probeDevice(const QvxDevice& device, bool& available);

// Some models report their own availability. On NOT_SUPPORTED the driver decides.
QvxResult askDevice(const QvxDevice& device, bool& available);

} // namespace QVXSDK::Device
