// Serves the TK690 devices that the SDK finds. All work with the SDK, including its start, runs in order on
// one device thread; each monitored device that is plugged in has a further thread.
#pragma once
#include "service/Halvorin/Devices/DeviceStateInfoWorker.h"
#include <QTimer>
#include <set>

class QvxSdkProvider : public IDeviceProvider {
    Q_OBJECT
public:
    QvxSdkProvider();
    ~QvxSdkProvider() override;

    // After a hot-plug event the reply waits until the other USB devices of the box have followed.
    void getDeviceList(Reply<QJsonArray> reply) override;
    void getDeviceState(const QString& deviceId, Reply<QJsonObject> reply) override;
    void getMode(DeviceMode which, const QString& deviceId, Reply<QJsonObject> reply) override;
    void setMode(DeviceMode which, const QString& deviceId, int mode, Reply<bool> reply) override;
    void getOccupyApp(Reply<QJsonArray> reply) override;
    void startMonitoring(const QString& deviceId) override;
    void stopMonitoring(const QString& deviceId) override;

signals:
    void guiTasksPosted(QPrivateSignal);

private:
    // Runs `work` on the device thread and passes its result to `reply` on the GUI thread.
    template <class T>
    void ask(std::function<T()> work, Reply<T> reply);

    // The tasks pass through a lock of ours, because ThreadSanitizer cannot see the one in Qt's event queue.
    void postToGui(std::function<void()> task);
    void runGuiTasks();
    std::mutex m_guiTasksMutex;
    std::vector<std::function<void()>> m_guiTasks;

    // GUI thread.
    void refreshDeviceList();
    void awaitSettling();
    std::optional<QJsonArray> m_deviceList; // none while it settles
    std::vector<Reply<QJsonArray>> m_listReplies;
    QTimer m_settleTimer;
    QMap<QString, QJsonObject> m_monitoredStates;

    // Device thread.
    void onHotplug(const QString& videoId, bool arrived);
    void startWorkers();
    void stopWorker(const QString& deviceId);
    std::optional<QvxDeviceController> m_devices;
    std::set<QString> m_monitoredIds; // plugged in or not
    std::map<QString, DeviceStateInfoWorker> m_workers;

    vc::tasks::Queue m_deviceThread;
};
