#include "qvxsdk/Device/Availability.h"
#include "platform/devices/capture.h"

namespace QVXSDK::Device {

// Takes the control of the maker's devices, which does not exist yet.
QvxResult askDevice(const QvxDevice&, bool&)
{
    return NOT_SUPPORTED;
}

QvxResult probeDevice(const QvxDevice& device, bool& available)
{
    if (device.mType != DEVICE_TYPE_VIDEO_SOURCE) { // the sound server shares microphones
        available = true;
        return SUCCESS;
    }
    if (const QvxResult result = askDevice(device, available); result != NOT_SUPPORTED) return result;
    const auto node = vc::devices::findCaptureNode(device.mPath.getString());
    if (!node) return DEVICE_NOT_FOUND;
    available = vc::devices::tryToStart(*node) == vc::devices::Start::Works;
    return SUCCESS;
}

} // namespace QVXSDK::Device
