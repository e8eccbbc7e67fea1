// The reference for bench-companion.js: a bare Qt WebSocket server that returns each text. It prints its
// port.
#include <QCoreApplication>
#include <QWebSocket>
#include <QWebSocketServer>
#include <iostream>

int main(int argc, char** argv)
{
    const QCoreApplication application(argc, argv);
    QWebSocketServer server("echo", QWebSocketServer::NonSecureMode);
    if (!server.listen()) return 1;
    QObject::connect(&server, &QWebSocketServer::newConnection, [&] {
        QWebSocket* const socket = server.nextPendingConnection();
        QObject::connect(socket, &QWebSocket::textMessageReceived, socket, &QWebSocket::sendTextMessage);
    });
    std::cout << server.serverPort() << std::endl;
    return QCoreApplication::exec();
}
