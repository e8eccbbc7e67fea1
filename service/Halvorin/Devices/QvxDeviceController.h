// The service's gateway to the SDK, which runs as long as this object exists. It finds TK690 devices, pairs
// the video devices of their two inputs and keeps their SDK controllers open.
//
// Every operation may block, so none belongs on the GUI thread. One thread owns the object; monitors on other
// threads may use getDeviceController, closeDeviceController and isDevicePathPresent.
#pragma once
#include "service/Halvorin/Devices/IDeviceProvider.h"
#include <QMap>
#include <memory>
#include <mutex>
#include <optional>
#include <qvxsdk/Device/Controller/QvxQVXDeviceController.h>

class QvxDeviceController {
public:
    // Shared, so that a controller stays valid for its user when the device is unplugged.
    using Controller = std::shared_ptr<QVXSDK::Device::Controller::QvxQVXDeviceController>;
    // The ids of the inputs A and B. The first is the id of the whole device.
    using Pair = std::array<QString, 2>;
    // Called on an SDK thread for each video device; pass the event on to onDeviceArrival or onDeviceRemoval.
    using HotplugListener = std::function<void(const QString& videoId, bool arrived)>;

    explicit QvxDeviceController(HotplugListener listener);
    ~QvxDeviceController();

    // Each returns the id of the TK690 that this event attaches or detaches, if any.
    std::optional<QString> onDeviceArrival(const QString& videoId);
    std::optional<QString> onDeviceRemoval(const QString& videoId);

    static QMap<QString, QString> getDeviceList(); // id to type
    std::optional<Pair> getPairedDeviceIds(const QString& deviceId) const;
    static bool isDevicePathPresent(const char* usbIds);

    // Null when the device is absent or cannot be opened.
    Controller getDeviceController(const QString& videoId);
    // The next getDeviceController opens the device again.
    void closeDeviceController(const QString& videoId);

    std::optional<int> getMode(DeviceMode which, const QString& deviceId);
    [[nodiscard]] bool setMode(DeviceMode which, const QString& deviceId, int mode);

    // The program that holds the video device with these USB ids; empty when there is none.
    static QString queryOccupyingApp(const char* usbIds);

private:
    void pairNewDevices();
    bool run(const char* operation, const QString& deviceId,
             const std::function<int(Controller::element_type&)>& call);

    const HotplugListener m_listener;
    int m_registration = 0;
    QList<Pair> m_pairs;
    std::mutex m_controllersMutex;
    std::map<QString, Controller> m_controllers;
};
