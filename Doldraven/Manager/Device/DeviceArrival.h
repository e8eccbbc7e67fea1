// Looks at a device that has just arrived and prepares it for use. Everything here blocks, and belongs on a
// worker.
#pragma once
#include "Doldraven/Manager/Device/DeviceRegistry.h"

namespace DeviceArrival {

struct Options {
    bool mayBeParked = false;   // a hot-plug event, and the first look at the device
    bool mayBeRetried = false;  // a device that does not answer gets another look
    bool check4K144 = true;     // false for a device that returns from its own switch
    bool maySwitchMode = false; // else a device in the wrong mode is postponed
};

enum class Outcome {
    Gone, // or it is the application's own virtual camera or microphone
    Ready,
    Parked,    // this model announces itself before it can be opened
    Postponed, // it is in the wrong 4K144 mode
    Switched,  // its mode was switched, so it leaves the bus and returns
};

struct Video {
    Outcome outcome = Outcome::Gone;
    AttachedVideoDevice device; // with a controller only when it is ready
};

struct Audio {
    Outcome outcome = Outcome::Gone;
    AudioDeviceInfo device;
};

QStringList attachedIds(QVXSDK::Device::QvxDeviceType type);
Video prepareVideo(const QString& id, const CapabilityTable& table, const Options& options);
Audio describeAudio(QVXSDK::Device::QvxDeviceType type, const QString& id, const Options& options);
DefaultEndpoints defaultEndpoints();

// Undoes the preparation when the application ends: the device's button and light are its own again.
void handBack(const VideoDeviceInfo& info, DeviceController& controller);

} // namespace DeviceArrival
