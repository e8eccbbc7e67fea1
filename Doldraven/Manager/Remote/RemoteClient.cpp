#include "Doldraven/Manager/Remote/RemoteClient.h"
#include "Doldraven/Manager/Remote/RemoteCodec.h"
#include "web/admission/Admission.h"
#include "web/admission/PasswordGate.h"
#include <QCryptographicHash>
#include <QJsonArray>
#include <QRandomGenerator>
#include <QTimer>
#include <QWebSocket>

using namespace RemoteProtocol;

namespace {

constexpr qint64 largestBacklog = 16 << 20;
constexpr int mostWaiting = 1000;
constexpr std::chrono::seconds closeTimeout(5);

QString digest(const QString& text)
{
    return QCryptographicHash::hash(text.toUtf8(), QCryptographicHash::Sha256).toBase64();
}

// Some clients send null for the fields that they leave out.
QJsonObject dataOf(const QJsonObject& request)
{
    const QJsonObject sent = request["requestData"].toObject();
    QJsonObject data;
    for (auto field = sent.begin(); field != sent.end(); ++field)
        if (!field.value().isNull()) data.insert(field.key(), field.value());
    return data;
}

QJsonObject describe(const QJsonObject& request, const RemoteResponse& response)
{
    QJsonObject status{{"result", response.code == RemoteResponse::Success}, {"code", response.code}};
    if (!response.comment.isEmpty()) status["comment"] = response.comment;
    QJsonObject result{{"requestType", request["requestType"]}, {"requestStatus", status}};
    if (request.contains("requestId")) result["requestId"] = request["requestId"];
    if (!response.data.isEmpty()) result["responseData"] = response.data;
    return result;
}

} // namespace

RemoteSecret::RemoteSecret(const QString& password)
    : m_salt(randomText()), m_digest(digest(password + m_salt))
{
}

bool RemoteSecret::accepts(const QString& challenge, const QString& answer) const
{
    return Admission::secretsEqual(answer, digest(m_digest + challenge));
}

QString RemoteSecret::randomText()
{
    std::array<quint32, 8> bytes;
    QRandomGenerator::system()->fillRange(bytes.data(), bytes.size());
    return QByteArray(reinterpret_cast<const char*>(bytes.data()), sizeof bytes).toBase64();
}

// The requests of a batch run one after another, each in a turn of the event loop of its own.
struct RemoteClient::Batch {
    QJsonValue id;
    bool haltOnFailure;
    QJsonArray requests;
    QJsonArray results;
    bool halted = false;
};

RemoteClient::RemoteClient(QWebSocket* socket, const RemoteSecret& secret, PasswordGate& gate,
                           QObject* parent)
    : QObject(parent), m_socket(socket), m_secret(secret), m_gate(gate),
      m_challenge(RemoteSecret::randomText()), m_binary(socket->subprotocol() == messagePackName)
{
    socket->setParent(this);
    connect(socket, &QWebSocket::disconnected, this, [this] {
        m_disconnected = true;
        handleLater();
    });
    connect(socket, &QWebSocket::textMessageReceived, this,
            [this](const QString& text) { m_binary ? receive({}) : enqueue(text.toUtf8()); });
    connect(socket, &QWebSocket::binaryMessageReceived, this,
            [this](const QByteArray& data) { m_binary ? enqueue(data) : receive({}); });

    QJsonObject hello{{"obsWebSocketVersion", version}, {"rpcVersion", rpcVersion}};
    if (m_secret.isRequired())
        hello["authentication"] = QJsonObject{{"challenge", m_challenge}, {"salt", m_secret.salt()}};
    send(Hello, hello);
}

void RemoteClient::enqueue(const QByteArray& message)
{
    if (m_waiting.size() >= mostWaiting) return close(TooMuch, "Wait for the responses.");
    m_waiting.enqueue(message);
    handleLater();
}

void RemoteClient::handleLater()
{
    if (!std::exchange(m_scheduled, true))
        QMetaObject::invokeMethod(this, &RemoteClient::handleNext, Qt::QueuedConnection);
}

void RemoteClient::handleNext()
{
    m_scheduled = false;
    if (m_closing || (m_awaitingPassword && m_disconnected)) m_waiting.clear();
    if (m_waiting.isEmpty()) {
        if (m_disconnected) deleteLater();
        return;
    }
    if (m_awaitingPassword) return;
    const QByteArray message = m_waiting.dequeue();
    if (!m_waiting.isEmpty() || m_disconnected) handleLater();
    receive(m_binary ? RemoteCodec::fromMessagePack(message) : RemoteCodec::fromJson(message));
}

