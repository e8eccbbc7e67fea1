// Converts a device reported by GStreamer's providers into the host's record: ids, path, capabilities.
#pragma once
#include "platform/devices/hardware.h"
#include <gst/gst.h>
#include <qvxsdk/Device/QvxDevice.h>

namespace QVXSDK::Device {

using vc::devices::Hardware;

QvxDeviceType getDeviceType(GstDevice* reported); // DEVICE_TYPE_UNKNOWN for kinds that nobody lists

// Return false, with the record incomplete, for a device that is gone, is only a speaker's monitor source, or
// has no format that can be shown. They query sysfs and the sound server, so never call them with a lock
// held.
bool readDevice(GstDevice* reported, QvxVideoSourceDevice& device, Hardware& hardware);
bool readDevice(GstDevice* reported, QvxAudioSourceDevice& device, Hardware& hardware);
bool readDevice(GstDevice* reported, QvxAudioSinkDevice& device, Hardware& hardware);

// The formats of a camera.
void readCapabilities(const GstCaps* caps, QvxList<QvxVideoDeviceCapability>& capabilities);

} // namespace QVXSDK::Device
