#include "service/Halvorin/Station/StationController.h"
#include "service/Halvorin/Actions/ActionDispatcher.h"
#include "service/Halvorin/Actions/DeviceActionExecutor.h"
#include "service/Halvorin/Actions/SystemActionExecutor.h"
#include "service/Halvorin/Core/AppListManager.h"
#include "service/Halvorin/Core/ConfigRepository.h"
#include "service/Halvorin/Core/Identity.h"
#include "service/Halvorin/Core/WindowsUtils.h"
#include "service/Halvorin/Devices/QvxSdkProvider.h"
#include "service/Halvorin/Server/WSServerManager.h"
#include "web/admission/LocalAddress.h"
#include <QJsonDocument>

static constexpr std::chrono::milliseconds pollInterval(500);

StationController::StationController(QObject* parent)
    : StationController(std::make_unique<QvxSdkProvider>(), parent)
{
}

StationController::StationController(std::unique_ptr<IDeviceProvider> devices, QObject* parent)
    : QObject(parent), m_apps(std::make_unique<AppListManager>(&m_paths)), m_devices(std::move(devices)),
      m_dispatcher(
          std::make_unique<ActionDispatcher>([this](const QString& id) { return getDeviceName(id); })),
      m_server(std::make_unique<WSServerManager>(ConfigRepository::instance().getServerPort().toUShort()))
{
    connectServer();
    m_dispatcher->registerExecutor("SYSTEM", std::make_unique<SystemActionExecutor>(*m_apps));
    m_dispatcher->registerExecutor("DEVICE", std::make_unique<DeviceActionExecutor>(*m_devices));
    connect(m_dispatcher.get(), &ActionDispatcher::actionLogged, this, [this](const QString& line) {
        qInfo() << "[ActionDispatcher]" << line;
        emit actionLogged(line);
    });
    connect(m_apps.get(), &AppListManager::appListChanged, this, &StationController::onAppListChanged);
    connect(m_devices.get(), &IDeviceProvider::deviceAttached, this,
            [this](const QString& id) { announceDevice("QVX_DEVICE_ATTACHED", "attached", id); });
    connect(m_devices.get(), &IDeviceProvider::deviceDetached, this,
            [this](const QString& id) { announceDevice("QVX_DEVICE_DETACHED", "detached", id); });
    connect(&m_pollTimer, &QTimer::timeout, this, &StationController::onPollTimerTick);
}

StationController::~StationController()
{
    m_server->disconnect(this);
}

void StationController::start()
{
    m_server->start();
    ConfigRepository& config = ConfigRepository::instance();
    config.getAppPassword(); // generates it at the first start
    if (!config.isFirstLaunch()) return;
    qInfo("[StationController] First launch: initializing auto-start default to true.");
    WindowsUtils::setAutoStart(true);
    config.setFirstLaunch(false);
}

void StationController::connectServer()
{
    using Server = WSServerManager;
    Server* const server = m_server.get();
    // Queued, so that a tray that is created after start() still learns the outcome.
    connect(server, &Server::serverStarted, this, &StationController::onServerStarted, Qt::QueuedConnection);
    connect(server, &Server::serverError, this, &StationController::handleWSServerError,
            Qt::QueuedConnection);
    connect(server, &Server::clientIdentified, this, &StationController::onClientIdentified);
    connect(server, &Server::clientDisconnected, this, &StationController::onClientDisconnected);
    connect(server, &Server::messageReceived, m_dispatcher.get(), &ActionDispatcher::dispatch);
    connect(server, &Server::subscriptionCountChanged, this,
            &StationController::handleSubscriptionCountChanged);

    connect(m_dispatcher.get(), &ActionDispatcher::requestSubscribe, server, &Server::subscribe);
    connect(m_dispatcher.get(), &ActionDispatcher::requestUnsubscribe, server, &Server::unsubscribe);
    connect(m_dispatcher.get(), &ActionDispatcher::actionFinished, server,
            [server](const QString& clientId, const QString& type, const QJsonObject& result) {
                server->sendMessage(clientId, type + "_RESULT", result);
            });
}

