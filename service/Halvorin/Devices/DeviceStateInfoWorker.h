// Monitors one TK690 on a thread of its own and reports its state about twice a second. While another program
// holds the lock file, such as a firmware updater, it leaves the device alone and reports "locked".
#pragma once
#include "platform/tasks/queue.h"
#include "service/Halvorin/Devices/DeviceRecords.h"
#include "service/Halvorin/Devices/QvxDeviceController.h"

class DeviceStateInfoWorker {
public:
    using Listener = std::function<void(const QJsonObject& state)>;

    // `stateUpdated` is called on the monitor's thread.
    DeviceStateInfoWorker(QvxDeviceController& devices, QvxDeviceController::Pair inputs,
                          Listener stateUpdated);
    // Waits for a read in progress; no call follows.
    ~DeviceStateInfoWorker() { m_thread.stop(); }

    // Reads the state once, on the caller's thread.
    static QJsonObject readOnce(QvxDeviceController& devices, const QvxDeviceController::Pair& inputs);

private:
    void poll();

    QvxDeviceController& m_devices;
    const QvxDeviceController::Pair m_inputs;
    const Listener m_stateUpdated;
    DeviceRecords::Reading m_reading;
    bool m_succeeded = false;
    int m_cycle = 0;
    vc::tasks::Queue m_thread;
};
