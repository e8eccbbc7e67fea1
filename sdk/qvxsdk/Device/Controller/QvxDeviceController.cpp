#include "platform/link/camera.h"
#include "qvxsdk/Device/Controller/QVXDeviceControllerBase.h"
#include "qvxsdk/Device/DeviceId.h"
#include "qvxsdk/Util/ToString.h"
#include <mutex>
#include <qvxsdk/Device/Controller/QvxDeviceController.h>

namespace QVXSDK::Device::Controller {

using vc::link::CameraControls;
static_assert(int(CameraControls::Tilt) == DEVICE_SETTING_TILT, "settings are converted by number");

// Adds the exceptions of single models and the rules of the modes to the camera's controls.
class DeviceControllerImpl {
public:
    explicit DeviceControllerImpl(const QvxDevice& device) : mDevice(device) {}

    // Held over each call below.
    std::mutex& mutex() { return mMutex; }

    QvxResult open()
    {
        if (mControls) return SUCCESS;
        if (const QvxResult result = SupportedDeviceTable::find(mDevice, mProduct)) return result;
        std::string node;
        if (!findCaptureFilter(mDevice.mPath.getString(), node) && mControls.emplace(node).isOpen())
            return SUCCESS;
        close();
        return QVX_FAIL(PORT_OPEN_FAILED, "Failed to get video capture filter.");
    }

    void close() { mControls.reset(); }

    QvxResult isSupported(QvxDeviceSetting setting, bool& supported)
    {
        if (!mControls) return notOpened();
        supported = isKnown(setting) && !isHidden(setting) && mControls->value(controlOf(setting));
        return SUCCESS;
    }

    QvxResult getRange(QvxDeviceSetting setting, QvxDeviceControlRange& range)
    {
        if (setting == DEVICE_SETTING_LOW_LIGHT_COMPENSATION) {
            range = {0, 1, 1, range.defaultValue, CONTROL_FLAG_MANUAL};
            return SUCCESS;
        }
        if (const QvxResult result = check(setting)) return result;
        const auto found = mControls->range(controlOf(setting));
        if (!found) return notSupported(setting);
        range = {found->min, found->max, found->step, found->defaultValue,
                 found->canBeAutomatic ? CONTROL_FLAG_BOTH : CONTROL_FLAG_MANUAL};
        return SUCCESS;
    }

    QvxResult getValue(QvxDeviceSetting setting, int& value)
    {
        if (const QvxResult result = check(setting)) return result;
        const auto found = mControls->value(controlOf(setting));
        value = found.value_or(value);
        return found ? SUCCESS : NOT_SUPPORTED;
    }

    QvxResult setValue(QvxDeviceSetting setting, int value)
    {
        if (const QvxResult result = check(setting)) return result;
        return mControls->setValue(controlOf(setting), value) ? SUCCESS : NOT_SUPPORTED;
    }

    QvxResult getControlMode(QvxDeviceSetting setting, ControlFlag& mode)
    {
        if (const QvxResult result = check(setting)) return result;
        const auto automatic = hasMode(setting) ? mControls->isAutomatic(controlOf(setting)) : false;
        if (!automatic) return notSupported(setting);
        mode = *automatic ? CONTROL_FLAG_AUTO : CONTROL_FLAG_MANUAL;
        return SUCCESS;
    }

    QvxResult setControlMode(QvxDeviceSetting setting, ControlFlag mode)
    {
        if (const QvxResult result = check(setting)) return result;
        if (!hasMode(setting))
            return mode == CONTROL_FLAG_MANUAL ? SUCCESS : QVX_FAIL(FAILED, "Manual only.");
        return mControls->setAutomatic(controlOf(setting), mode == CONTROL_FLAG_AUTO) ? SUCCESS
                                                                                      : notSupported(setting);
    }

private:
    static constexpr char logTag[] = "DeviceControllerImpl";

    static bool isKnown(int setting) { return setting >= 0 && setting < CameraControls::Count; }
    static CameraControls::Control controlOf(int setting) { return CameraControls::Control(setting); }
    static bool hasMode(QvxDeviceSetting setting)
    {
        return setting == DEVICE_SETTING_HUE || setting == DEVICE_SETTING_WHITE_BALANCE ||
               setting == DEVICE_SETTING_EXPOSURE || setting == DEVICE_SETTING_FOCUS;
    }

