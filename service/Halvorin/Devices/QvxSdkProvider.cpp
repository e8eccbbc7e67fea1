#include "service/Halvorin/Devices/QvxSdkProvider.h"
#include <future>

namespace {

constexpr std::chrono::seconds settleTime(3);

QJsonArray listDevices()
{
    QJsonArray records;
    const QMap<QString, QString> types = QvxDeviceController::getDeviceList();
    for (const auto [id, type] : types.asKeyValueRange())
        records.append(QJsonObject{{"id", id}, {"type", type}, {"name", "Fernhollow Core"}});
    return records;
}

QJsonArray listHolders()
{
    QJsonArray records;
    for (const DeviceRecords::Output& output : DeviceRecords::outputs) {
        const QString holder = QvxDeviceController::queryOccupyingApp(output.usbIds);
        records.append(QJsonObject{{"usb", QString("USB ") + output.name},
                                   {"occupy", holder.isEmpty() ? "N/A" : holder}});
    }
    return records;
}

} // namespace

QvxSdkProvider::QvxSdkProvider()
{
    connect(this, &QvxSdkProvider::guiTasksPosted, this, &QvxSdkProvider::runGuiTasks, Qt::QueuedConnection);
    m_settleTimer.setSingleShot(true);
    connect(&m_settleTimer, &QTimer::timeout, this, &QvxSdkProvider::refreshDeviceList);
    m_deviceThread.post([this] {
        m_devices.emplace([this](const QString& videoId, bool arrived) {
            m_deviceThread.post([this, videoId, arrived] { onHotplug(videoId, arrived); });
        });
        qDebug("[QvxSdkProvider] SDK Initialized.");
    });
    refreshDeviceList();
}

// The SDK must be stopped on the thread that started it.
QvxSdkProvider::~QvxSdkProvider()
{
    std::promise<void> stopped;
    m_deviceThread.cancel();
    m_deviceThread.post([&] {
        m_workers.clear();
        m_devices.reset();
        m_deviceThread.cancel(); // hot-plug events that came in meanwhile
        stopped.set_value();
    });
    stopped.get_future().wait();
    m_deviceThread.stop();
    qDebug("[QvxSdkProvider] SDK Uninitialized.");
}

void QvxSdkProvider::postToGui(std::function<void()> task)
{
    std::unique_lock lock(m_guiTasksMutex);
    m_guiTasks.push_back(std::move(task));
    lock.unlock();
    emit guiTasksPosted(QPrivateSignal());
}

void QvxSdkProvider::runGuiTasks()
{
    std::unique_lock lock(m_guiTasksMutex);
    const auto tasks = std::exchange(m_guiTasks, {});
    lock.unlock();
    for (const auto& task : tasks) task();
}

template <class T>
void QvxSdkProvider::ask(std::function<T()> work, Reply<T> reply)
{
    m_deviceThread.post([this, work, reply] { postToGui([reply, result = work()] { reply(result); }); });
}

void QvxSdkProvider::getDeviceList(Reply<QJsonArray> reply)
{
    if (m_deviceList)
        reply(*m_deviceList);
    else
        m_listReplies.push_back(std::move(reply));
}

// A running timer is not restarted, so a device with a loose cable cannot hold the replies back for ever.
void QvxSdkProvider::awaitSettling()
{
    m_deviceList.reset();
    if (!m_settleTimer.isActive()) m_settleTimer.start(settleTime);
}

void QvxSdkProvider::refreshDeviceList()
{
    ask<QJsonArray>(listDevices, [this](const QJsonArray& devices) {
        if (!m_settleTimer.isActive()) m_deviceList = devices;
        for (const auto& reply : std::exchange(m_listReplies, {})) reply(devices);
    });
}

void QvxSdkProvider::getDeviceState(const QString& deviceId, Reply<QJsonObject> reply)
{
    if (m_monitoredStates.contains(deviceId)) return reply(m_monitoredStates[deviceId]);
    const auto read = [this, deviceId] {
        const auto inputs = m_devices->getPairedDeviceIds(deviceId);
        return inputs ? DeviceStateInfoWorker::readOnce(*m_devices, *inputs)
                      : DeviceRecords::notFound(deviceId);
    };
    ask<QJsonObject>(read, reply);
}

void QvxSdkProvider::getMode(DeviceMode which, const QString& deviceId, Reply<QJsonObject> reply)
{
    const auto read = [this, which, deviceId] {
        const std::optional<int> mode = m_devices->getMode(which, deviceId);
        return DeviceRecords::modeRecord(deviceId, mode.value_or(which == DeviceMode::Hdcp ? 0 : -1),
                                         mode.has_value());
    };
    ask<QJsonObject>(read, reply);
}

void QvxSdkProvider::setMode(DeviceMode which, const QString& deviceId, int mode, Reply<bool> reply)
{
    ask<bool>([=, this] { return m_devices->setMode(which, deviceId, mode); }, reply);
}

void QvxSdkProvider::getOccupyApp(Reply<QJsonArray> reply)
{
    ask<QJsonArray>(listHolders, reply);
}

void QvxSdkProvider::startMonitoring(const QString& deviceId)
{
    m_deviceThread.post([this, deviceId] {
        m_monitoredIds.insert(deviceId);
        startWorkers();
        if (!m_workers.contains(deviceId))
            qWarning() << "[QvxSdkProvider] Failed to get controller for:" << deviceId;
    });
}

void QvxSdkProvider::stopMonitoring(const QString& deviceId)
{
    m_deviceThread.post([this, deviceId] {
        m_monitoredIds.erase(deviceId);
        stopWorker(deviceId);
    });
}

void QvxSdkProvider::onHotplug(const QString& videoId, bool arrived)
{
    const auto deviceId = arrived ? m_devices->onDeviceArrival(videoId) : m_devices->onDeviceRemoval(videoId);
    if (arrived)
        startWorkers();
    else if (deviceId)
        stopWorker(*deviceId);

    const bool lostMonitored = !arrived && deviceId && m_monitoredIds.contains(*deviceId);
    postToGui([this, deviceId, arrived, lostMonitored] {
        awaitSettling();
        if (lostMonitored) emit deviceStateUpdated(*deviceId, DeviceRecords::notFound(*deviceId));
        if (deviceId) emit arrived ? deviceAttached(*deviceId) : deviceDetached(*deviceId);
    });
}

void QvxSdkProvider::startWorkers()
{
    for (const QString& deviceId : m_monitoredIds) {
        const auto inputs = m_devices->getPairedDeviceIds(deviceId);
        if (!inputs || m_workers.contains(deviceId)) continue;
        m_workers.try_emplace(deviceId, *m_devices, *inputs, [this, deviceId](const QJsonObject& state) {
            postToGui([this, deviceId, state] {
                m_monitoredStates[deviceId] = state;
                emit deviceStateUpdated(deviceId, state);
            });
        });
        qDebug() << "[QvxSdkProvider] Monitoring started for:" << deviceId;
    }
}

// The worker is joined first, so its last record reaches the GUI thread before the cache is cleared.
void QvxSdkProvider::stopWorker(const QString& deviceId)
{
    if (!m_workers.erase(deviceId)) return;
    postToGui([this, deviceId] { m_monitoredStates.remove(deviceId); });
    qDebug() << "[QvxSdkProvider] Monitoring stopped for:" << deviceId;
}
