// The WebSocket server: it greets each connection with HELLO, admits it after a correct IDENTIFY, passes its
// later messages on, and sends replies, events and subscribed data.
//
// Every message is a JSON object; the server's are {"type", "payload", "timestamp"}. A client id names one
// connection, so a phone that reconnects is never confused with its earlier, dead connection.
//
// It runs on the thread that executes the requests, because two thread switches for each of them would take
// longer than all the rest. Nothing in it blocks.
#pragma once
#include "web/admission/Admission.h"
#include "web/admission/PasswordGate.h"
#include <QJsonObject>
#include <QMap>
#include <QWebSocketServer>
#include <optional>

class QWebSocket;

class WSServerManager : public QObject {
    Q_OBJECT
public:
    // Port 0 lets the system choose.
    explicit WSServerManager(quint16 port, QObject* parent = nullptr);
    ~WSServerManager() override;

    bool start();
    void stop();
    // Closes all clients and listens on the new port.
    void updateServerPort(quint16 port);

    void broadcastEvent(const QString& eventType, const QJsonObject& eventData);
    void sendMessage(const QString& clientId, const QString& type, const QJsonObject& payload);

    // A subscription's key is its topic, followed by ":" and the "deviceId" of `params` if there is one.
    void subscribe(const QString& clientId, const QString& topic, const QString& frequency,
                   const QJsonObject& params);
    void unsubscribe(const QString& clientId, const QString& topic, const QJsonObject& params);
    // Sends the data of its key to each subscription that is due: "REALTIME" on every tick, "BALANCED" on
    // every 10th, "POWER_SAVING" on every 60th.
    void processTicks(const QJsonObject& topicDataCache);
    QStringList getActiveSubscriptionKeys() const;

signals:
    void serverStarted(quint16 port);
    void serverError(const QString& errorString, quint16 port);
    void clientIdentified(const QString& clientId, const QString& address, const QString& deviceName,
                          const QString& deviceId);
    void clientDisconnected(const QString& clientId); // once for each clientIdentified
    void messageReceived(const QString& clientId, const QJsonObject& message);
    void subscriptionCountChanged(int totalCount, const QStringList& activeKeys);

private:
    struct SubscriptionInfo {
        int period = 0; // in ticks; 0 never fires
        int tickCount = 0;
    };
    struct ClientInfo {
        QWebSocket* socket = nullptr;
        bool isIdentified = false;
        std::optional<QStringList> held; // messages that wait until the password has been checked
        QMap<QString, SubscriptionInfo> subscriptions;
    };

    void onNewConnection();
    void processTextMessage(const QString& clientId, const QString& text);
    void identify(const QString& clientId, const QJsonObject& payload);
    bool checkPassword(const QString& clientId, const QJsonObject& payload);
    void refuse(const QString& clientId);
    void admit(const QString& clientId, const QJsonObject& payload);
    void closeClient(const QString& clientId);
    void reportSubscriptions();

    QWebSocketServer m_handshakes;
    Admission::Listener m_listener{m_handshakes};
    PasswordGate m_gate;
    quint16 m_port;
    QMap<QString, ClientInfo> m_clients; // by client id, which is the session key of HELLO
};
