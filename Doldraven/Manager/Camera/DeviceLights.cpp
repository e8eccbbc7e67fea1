#include "Doldraven/Manager/Camera/DeviceLights.h"
#include "Doldraven/Manager/Camera/CameraHub.h"
#include "Doldraven/Manager/DeviceManager.h"

namespace {

void show(const QString& deviceId, std::optional<int> led, std::optional<int> pattern)
{
    const auto device = DeviceManager::singleton()->findVideoDevice(deviceId);
    const DeviceControllerPtr controller = DeviceManager::singleton()->getDeviceController(deviceId);
    if (!device || !device->pInfo || !controller) return;
    // Such a device's own green light tells the user that the port is too slow.
    const bool showsSlowPort = device->pInfo->bSupportGreenLight && !device->isSuperSpeed();
    if (led && device->pInfo->bLedIndex && !showsSlowPort)
        controller->post([led](DeviceController& box) { box.setLed(*led); });
    if (pattern && device->pInfo->bLedPattern)
        controller->post([pattern](DeviceController& box) { box.setLedPattern(*pattern); });
}

} // namespace

DeviceLights::DeviceLights()
{
    connect(&CameraHub::instance(), &CameraHub::opened, this, [this](const QString& deviceId) {
        if (m_led != Led::Idle || m_pattern != LedPattern::Idle) show(deviceId, m_led, m_pattern);
    });
    connect(&CameraHub::instance(), &CameraHub::released, this,
            [](const QString& deviceId) { show(deviceId, Led::Idle, LedPattern::Idle); });
}

void DeviceLights::setLed(int led)
{
    if (std::exchange(m_led, led) == led) return;
    for (const QString& deviceId : CameraHub::instance().usedDevices()) show(deviceId, led, {});
}

void DeviceLights::setPattern(int pattern)
{
    if (std::exchange(m_pattern, pattern) == pattern) return;
    for (const QString& deviceId : CameraHub::instance().usedDevices()) show(deviceId, {}, pattern);
}
