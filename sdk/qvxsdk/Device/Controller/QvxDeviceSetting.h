// Values of the device controllers that other records and lists hold.
#pragma once
#include <qvxsdk/QvxFrameRate.h>
#include <qvxsdk/QvxResolution.h>

namespace QVXSDK::Device::Controller {

enum QvxDeviceSetting : int {
    DEVICE_SETTING_BRIGHTNESS = 0,
    DEVICE_SETTING_CONTRAST = 1,
    DEVICE_SETTING_SATURATION = 2,
    DEVICE_SETTING_HUE = 3,
    DEVICE_SETTING_GAMMA = 4,
    DEVICE_SETTING_SHARPNESS = 5,
    DEVICE_SETTING_WHITE_BALANCE = 6,
    DEVICE_SETTING_GAIN = 7,
    DEVICE_SETTING_POWER_LINE_FREQUENCY = 8,
    DEVICE_SETTING_BACKLIGHT_COMPENSATION = 9,
    DEVICE_SETTING_EXPOSURE = 10,
    DEVICE_SETTING_FOCUS = 11,
    DEVICE_SETTING_LOW_LIGHT_COMPENSATION = 12,
    DEVICE_SETTING_ZOOM = 13,
    DEVICE_SETTING_PAN = 14,
    DEVICE_SETTING_TILT = 15,
};

enum QvxHDMIVersion : int {}; // 0 to 3
enum QvxLEDPattern : int {};  // 0 to 32

// A video mode that a capture device offers on its HDMI input.
struct QVXSDK_API QvxEDIDDetailedTiming {
    QvxResolution mResolution;
    QvxFrameRate mFrameRate;

    bool operator==(const QvxEDIDDetailedTiming&) const = default;
};

} // namespace QVXSDK::Device::Controller
