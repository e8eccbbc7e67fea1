// The rules for a WebSocket peer that has not proved who it is. They know nothing of the protocol.
#pragma once
#include "platform/api.h"
#include <QPointer>
#include <QTcpServer>
#include <chrono>
#include <functional>

class QWebSocket;
class QWebSocketServer;

namespace Admission {

inline constexpr quint64 unidentifiedBytes = 64 * 1024;
inline constexpr std::chrono::seconds identifyTimeout(30);
inline constexpr int unidentifiedPeers = 64;

// Browsers let any page open a WebSocket to this machine, and name the page in the Origin header. Native
// clients send none, or repeat the server's address. True unless the origin is a page from another host.
VC_API bool isAllowedOrigin(const QString& origin);
// With `isOpen`, only while that returns true.
VC_API void refuseForeignOrigins(QWebSocketServer& server, std::function<bool()> isOpen = {});

// Accepts the connections of a WebSocket server. When too many wait to be admitted it closes the oldest of
// the computer that has the most, so that strangers can neither use up the process's file descriptors nor
// lock another peer out. A peer that vanishes from the network is disconnected within about a minute.
class VC_API Listener : public QTcpServer {
public:
    explicit Listener(QWebSocketServer& server);

    // Exempts the connection from this limit, and from those of restrict().
    void admit(QWebSocket& socket);

private:
    void forward(QTcpSocket& connection, QWebSocketServer& server);
    void dropOne();

    QList<QPointer<QTcpSocket>> m_waiting; // oldest first
};

// Closes the socket when its traffic exceeds the limit above, in one message or in many, or when it is not
// admitted in time.
VC_API void restrict(QWebSocket& socket, std::chrono::milliseconds timeout = identifyTimeout);
// Lifts both limits.
VC_API void admit(QWebSocket& socket);

// The peer's address, for the log and the user.
VC_API QString addressOf(const QWebSocket& socket);

// Eight letters and digits.
VC_API QString randomPassword();
// Takes the same time wherever the texts differ.
VC_API bool secretsEqual(const QString& given, const QString& expected);

} // namespace Admission
