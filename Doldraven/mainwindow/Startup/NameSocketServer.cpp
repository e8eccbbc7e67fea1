#include "Doldraven/mainwindow/Startup/NameSocketServer.h"
#include <QDebug>

NameSocketServer::NameSocketServer(const QString& socketPath)
{
    QLocalServer::removeServer(socketPath);
    m_server.setSocketOptions(QLocalServer::UserAccessOption);
    if (!m_server.listen(socketPath))
        qWarning() << "Cannot listen on" << socketPath << m_server.errorString();
    connect(&m_server, &QLocalServer::newConnection, this, &NameSocketServer::acceptClients);
}

void NameSocketServer::acceptClients()
{
    while (QLocalSocket* client = m_server.nextPendingConnection()) {
        connect(client, &QLocalSocket::readyRead, this, [this, client] { readClient(client); });
        connect(client, &QLocalSocket::disconnected, client, &QObject::deleteLater);
    }
}

void NameSocketServer::readClient(QLocalSocket* client)
{
    const QByteArray command = client->readAll();
    qInfo() << "NameSocketServer received" << command.left(64);
    if (command == openCommand)
        emit CommandToOpenAp(client);
    else if (command == "CommandToSwitchAutoFraming")
        emit CommandToSwitchAutoFraming(client);
}