void StationController::updateServerPort(quint16 port)
{
    m_server->updateServerPort(port);
}

void StationController::onServerStarted(quint16 port)
{
    qDebug() << "StationController Server started on port:" << port;
    m_serverRunning = true;
    m_serverPort = port;
    m_serverError.clear();
    emit serverStatusChanged(true, port);
}

void StationController::handleWSServerError(const QString& error, quint16 port)
{
    qCritical() << "StationController received Server Error Signal:" << error;
    m_serverRunning = false;
    m_serverPort = port;
    m_serverError = error;
    emit serverStatusChanged(false, port);
    emit serverFailed(error);
}

QString StationController::getPairingInfo() const
{
    if (!m_serverRunning) return {};
    ConfigRepository& config = ConfigRepository::instance();
    const bool authRequired = config.isPasswordEnabled();
    const QJsonObject payload{{"deviceName", QSysInfo::machineHostName()},
                              {"ips", QJsonArray::fromStringList(getLocalIpAddresses())},
                              {"port", m_serverPort},
                              {"version", Identity::version},
                              {"timestamp", QDateTime::currentSecsSinceEpoch()},
                              {"password", authRequired ? config.getAppPassword() : ""},
                              {"authRequired", authRequired}};
    return QJsonDocument({{"type", "PAIRING_INFO"}, {"payload", payload}}).toJson(QJsonDocument::Compact);
}

QStringList StationController::getLocalIpAddresses()
{
    return LocalAddress::all();
}

QStringList StationController::connectedClients() const
{
    QStringList labels;
    for (const Client& client : m_clients) labels << QString("%1 (%2)").arg(client.name, client.address);
    return labels;
}

QString StationController::getDeviceName(const QString& clientId) const
{
    const auto client = std::ranges::find(m_clients, clientId, &Client::id);
    return client == m_clients.end() ? "Unknown" : client->name;
}

void StationController::onClientIdentified(const QString& clientId, const QString& address,
                                           const QString& deviceName, const QString& deviceId)
{
    m_clients.append({clientId, deviceName, address});
    const QStringList labels = connectedClients();
    qInfo() << "StationController: New peer identified -" << labels.last() << "[" << deviceId << "]";
    emit clientsChanged(labels);
    emit clientConnected(deviceName);
    m_server->broadcastEvent("CLIENT_CONNECTED", {{"name", deviceName}, {"ip", address}});
}

void StationController::onClientDisconnected(const QString& clientId)
{
    const auto client = std::ranges::find(m_clients, clientId, &Client::id);
    if (client == m_clients.end()) return;
    qInfo() << "StationController: Peer disconnected -" << client->address;
    m_clients.erase(client);
    emit clientsChanged(connectedClients());
}

void StationController::handleSubscriptionCountChanged(int totalCount, const QStringList& activeKeys)
{
    const bool hasNewKey = activeKeys.size() > m_activeKeys.size();
    m_activeKeys = activeKeys;
    m_dispatcher->setActiveKeys(activeKeys);
    if (totalCount == 0) return m_pollTimer.stop();
    if (!m_pollTimer.isActive()) {
        qInfo("Subscription detected. Starting poller.");
        m_pollTimer.start(pollInterval);
    }
    if (hasNewKey) onPollTimerTick(); // a new subscriber need not wait for the next period
}

void StationController::onPollTimerTick()
{
    QJsonObject data;
    m_dispatcher->collectSubscribedData(data);
    if (!data.isEmpty()) m_server->processTicks(data);
}

void StationController::onAppListChanged()
{
    QJsonArray apps;
    for (const AppInfo& app : m_apps->getAllApps())
        apps.append(QJsonObject{
            {"id", app.id}, {"name", app.name}, {"icon", app.iconBase64}, {"isManual", app.isManual}});
    m_server->broadcastEvent("APP_LIST_CHANGED", {{"apps", apps}});
}

void StationController::announceDevice(const QString& event, const QString& state, const QString& deviceId)
{
    m_devices->getDeviceList([=, this](const QJsonArray& devices) {
        m_server->broadcastEvent(event, {{"devices", devices}, {"state", state}, {"id", deviceId}});
    });
}
