// From a device as GStreamer's providers report it to the record that hosts see: ids, path, capabilities.
#pragma once
#include "platform/devices/hardware.h"
#include <gst/gst.h>
#include <qvxsdk/Device/QvxDevice.h>

namespace QVXSDK::Device {

using vc::devices::Hardware;

QvxDeviceType getDeviceType(GstDevice* reported); // DEVICE_TYPE_UNKNOWN for kinds that nobody lists

// False, and the record half written, for a device that is not listed: it has gone, or is only the monitor of
// a loudspeaker. Asks sysfs and the sound server, so never with a lock held.
bool readDevice(GstDevice* reported, QvxVideoSourceDevice& device, Hardware& hardware);
bool readDevice(GstDevice* reported, QvxAudioSourceDevice& device, Hardware& hardware);
bool readDevice(GstDevice* reported, QvxAudioSinkDevice& device, Hardware& hardware);

// The formats of a camera.
void readCapabilities(const GstCaps* caps, QvxList<QvxVideoDeviceCapability>& capabilities);

} // namespace QVXSDK::Device
