// The two encodings of a message: JSON text and MessagePack. Both decoders return nothing for data that is
// not exactly one object, or that is nested so deeply that handling it could exhaust the stack.
#pragma once
#include <QJsonObject>
#include <optional>

namespace RemoteCodec {

std::optional<QJsonObject> fromJson(const QByteArray& text);
std::optional<QJsonObject> fromMessagePack(const QByteArray& data);
QByteArray toJson(const QJsonObject& message);
QByteArray toMessagePack(const QJsonObject& message);

} // namespace RemoteCodec
