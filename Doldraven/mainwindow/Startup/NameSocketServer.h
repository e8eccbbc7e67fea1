// Receives the commands that other processes of the same user send to the running instance.
// A command is the whole content of one read; anything else is logged and ignored.
#pragma once
#include <QLocalServer>
#include <QLocalSocket>

class NameSocketServer : public QObject {
    Q_OBJECT
public:
    static constexpr char openCommand[] = "CommandToOpenAp";

    // Replaces a socket file left by a crash, so the caller must already be the only instance.
    explicit NameSocketServer(const QString& socketPath);

signals:
    void CommandToOpenAp(QLocalSocket* socket);
    void CommandToSwitchAutoFraming(QLocalSocket* socket);

private:
    void acceptClients();
    void readClient(QLocalSocket* client);

    QLocalServer m_server;
};
