#include "plugins/camera/CameraSettings.h"
#include "platform/products/special.h"

using namespace QVXSDK;
using namespace QVXSDK::Device;
using namespace QVXSDK::Device::Controller;

CameraSettings::CameraSettings(const QvxVideoSourceDevice& device, const CameraRanges& known)
    : m_controller(device), m_ranges(known),
      m_resetsWhiteBalance(device.mTransport == TRANSPORT_TYPE_USB &&
                           is(vc::products::Special::resetsWhiteBalance, device.mPath.getString()))
{
}

const CameraRanges& CameraSettings::findRanges(const QList<QvxDeviceSetting>& settings)
{
    if (m_controller.open() != SUCCESS) return m_ranges;
    for (const QvxDeviceSetting setting : settings) {
        bool supported = false;
        QvxDeviceControlRange range;
        if (!m_ranges.contains(setting) && m_controller.isSupported(setting, supported) == SUCCESS &&
            supported && m_controller.getRange(setting, range) == SUCCESS)
            m_ranges[setting] = range;
    }
    return m_ranges;
}

void CameraSettings::set(QvxDeviceSetting setting, const CameraValue& value, bool initial)
{
    const auto range = findRanges({setting}).constFind(setting);
    if (range == m_ranges.cend()) return;
    if (initial && m_resetsWhiteBalance && setting == DEVICE_SETTING_WHITE_BALANCE && !value.automatic)
        std::ignore = write(setting, *range, {.automatic = true});
    if (write(setting, *range, value) == SUCCESS) return;
    // The connection does not survive an unplug.
    m_controller.close();
    if (m_controller.open() == SUCCESS) std::ignore = write(setting, *range, value);
}

QvxResult CameraSettings::write(QvxDeviceSetting setting, const QvxDeviceControlRange& range,
                                const CameraValue& value)
{
    if (value.automatic && canBeAutomatic(range))
        return m_controller.setControlMode(setting, CONTROL_FLAG_AUTO);
    // This also switches the setting to manual.
    return m_controller.setValue(setting,
                                 std::clamp(value.level.value_or(range.defaultValue), range.min, range.max));
}
