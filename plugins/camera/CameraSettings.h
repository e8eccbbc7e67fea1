// The standard settings of a camera, such as brightness and exposure. It belongs to the camera's thread; see
// CameraLink.
//
// It opens the camera on first use, and again after the camera was unplugged. A failure is logged by the SDK.
#pragma once
#include "platform/api.h"
#include <QMap>
#include <optional>
#include <qvxsdk/Device/Controller/QvxDeviceController.h>

using QVXSDK::Device::Controller::QvxDeviceControlRange;
using QVXSDK::Device::Controller::QvxDeviceSetting;

// The settings that a camera has.
using CameraRanges = QMap<QvxDeviceSetting, QvxDeviceControlRange>;

struct CameraValue {
    bool automatic = false;        // ignored by a setting that has no automatic mode
    std::optional<int> level = {}; // the camera's default if there is none

    bool operator==(const CameraValue&) const = default;
};

inline bool canBeAutomatic(const QvxDeviceControlRange& range)
{
    return range.flags & QVXSDK::Device::Controller::CONTROL_FLAG_AUTO;
}

class VC_API CameraSettings {
public:
    // `known` are ranges that this camera has returned before.
    CameraSettings(const QVXSDK::Device::QvxVideoSourceDevice& device, const CameraRanges& known);

    // Asks the camera for those of the settings that are not known yet. One that it does not answer for is
    // left out, and asked for again the next time.
    const CameraRanges& findRanges(const QList<QvxDeviceSetting>& settings);

    // Does nothing for a setting that the camera lacks. `initial` is for a camera whose state is unknown.
    void set(QvxDeviceSetting setting, const CameraValue& value, bool initial = false);

private:
    QVXSDK::QvxResult write(QvxDeviceSetting setting, const QvxDeviceControlRange& range,
                            const CameraValue& value);

    QVXSDK::Device::Controller::QvxDeviceController m_controller;
    CameraRanges m_ranges;
    const bool m_resetsWhiteBalance;
};
