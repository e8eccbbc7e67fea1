// The two threads that ask the maker's devices at intervals. Their signals reach the GUI thread queued.
#pragma once
#include <QHash>
#include <QThread>
#include <chrono>
#include <condition_variable>
#include <mutex>

class DeviceRegistry;
struct AttachedVideoDevice;

// Runs poll() again and again, with a pause in between. It sleeps while there is nothing to poll.
class DevicePollThread : public QThread {
public:
    // A device may have arrived: starts the thread or ends its sleep. Does nothing after stop().
    void wake();
    // Waits for the device that is being asked.
    void stop();

protected:
    DevicePollThread(const DeviceRegistry& devices, std::chrono::milliseconds pause);
    // Returns false if no device needs polling.
    virtual bool poll() = 0;
    bool isStopping();

    const DeviceRegistry& m_devices;

private:
    void run() override;

    const std::chrono::milliseconds m_pause;
    std::mutex m_mutex;
    std::condition_variable m_changed;
    bool m_woken = false;
    bool m_stopping = false;
};

// Refreshes each controller's cached state every 3 s, and makes a device's Dolby output follow its input.
class CDeviceSourceInfoThread : public DevicePollThread {
    Q_OBJECT

public:
    explicit CDeviceSourceInfoThread(const DeviceRegistry& devices);

signals:
    void sourceStateChange(const QString& deviceId);
    void dolbySourceChange(const QString& deviceId, const QString& containerId, bool dolby);

private:
    bool poll() override;
    void followDolby(const AttachedVideoDevice& device, bool dolby);

    QHash<QString, bool> m_dolby; // by device id; an entry outlives its device
};

// Reads the hot button and the card slot of each recorder every 150 ms, and keeps the button under the
// application's control.
class CHotBtnPoolThread : public DevicePollThread {
    Q_OBJECT

public:
    enum ShortClickType { Record = 0, Stream = 1 };

    explicit CHotBtnPoolThread(const DeviceRegistry& devices);

signals:
    // Only presses that are switched on in the device's settings.
    void hotBtnShortClick(const QString& deviceId, int type);
    void hotBtnLongClick(const QString& deviceId);
    // Whether any recorder holds a usable card; emitted when that changes.
    void sdCardDetected(bool present);

private:
    bool poll() override;

    bool m_lastSdCard = false;
};
