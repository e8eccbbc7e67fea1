// The vocabulary of obs-websocket 5, the protocol of remote control.
#pragma once
#include <QJsonObject>
#include <functional>

namespace RemoteProtocol {

inline constexpr char jsonName[] = "obswebsocket.json";
inline constexpr char messagePackName[] = "obswebsocket.msgpack";
inline constexpr char version[] = "5.0.0";
inline constexpr int rpcVersion = 1;

enum Op {
    Hello = 0,
    Identify = 1,
    Identified = 2,
    Reidentify = 3,
    Event = 5,
    Request = 6,
    RequestResponse = 7,
    RequestBatch = 8,
    RequestBatchResponse = 9,
};

enum CloseCode {
    GoingAway = 1001,
    Undecodable = 4002,
    MissingField = 4003,
    InvalidField = 4005,
    UnknownOp = 4006,
    NotIdentified = 4007,
    AlreadyIdentified = 4008,
    AuthenticationFailed = 4009,
    UnsupportedVersion = 4010,
};

// The bits of a client's subscription.
enum EventIntent {
    Scenes = 4,
    Inputs = 8,
    Outputs = 64,
    SceneItems = 128,
    AllEvents = 0xFFF,
};

} // namespace RemoteProtocol

// The result of a request.
struct RemoteResponse {
    enum Code {
        Success = 100,
        UnknownRequest = 204,
        NotReady = 207,
        MissingField = 300,
        InvalidField = 400,
        NoDirectorMode = 506,
        NotFound = 600,
        AlreadyExists = 601,
        CreationFailed = 700,
        ActionFailed = 701,
    };

    RemoteResponse(const QJsonObject& data = {}) : data(data) {}
    RemoteResponse(Code code, const QString& comment) : code(code), comment(comment) {}

    Code code = Success;
    QString comment;
    QJsonObject data;
};

// Called once, maybe later. The client may be gone by then.
using RemoteReply = std::function<void(const RemoteResponse& response)>;