void RemoteClient::receive(const std::optional<QJsonObject>& message)
{
    if (m_closing) return;
    if (!message) return close(Undecodable, "The message cannot be decoded.");
    const QJsonValue op = (*message)["op"], d = (*message)["d"];
    if (op.isUndefined() || d.isUndefined()) return close(MissingField, "A message needs \"op\" and \"d\".");
    if (!op.isDouble() || !d.isObject()) return close(InvalidField, "\"op\" or \"d\" has a wrong type.");

    const QJsonObject data = d.toObject();
    if (op == Identify) return identify(data);
    if (!m_identified) return close(NotIdentified, "Identify first.");
    if (op == Reidentify)
        subscribe(data);
    else if (op == Request)
        handleRequest(data);
    else if (op == RequestBatch)
        handleBatch(data);
    else
        close(UnknownOp, "Unknown \"op\".");
}

void RemoteClient::identify(const QJsonObject& data)
{
    if (m_identified) return close(AlreadyIdentified, "Already identified.");
    if (!data.contains("rpcVersion")) return close(MissingField, "\"rpcVersion\" is missing.");
    if (data["rpcVersion"] != rpcVersion) return close(UnsupportedVersion, "Unsupported \"rpcVersion\".");
    if (!m_secret.isRequired()) return admit(data);
    m_awaitingPassword = true;
    m_gate.enter(
        *m_socket, [this, data] { return checkPassword(data); },
        [this] { close(AuthenticationFailed, "Authentication failed."); });
}

bool RemoteClient::checkPassword(const QJsonObject& data)
{
    if (!m_secret.accepts(m_challenge, data["authentication"].toString())) return false;
    m_awaitingPassword = false;
    handleLater();
    admit(data);
    return true;
}

void RemoteClient::admit(const QJsonObject& data)
{
    m_identified = true;
    emit identified();
    subscribe(data);
}

void RemoteClient::subscribe(const QJsonObject& data)
{
    m_subscriptions = data["eventSubscriptions"].toInt(m_subscriptions);
    send(Identified, {{"negotiatedRpcVersion", rpcVersion}});
}

void RemoteClient::handleRequest(const QJsonObject& request)
{
    if (!request["requestType"].isString() || !request.contains("requestId"))
        return close(MissingField, "\"requestType\" or \"requestId\" is missing.");
    emit requested(request["requestType"].toString(), dataOf(request),
                   [client = QPointer(this), request](const RemoteResponse& response) {
                       if (client) client->send(RequestResponse, describe(request, response));
                   });
}

void RemoteClient::handleBatch(const QJsonObject& request)
{
    if (!request["requests"].isArray() || !request.contains("requestId"))
        return close(MissingField, "\"requests\" or \"requestId\" is missing.");
    runNext(std::make_shared<Batch>(
        Batch{request["requestId"], request["haltOnFailure"].toBool(), request["requests"].toArray()}));
}

void RemoteClient::runNext(const std::shared_ptr<Batch>& batch)
{
    if (batch->halted || batch->results.size() == batch->requests.size())
        return send(RequestBatchResponse, {{"requestId", batch->id}, {"results", batch->results}});

    const QJsonObject request = batch->requests[batch->results.size()].toObject();
    const auto reply = [client = QPointer(this), batch, request](const RemoteResponse& response) {
        batch->results.append(describe(request, response));
        batch->halted = batch->haltOnFailure && response.code != RemoteResponse::Success;
        if (client)
            QMetaObject::invokeMethod(
                client, [client, batch] { client->runNext(batch); }, Qt::QueuedConnection);
    };
    emit requested(request["requestType"].toString(), dataOf(request), reply);
}

void RemoteClient::sendEvent(int intent, const QString& type, const QJsonObject& data)
{
    if (m_identified && (m_subscriptions & intent))
        send(Event, {{"eventType", type}, {"eventIntent", intent}, {"eventData", data}});
}

void RemoteClient::send(Op op, const QJsonObject& data)
{
    if (m_closing || m_disconnected) return;
    const QJsonObject message{{"op", op}, {"d", data}};
    if (m_binary)
        m_socket->sendBinaryMessage(RemoteCodec::toMessagePack(message));
    else
        m_socket->sendTextMessage(QString::fromUtf8(RemoteCodec::toJson(message)));
    // A client that sleeps stays connected but does not read.
    if (m_socket->bytesToWrite() > largestBacklog) m_socket->abort();
}

void RemoteClient::close(int code, const QString& reason)
{
    if (std::exchange(m_closing, true)) return;
    // A peer that does not read would keep an orderly close waiting.
    QTimer::singleShot(closeTimeout, m_socket, &QWebSocket::abort);
    m_socket->close(QWebSocketProtocol::CloseCode(code), reason);
}