    static QvxResult notOpened() { return QVX_FAIL(DEVICE_NOT_OPENED, "Device is not opened."); }
    static QvxResult notSupported(QvxDeviceSetting setting)
    {
        QVX_LOG(WARNING, "Device Control [%s] is not supported.", toString(setting).c_str());
        return NOT_SUPPORTED;
    }

    // Controls that a model reports but does not support.
    bool isHidden(QvxDeviceSetting setting) const
    {
        const bool ofLens = setting == DEVICE_SETTING_WHITE_BALANCE || setting == DEVICE_SETTING_EXPOSURE ||
                            setting == DEVICE_SETTING_FOCUS ||
                            setting == DEVICE_SETTING_LOW_LIGHT_COMPENSATION;
        return mProduct->model == vc::products::TK417D || (mProduct->model == 7 && ofLens);
    }

    QvxResult check(QvxDeviceSetting setting) const
    {
        if (!mControls) return notOpened();
        if (isKnown(setting)) return SUCCESS;
        QVX_LOG(WARNING, "Device Setting [%s] is not supported.", toString(setting).c_str());
        return NOT_SUPPORTED;
    }

    const QvxDevice mDevice;
    std::mutex mMutex;
    const Product* mProduct = nullptr;
    std::optional<CameraControls> mControls; // set while open
};

namespace {

constexpr char logTag[] = "QvxDeviceController";

// The lock and the log lines around one call.
class Frame {
public:
    Frame(DeviceControllerImpl& impl, const char* name) : mGuard(impl.mutex()), mName(name)
    {
        QVX_LOG_AS(mName, DEBUG, "Enter");
    }
    Frame(DeviceControllerImpl& impl, const char* name, QvxDeviceSetting setting) : Frame(impl, name)
    {
        mSetting = setting;
        QVX_LOG_AS(mName, INFO, "Device Setting: %s", toString(mSetting).c_str());
    }
    ~Frame() { QVX_LOG_AS(mName, DEBUG, "Leave"); }

    QvxResult report(QvxResult result, const char* action) const
    {
        if (result) QVX_LOG_AS(mName, ERROR, "Failed to %s [%s].", action, toString(mSetting).c_str());
        return result;
    }

private:
    const std::lock_guard<std::mutex> mGuard;
    const char* const mName;
    QvxDeviceSetting mSetting{};
};

} // namespace

QvxDeviceController::QvxDeviceController(const QvxVideoSourceDevice& device)
    : mImpl(std::make_unique<DeviceControllerImpl>(device))
{
}

QvxDeviceController::QvxDeviceController(const char* devicePath)
    : mImpl(std::make_unique<DeviceControllerImpl>(deviceFromPath(devicePath)))
{
}

QvxDeviceController::~QvxDeviceController() = default;

QvxResult QvxDeviceController::open()
{
    const Frame frame(*mImpl, __func__);
    const QvxResult result = mImpl->open();
    if (result && result != NOT_SUPPORTED) QVX_LOG(ERROR, "Failed to open device");
    return result;
}

void QvxDeviceController::close()
{
    const Frame frame(*mImpl, __func__);
    mImpl->close();
}

#define FORWARD(name, Type, action)                                                                          \
    QvxResult QvxDeviceController::name(QvxDeviceSetting setting, Type argument)                             \
    {                                                                                                        \
        const Frame frame(*mImpl, #name, setting);                                                           \
        return frame.report(mImpl->name(setting, argument), action);                                         \
    }
FORWARD(isSupported, bool&, "check device setting")
FORWARD(getRange, QvxDeviceControlRange&, "get setting range")
FORWARD(getValue, int&, "get setting value")
FORWARD(setValue, int, "set setting value")
FORWARD(getControlMode, ControlFlag&, "get control mode")
FORWARD(setControlMode, ControlFlag, "set control mode")

} // namespace QVXSDK::Device::Controller
