#include "service/Halvorin/Server/WSServerManager.h"
#include "service/Halvorin/Core/ConfigRepository.h"
#include "service/Halvorin/Core/Identity.h"
#include <QJsonDocument>
#include <QUuid>
#include <QWebSocket>

namespace {

// Several times the list of a large menu with its icons.
constexpr qint64 largestBacklog = 32 << 20;
constexpr int longestName = 100;

QString envelope(const QString& type, const QJsonObject& payload)
{
    const QJsonObject message{
        {"type", type}, {"payload", payload}, {"timestamp", QDateTime::currentSecsSinceEpoch()}};
    return QJsonDocument(message).toJson(QJsonDocument::Compact);
}

// A phone that sleeps stays connected but does not read, and its messages would pile up without limit.
void send(QWebSocket& socket, const QString& text)
{
    if (socket.bytesToWrite() <= largestBacklog) {
        socket.sendTextMessage(text);
        return;
    }
    qWarning("Closing the connection of a client that does not read its messages.");
    socket.abort();
}

void send(QWebSocket& socket, const QString& type, const QJsonObject& payload)
{
    send(socket, envelope(type, payload));
}

QString subscriptionKey(const QString& topic, const QJsonObject& params)
{
    const QString device = params["deviceId"].toString();
    return device.isEmpty() ? topic : topic + ':' + device;
}

int periodOf(const QString& frequency)
{
    static const QMap<QString, int> periods{{"REALTIME", 1}, {"BALANCED", 10}, {"POWER_SAVING", 60}};
    return periods.value(frequency);
}

} // namespace

WSServerManager::WSServerManager(quint16 port, QObject* parent)
    : QObject(parent), m_handshakes("Warrenhold Server", QWebSocketServer::NonSecureMode, this), m_port(port)
{
    Admission::refuseForeignOrigins(m_handshakes);
    connect(&m_handshakes, &QWebSocketServer::newConnection, this, &WSServerManager::onNewConnection);
}

WSServerManager::~WSServerManager()
{
    stop();
}

bool WSServerManager::start()
{
    if (!m_listener.isListening() && !m_listener.listen(QHostAddress::Any, m_port)) {
        qCritical() << "Failed to start WebSocket Server:" << m_listener.errorString();
        emit serverError(m_listener.errorString(), m_port);
        return false;
    }
    qDebug() << "WebSocket Server listening on port" << m_listener.serverPort();
    emit serverStarted(m_listener.serverPort());
    return true;
}

void WSServerManager::stop()
{
    if (!m_listener.isListening()) return;
    qInfo("Stopping WebSocket Server...");
    for (const QString& clientId : m_clients.keys()) closeClient(clientId);
    m_listener.close();
}

void WSServerManager::updateServerPort(quint16 port)
{
    m_port = port;
    stop();
    start();
}

void WSServerManager::onNewConnection()
{
    QWebSocket* const socket = m_handshakes.nextPendingConnection();
    if (!socket) return;
    socket->setParent(this);
    const QString clientId = QUuid::createUuid().toString(QUuid::WithoutBraces);
    m_clients.insert(clientId, {socket});
    Admission::restrict(*socket);
    connect(socket, &QWebSocket::textMessageReceived, this,
            [this, clientId](const QString& text) { processTextMessage(clientId, text); });
    // Queued, so that a socket that fails while it is written to does not change the table under a loop.
    connect(
        socket, &QWebSocket::disconnected, this, [this, clientId] { closeClient(clientId); },
        Qt::QueuedConnection);

    qDebug() << "New connection from" << Admission::addressOf(*socket) << ". Sending HELLO...";
    // Phones know the service by this platform name.
    send(*socket, "HELLO",
         {{"version", Identity::version},
          {"serverName", QSysInfo::machineHostName()},
          {"sessionKey", clientId},
          {"authRequired", ConfigRepository::instance().isPasswordEnabled()},
          {"platform", "windows"}});
}

void WSServerManager::processTextMessage(const QString& clientId, const QString& text)
{
    const auto client = m_clients.find(clientId);
    if (client == m_clients.end()) return;
    if (client->held) return client->held->append(text);
    const QJsonDocument document = QJsonDocument::fromJson(text.toUtf8());
    if (!document.isObject()) return;
    if (client->isIdentified)
        emit messageReceived(clientId, document.object());
    else if (document["type"] == "IDENTIFY")
        identify(clientId, document["payload"].toObject());
    else
        closeClient(clientId);
}

