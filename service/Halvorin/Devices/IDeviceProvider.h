// The interface for what a phone can ask of a TK690 capture device: two HDMI inputs that feed four USB
// outputs. The JSON records reach the phone unchanged.
//
// A provider lives on the GUI thread. Devices are slow, so each operation returns at once and calls `reply`
// on that thread, unless the provider is destroyed first.
#pragma once
#include <QJsonArray>
#include <QJsonObject>
#include <QObject>
#include <functional>

enum class DeviceMode {
    Source,       // 0: all outputs carry input A; 1: input B; 2: they alternate
    Hdcp,         // 0 or 1
    EdidSplitter, // 0 to 2
};

class IDeviceProvider : public QObject {
    Q_OBJECT
public:
    template <class T>
    using Reply = std::function<void(const T&)>;

    // [{"id", "type", "name"}]
    virtual void getDeviceList(Reply<QJsonArray> reply) = 0;
    // {"id", "sourceMode", "error", "state": [one record for each output]}
    virtual void getDeviceState(const QString& deviceId, Reply<QJsonObject> reply) = 0;
    // {"id", "mode", "error", "message"}
    virtual void getMode(DeviceMode which, const QString& deviceId, Reply<QJsonObject> reply) = 0;
    virtual void setMode(DeviceMode which, const QString& deviceId, int mode, Reply<bool> reply) = 0;
    // [{"usb": the output, "occupy": the program that holds it, or "N/A"}]
    virtual void getOccupyApp(Reply<QJsonArray> reply) = 0;

    // In between, deviceStateUpdated reports the device whenever it is plugged in.
    virtual void startMonitoring(const QString& deviceId) = 0;
    virtual void stopMonitoring(const QString& deviceId) = 0;

signals:
    void deviceStateUpdated(const QString& deviceId, const QJsonObject& data);
    void deviceAttached(const QString& deviceId);
    void deviceDetached(const QString& deviceId);
};
