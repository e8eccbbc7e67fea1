// The hub of the service: it connects the WebSocket server to the actions, keeps the list of paired clients,
// polls subscribed data and builds the pairing text.
//
// There is one, on the GUI thread. It knows no window: the tray reads its state and follows its signals.
#pragma once
#include "service/Halvorin/Core/PathManager.h"
#include <QJsonObject>
#include <QObject>
#include <QStringList>
#include <QTimer>
#include <memory>

class ActionDispatcher;
class AppListManager;
class IDeviceProvider;
class WSServerManager;

class StationController : public QObject {
    Q_OBJECT
public:
    // Serves the devices that the SDK finds.
    explicit StationController(QObject* parent = nullptr);
    explicit StationController(std::unique_ptr<IDeviceProvider> devices, QObject* parent = nullptr);
    ~StationController() override;

    // Starts the server on the configured port; serverStatusChanged follows. On the first launch it also
    // enables the start at log-in.
    void start();
    // Closes all clients and listens again, so that a changed password also takes effect.
    void updateServerPort(quint16 port);

    bool isServerRunning() const { return m_serverRunning; }
    // The port that is listened on, or that could not be opened; 0 before the server has reported.
    quint16 serverPort() const { return m_serverPort; }
    QString serverError() const { return m_serverError; } // empty while running
    // The text of the QR code; empty while the server is not running.
    QString getPairingInfo() const;
    static QStringList getLocalIpAddresses();

    // "name (address)" for each identified connection, in order of identification.
    QStringList connectedClients() const;
    QString getDeviceName(const QString& clientId) const;
    AppListManager* appListManager() const { return m_apps.get(); }

signals:
    // The pairing text changes with it.
    void serverStatusChanged(bool running, quint16 port);
    void serverFailed(const QString& error); // follows serverStatusChanged
    void clientsChanged(const QStringList& labels);
    void clientConnected(const QString& deviceName);
    void actionLogged(const QString& line);

private:
    struct Client {
        QString id, name, address;
    };

    void connectServer();
    void onServerStarted(quint16 port);
    void handleWSServerError(const QString& error, quint16 port);
    void onClientIdentified(const QString& clientId, const QString& address, const QString& deviceName,
                            const QString& deviceId);
    void onClientDisconnected(const QString& clientId);
    void handleSubscriptionCountChanged(int totalCount, const QStringList& activeKeys);
    void onPollTimerTick();
    void onAppListChanged();
    void announceDevice(const QString& event, const QString& state, const QString& deviceId);

    SystemPathManager m_paths;
    std::unique_ptr<AppListManager> m_apps;
    std::unique_ptr<IDeviceProvider> m_devices;
    std::unique_ptr<ActionDispatcher> m_dispatcher;

    std::unique_ptr<WSServerManager> m_server;
    bool m_serverRunning = false;
    quint16 m_serverPort = 0;
    QString m_serverError;
    QList<Client> m_clients;

    QTimer m_pollTimer;
    QStringList m_activeKeys;
};
