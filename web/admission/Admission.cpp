#include "web/admission/Admission.h"
#include "web/admission/RefusalLog.h"
#include <QCryptographicHash>
#include <QNetworkInterface>
#include <QRandomGenerator>
#include <QTcpSocket>
#include <QTimer>
#include <QWebSocket>
#include <QWebSocketCorsAuthenticator>
#include <QWebSocketServer>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <openssl/crypto.h>
#include <sys/socket.h>

static constexpr char deadlineName[] = "identifyDeadline";

// A phone that leaves the network closes nothing: the system asks after a silence of 30 s whether it is still
// there. One that only sleeps answers.
static void closeWhenVanished(const QTcpSocket& connection)
{
    const int descriptor = int(connection.socketDescriptor());
    const auto set = [=](int level, int option, int value) {
        setsockopt(descriptor, level, option, &value, sizeof value);
    };
    set(SOL_SOCKET, SO_KEEPALIVE, 1);
    set(IPPROTO_TCP, TCP_KEEPIDLE, 30);
    set(IPPROTO_TCP, TCP_KEEPINTVL, 10);
    set(IPPROTO_TCP, TCP_KEEPCNT, 3);
    set(IPPROTO_TCP, TCP_USER_TIMEOUT, 60'000); // while something is being sent, there are no such questions
}

// Names are not resolved, nor compared with the Host header: a foreign site can point its own name at this
// machine.
bool Admission::isAllowedOrigin(const QString& origin)
{
    if (origin.isEmpty()) return true;
    const QUrl url(origin, QUrl::StrictMode);
    if (url.scheme() == "file") return true; // an app's web view; for a local page, browsers send "null"
    const QString host = url.host(), machine = QSysInfo::machineHostName().toLower();
    if (host == "localhost" || host == machine || host == machine + ".local") return true;
    const QHostAddress address(host);
    return address.isLoopback() || (!address.isNull() && QNetworkInterface::allAddresses().contains(address));
}

void Admission::refuseForeignOrigins(QWebSocketServer& server, std::function<bool()> isOpen)
{
    QObject::connect(&server, &QWebSocketServer::originAuthenticationRequired,
                     [isOpen = std::move(isOpen),
                      refusals = std::make_shared<RefusalLog>()](QWebSocketCorsAuthenticator* request) {
                         request->setAllowed((isOpen && !isOpen()) || isAllowedOrigin(request->origin()));
                         if (!request->allowed())
                             refusals->add("Refused a connection from the web page",
                                           request->origin().left(200));
                     });
}

Admission::Listener::Listener(QWebSocketServer& server)
{
    connect(this, &QTcpServer::newConnection, &server, [this, &server] {
        while (QTcpSocket* connection = nextPendingConnection()) forward(*connection, server);
    });
}

void Admission::Listener::forward(QTcpSocket& connection, QWebSocketServer& server)
{
    m_waiting.removeIf([](const QTcpSocket* waiting) { return !waiting || !waiting->isValid(); });
    if (m_waiting.size() >= unidentifiedPeers) dropOne();
    m_waiting << &connection;
    closeWhenVanished(connection);
    // For a peer that never completes its handshake; all others meet the earlier deadline of restrict().
    QTimer::singleShot(2 * identifyTimeout, &connection, [this, &connection] {
        if (m_waiting.removeOne(&connection)) connection.abort();
    });
    server.handleConnection(&connection);
}

// The oldest connection of the computer that has the most.
void Admission::Listener::dropOne()
{
    QHash<QHostAddress, int> counts;
    for (const QTcpSocket* waiting : m_waiting) ++counts[waiting->peerAddress()];
    const auto most = std::ranges::max_element(
        m_waiting, {}, [&](const QTcpSocket* waiting) { return counts[waiting->peerAddress()]; });
    QTcpSocket* const dropped = *most;
    m_waiting.erase(most);
    dropped->abort();
}

// A QWebSocket does not reveal its TCP socket, so that is found by the peer's address and port.
void Admission::Listener::admit(QWebSocket& socket)
{
    m_waiting.removeIf([&](const QTcpSocket* waiting) {
        return waiting && waiting->peerPort() == socket.peerPort() &&
               waiting->peerAddress() == socket.peerAddress();
    });
    Admission::admit(socket);
}

void Admission::restrict(QWebSocket& socket, std::chrono::milliseconds timeout)
{
    socket.setMaxAllowedIncomingFrameSize(unidentifiedBytes);
    socket.setMaxAllowedIncomingMessageSize(unidentifiedBytes);
    socket.setReadBufferSize(2 * unidentifiedBytes); // bounds the work of one turn of the event loop
    const auto drop = [&socket] {
        socket.close();
        socket.abort(); // a peer that does not read would keep an orderly close waiting
    };
    auto* deadline = new QTimer(&socket);
    deadline->setObjectName(deadlineName);
    deadline->setSingleShot(true);
    deadline->callOnTimeout(drop);
    deadline->start(timeout);

    const auto count = [deadline, drop, total = std::make_shared<quint64>()](qint64 bytes) {
        constexpr int frameHeader = 6;
        *total += frameHeader + bytes;
        if (*total <= unidentifiedBytes || !deadline->isActive()) return;
        deadline->stop();
        drop();
    };
    QObject::connect(&socket, &QWebSocket::textFrameReceived, deadline,
                     [=](const QString& text) { count(text.size()); });
    QObject::connect(&socket, &QWebSocket::binaryFrameReceived, deadline,
                     [=](const QByteArray& data) { count(data.size()); });
    QObject::connect(&socket, &QWebSocket::pong, deadline,
                     [=](quint64, const QByteArray& data) { count(data.size()); });
    // Qt answers pings without a signal, so they are counted by their answers.
    QObject::connect(&socket, &QWebSocket::bytesWritten, deadline, count);
}

void Admission::admit(QWebSocket& socket)
{
    socket.setMaxAllowedIncomingFrameSize(QWebSocket::maxIncomingFrameSize());
    socket.setMaxAllowedIncomingMessageSize(QWebSocket::maxIncomingMessageSize());
    socket.setReadBufferSize(0);
    if (auto* deadline = socket.findChild<QTimer*>(deadlineName)) deadline->stop();
}

// The listener takes both protocols, and so reports an IPv4 peer as "::ffff:192.168.1.20".
QString Admission::addressOf(const QWebSocket& socket)
{
    bool isV4 = false;
    const quint32 v4 = socket.peerAddress().toIPv4Address(&isV4);
    return (isV4 ? QHostAddress(v4) : socket.peerAddress()).toString();
}

QString Admission::randomPassword()
{
    const QLatin1String alphabet("ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789");
    QString password;
    while (password.size() < 8) password += alphabet[QRandomGenerator::system()->bounded(alphabet.size())];
    return password;
}

// Digests have one length, so the time does not reveal the length of the secret either.
bool Admission::secretsEqual(const QString& given, const QString& expected)
{
    const QByteArray one = QCryptographicHash::hash(given.toUtf8(), QCryptographicHash::Sha256);
    const QByteArray other = QCryptographicHash::hash(expected.toUtf8(), QCryptographicHash::Sha256);
    return CRYPTO_memcmp(one.data(), other.data(), one.size()) == 0;
}
