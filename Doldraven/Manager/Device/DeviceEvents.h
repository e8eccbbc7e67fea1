// What happens to the attached devices. DeviceManager is the only one, so receivers connect to that. Every
// signal is emitted on the GUI thread.
#pragma once
#include <QObject>
#include <qvxsdk/Device/QvxDevice.h>

class DeviceEvents : public QObject {
    Q_OBJECT

signals:
    // A device arrived or left; the lists are already up to date.
    void deviceChange(bool insert, QVXSDK::Device::QvxDeviceType type, const QString& id, bool initDevice);
    // The same event once the device is ready for use; graphs rebuild their sources on it. Cameras that are
    // found at start are announced with `initDevice`, before finishInit().
    void deviceChange_AfterDeviceControllerInit(bool insert, QVXSDK::Device::QvxDeviceType type,
                                                const QString& id, bool initDevice);
    void signalDeviceChanged(); // the lists or the system's default devices changed
    void isThereDevice(const QString& model, bool present);
    // The input of a capture device changed: signal, size, rate, dynamic range, audio format or card.
    // DeviceController::getDeviceSourceStateInfo() returns the new state.
    void sourceStateChange(const QString& deviceId);
    void dolbySourceChange(const QString& deviceId, const QString& containerId, bool dolby);
    void expectedDeviceMissing(); // one has not returned from a switch that followed its arrival
    void firmwareVersionChange(const QString& deviceId);
    void versionWarning(const QString& operation, int code);
    void finishInit();
};