void WSServerManager::identify(const QString& clientId, const QJsonObject& payload)
{
    if (!ConfigRepository::instance().isPasswordEnabled()) return admit(clientId, payload);
    ClientInfo& client = m_clients[clientId];
    client.held.emplace();
    m_gate.enter(
        *client.socket, [=, this] { return checkPassword(clientId, payload); },
        [=, this] { refuse(clientId); });
}

bool WSServerManager::checkPassword(const QString& clientId, const QJsonObject& payload)
{
    if (!Admission::secretsEqual(payload["password"].toString(),
                                 ConfigRepository::instance().getAppPassword()))
        return false;
    const QStringList held = *std::exchange(m_clients[clientId].held, {});
    admit(clientId, payload);
    for (const QString& text : held) processTextMessage(clientId, text);
    return true;
}

void WSServerManager::refuse(const QString& clientId)
{
    send(*m_clients[clientId].socket, "IDENTIFIED",
         {{"status", "error"}, {"message", "Unauthorized: Password incorrect"}});
    closeClient(clientId);
}

void WSServerManager::admit(const QString& clientId, const QJsonObject& payload)
{
    ClientInfo& client = m_clients[clientId];
    // The name is cut so that a phone cannot fill the screen or the log with it.
    const QString name = payload["deviceName"].toString().simplified().left(longestName);
    const QString deviceId = payload["deviceId"].toString();
    client.isIdentified = true;
    m_listener.admit(*client.socket);
    qDebug() << "Client identified:" << name << "(" << deviceId << ")";
    send(*client.socket, "IDENTIFIED", {{"status", "ok"}});
    emit clientIdentified(clientId, Admission::addressOf(*client.socket), name, deviceId);
}

void WSServerManager::closeClient(const QString& clientId)
{
    const ClientInfo client = m_clients.take(clientId);
    if (!client.socket) return;
    client.socket->disconnect(this);
    client.socket->close();
    client.socket->deleteLater();
    if (!client.isIdentified) return;
    qInfo("Client disconnected.");
    emit clientDisconnected(clientId);
    reportSubscriptions();
}

void WSServerManager::broadcastEvent(const QString& eventType, const QJsonObject& eventData)
{
    const QString text = envelope("EVENT", {{"eventType", eventType}, {"eventData", eventData}});
    for (const ClientInfo& client : std::as_const(m_clients))
        if (client.isIdentified) send(*client.socket, text);
}

void WSServerManager::sendMessage(const QString& clientId, const QString& type, const QJsonObject& payload)
{
    const auto client = m_clients.constFind(clientId);
    if (client == m_clients.cend() || !client->isIdentified) return;
    send(*client->socket, type, payload);
    client->socket->flush(); // saves a turn of the event loop
}

void WSServerManager::subscribe(const QString& clientId, const QString& topic, const QString& frequency,
                                const QJsonObject& params)
{
    const auto client = m_clients.find(clientId);
    if (client == m_clients.end() || !client->isIdentified) return;
    const QString key = subscriptionKey(topic, params);
    client->subscriptions.insert(key, {periodOf(frequency)});
    qDebug() << "Subscribed:" << key;
    reportSubscriptions();
}

void WSServerManager::unsubscribe(const QString& clientId, const QString& topic, const QJsonObject& params)
{
    const auto client = m_clients.find(clientId);
    const QString key = subscriptionKey(topic, params);
    if (client == m_clients.end() || !client->subscriptions.remove(key)) return;
    qDebug() << "Unsubscribed:" << key;
    reportSubscriptions();
}

void WSServerManager::processTicks(const QJsonObject& topicDataCache)
{
    for (ClientInfo& client : m_clients) {
        for (auto [key, subscription] : client.subscriptions.asKeyValueRange()) {
            if (subscription.period == 0) continue;
            subscription.tickCount = (subscription.tickCount + 1) % subscription.period;
            if (subscription.tickCount != 0 || !topicDataCache.contains(key)) continue;
            send(*client.socket, "EVENT",
                 {{"eventType", "SUBSCRIBED_DATA_UPDATE"},
                  {"topic", key},
                  {"data", topicDataCache[key].toObject()}});
        }
    }
}

QStringList WSServerManager::getActiveSubscriptionKeys() const
{
    QStringList keys;
    for (const ClientInfo& client : m_clients) keys += client.subscriptions.keys();
    keys.removeDuplicates();
    return keys;
}

void WSServerManager::reportSubscriptions()
{
    int total = 0;
    for (const ClientInfo& client : std::as_const(m_clients)) total += int(client.subscriptions.size());
    emit subscriptionCountChanged(total, getActiveSubscriptionKeys());
}
