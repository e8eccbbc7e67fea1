// The standard picture and lens controls of one of the maker's video devices.
//
//     QvxDeviceController camera(device);
//     if (camera.open() == SUCCESS) result = camera.setValue(DEVICE_SETTING_BRIGHTNESS, 140);
//
// Exposure is the base-2 logarithm of seconds; pan and tilt are degrees. Every call asks the device and
// returns NOT_SUPPORTED when it lacks the control or does not answer. Any thread may call it.
#pragma once
#include <memory>
#include <qvxsdk/Device/Controller/QvxDeviceSetting.h>
#include <qvxsdk/Device/QvxDevice.h>
#include <qvxsdk/QvxResult.h>

namespace QVXSDK::Device::Controller {

enum ControlFlag : int { CONTROL_FLAG_AUTO = 1, CONTROL_FLAG_MANUAL = 2, CONTROL_FLAG_BOTH = 3 };

struct QVXSDK_API QvxDeviceControlRange {
    int min = 0;
    int max = 0;
    int step = 0;
    int defaultValue = 0;
    ControlFlag flags = CONTROL_FLAG_MANUAL; // the modes that the control has
};

class DeviceControllerImpl;

class QVXSDK_API QvxDeviceController {
public:
    explicit QvxDeviceController(const QvxVideoSourceDevice& device);
    explicit QvxDeviceController(const char* devicePath);
    ~QvxDeviceController();

    QvxResult open(); // returns NOT_SUPPORTED for other makers' devices; does nothing when it is open
    void close();

    QvxResult isSupported(QvxDeviceSetting setting, bool& supported);
    QvxResult getRange(QvxDeviceSetting setting, QvxDeviceControlRange& range);
    QvxResult getValue(QvxDeviceSetting setting, int& value);
    QvxResult setValue(QvxDeviceSetting setting, int value); // also switches the control to manual
    // Only hue, white balance, exposure and focus can be automatic.
    QvxResult getControlMode(QvxDeviceSetting setting, ControlFlag& mode);
    QvxResult setControlMode(QvxDeviceSetting setting, ControlFlag mode);

private:
    const std::unique_ptr<DeviceControllerImpl> mImpl;
};

} // namespace QVXSDK::Device::Controller
