#include "Doldraven/Manager/Remote/RemoteServer.h"
#include "Doldraven/Util/Settings/Constants.h"
#include <QWebSocket>

// Far more than any request needs, and little enough to be decoded without a noticeable pause.
static constexpr quint64 largestMessage = 64 << 10;

RemoteServer::RemoteServer() : m_handshakes(PRODUCT_SHORT_NAME, QWebSocketServer::NonSecureMode)
{
    m_handshakes.setSupportedSubprotocols({RemoteProtocol::jsonName, RemoteProtocol::messagePackName});
    Admission::refuseForeignOrigins(m_handshakes, [this] { return !m_secret.isRequired(); });
    connect(&m_handshakes, &QWebSocketServer::newConnection, this, &RemoteServer::onNewConnection);
}

bool RemoteServer::listen(quint16 port)
{
    stopListening();
    return m_listener.listen(QHostAddress::Any, port);
}

void RemoteServer::onNewConnection()
{
    while (QWebSocket* const socket = m_handshakes.nextPendingConnection()) {
        Admission::restrict(*socket);
        auto* const client = new RemoteClient(socket, m_secret, m_gate, this);
        connect(client, &RemoteClient::requested, this, &RemoteServer::requested);
        connect(client, &RemoteClient::identified, this, [this, socket] {
            m_listener.admit(*socket);
            socket->setMaxAllowedIncomingFrameSize(largestMessage);
            socket->setMaxAllowedIncomingMessageSize(largestMessage);
            socket->setReadBufferSize(2 * largestMessage);
        });
    }
}

void RemoteServer::closeClients(const QString& reason)
{
    for (RemoteClient* const client : clients()) client->close(RemoteProtocol::GoingAway, reason);
}

// Queued, so that an event follows the response to the request that caused it.
void RemoteServer::broadcast(int intent, const QString& type, const QJsonObject& data)
{
    QMetaObject::invokeMethod(
        this,
        [=, this] {
            for (RemoteClient* const client : clients()) client->sendEvent(intent, type, data);
        },
        Qt::QueuedConnection);
}
