// The WebSocket server of remote control: it listens, and keeps the connections. Clients see the changes that
// a request makes as events after the response.
#pragma once
#include "Doldraven/Manager/Remote/RemoteClient.h"
#include "web/admission/Admission.h"
#include "web/admission/PasswordGate.h"
#include <QWebSocketServer>

class RemoteServer : public QObject {
    Q_OBJECT
public:
    RemoteServer();

    // On all addresses of this computer.
    [[nodiscard]] bool listen(quint16 port);
    void stopListening() { m_listener.close(); }
    int port() const { return m_listener.isListening() ? m_listener.serverPort() : 0; }
    QString errorString() const { return m_listener.errorString(); }

    // Applies to later connections. Without a password, web pages of other hosts are refused.
    void setSecret(const RemoteSecret& secret) { m_secret = secret; }
    void closeClients(const QString& reason);
    // Sends an event to the clients that subscribed to this intent.
    void broadcast(int intent, const QString& type, const QJsonObject& data);

signals:
    void requested(const QString& type, const QJsonObject& data, const RemoteReply& reply);

private:
    void onNewConnection();
    QList<RemoteClient*> clients() const { return findChildren<RemoteClient*>(Qt::FindDirectChildrenOnly); }

    QWebSocketServer m_handshakes;
    Admission::Listener m_listener{m_handshakes};
    RemoteSecret m_secret;
    PasswordGate m_gate;
};
