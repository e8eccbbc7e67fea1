// The rules for a WebSocket peer that has not proved who it is. They know nothing of the protocol.
#pragma once
#include <QString>
#include <chrono>

class QWebSocket;
class QWebSocketServer;

namespace Admission {

inline constexpr quint64 unidentifiedBytes = 64 * 1024;
inline constexpr std::chrono::seconds identifyTimeout(30);

// Browsers let any page open a WebSocket to this machine, and name the page in the Origin header. Native
// clients send none, or repeat the server's address. True unless the origin is a page from another host.
bool isAllowedOrigin(const QString& origin);
void refuseForeignOrigins(QWebSocketServer& server);

// Closes the socket when its traffic exceeds the limit above, in one message or in many, or when it is not
// admitted in time.
void restrict(QWebSocket& socket, std::chrono::milliseconds timeout = identifyTimeout);
// Lifts both limits.
void admit(QWebSocket& socket);

// Takes the same time wherever the texts differ.
bool secretsEqual(const QString& given, const QString& expected);

} // namespace Admission
