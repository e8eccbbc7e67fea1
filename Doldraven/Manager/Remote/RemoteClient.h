// One connection of remote control. It greets the client, admits it once it has identified itself, and then
// passes its requests on; nothing else is accepted before that. It handles one message in each turn of the
// event loop, so that a flood of them does not freeze the window. It deletes itself once the connection has
// ended and all that came before is done.
#pragma once
#include "Doldraven/Manager/Remote/RemoteProtocol.h"
#include <QObject>
#include <QQueue>
#include <optional>

class PasswordGate;
class QWebSocket;

// What a client must know. Only a salted digest of the password is kept.
class RemoteSecret {
public:
    RemoteSecret() = default; // nothing is asked
    explicit RemoteSecret(const QString& password);

    bool isRequired() const { return !m_digest.isEmpty(); }
    const QString& salt() const { return m_salt; }
    bool accepts(const QString& challenge, const QString& answer) const;
    static QString randomText();

private:
    QString m_salt;
    QString m_digest;
};

class RemoteClient : public QObject {
    Q_OBJECT
public:
    // Takes ownership of the socket.
    RemoteClient(QWebSocket* socket, const RemoteSecret& secret, PasswordGate& gate, QObject* parent);

    QWebSocket& socket() const { return *m_socket; }
    void sendEvent(int intent, const QString& type, const QJsonObject& data);
    void close(int code, const QString& reason);

signals:
    void identified();
    void requested(const QString& type, const QJsonObject& data, const RemoteReply& reply);

private:
    struct Batch;

    void enqueue(const QByteArray& message);
    void handleLater();
    void handleNext();
    void receive(const std::optional<QJsonObject>& message);
    void identify(const QJsonObject& data);
    bool checkPassword(const QJsonObject& data);
    void admit(const QJsonObject& data);
    void subscribe(const QJsonObject& data);
    void handleRequest(const QJsonObject& request);
    void handleBatch(const QJsonObject& request);
    void runNext(const std::shared_ptr<Batch>& batch);
    void send(RemoteProtocol::Op op, const QJsonObject& data);

    QWebSocket* const m_socket;
    const RemoteSecret m_secret;
    PasswordGate& m_gate;
    const QString m_challenge;
    const bool m_binary;
    QQueue<QByteArray> m_waiting;
    bool m_scheduled = false;        // handleNext() will run
    bool m_awaitingPassword = false; // messages wait until the password has been checked
    bool m_disconnected = false;
    bool m_identified = false;
    bool m_closing = false;
    int m_subscriptions = RemoteProtocol::AllEvents;
};
