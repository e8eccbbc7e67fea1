#include "Doldraven/Manager/Remote/RemoteCodec.h"
#include <QJsonArray>
#include <QJsonDocument>
#include <nlohmann/json.hpp>

namespace {

using nlohmann::json;

constexpr int deepestNesting = 64;

// Builds Qt's values from what the MessagePack parser reports. That parser is recursive; returning false
// stops it.
class QtBuilder : public nlohmann::json_sax<json> {
public:
    const QJsonValue& result() const { return m_result; }

    bool null() override { return add(QJsonValue::Null); }
    bool boolean(bool value) override { return add(value); }
    bool number_integer(number_integer_t value) override { return add(qint64(value)); }
    bool number_unsigned(number_unsigned_t value) override
    {
        return add(value <= quint64(std::numeric_limits<qint64>::max()) ? QJsonValue(qint64(value))
                                                                        : QJsonValue(double(value)));
    }
    bool number_float(number_float_t value, const string_t&) override { return add(value); }
    bool string(string_t& value) override { return add(QString::fromStdString(value)); }
    bool binary(binary_t&) override { return false; }

    bool start_object(std::size_t) override { return open(false); }
    bool key(string_t& name) override
    {
        m_open.back().key = QString::fromStdString(name);
        return true;
    }
    bool end_object() override { return close(); }
    bool start_array(std::size_t) override { return open(true); }
    bool end_array() override { return close(); }
    bool parse_error(std::size_t, const std::string&, const json::exception&) override { return false; }

private:
    struct Level {
        bool isArray;
        QJsonArray array;
        QJsonObject object;
        QString key;
    };

    bool open(bool isArray)
    {
        if (m_open.size() >= deepestNesting) return false;
        m_open.push_back({isArray, {}, {}, {}});
        return true;
    }
    bool close()
    {
        const Level level = std::move(m_open.back());
        m_open.pop_back();
        return add(level.isArray ? QJsonValue(level.array) : QJsonValue(level.object));
    }
    bool add(const QJsonValue& value)
    {
        if (m_open.empty())
            m_result = value;
        else if (m_open.back().isArray)
            m_open.back().array.append(value);
        else
            m_open.back().object.insert(m_open.back().key, value);
        return true;
    }

    std::vector<Level> m_open;
    QJsonValue m_result;
};

} // namespace

std::optional<QJsonObject> RemoteCodec::fromJson(const QByteArray& text)
{
    const QJsonDocument document = QJsonDocument::fromJson(text); // refuses deep nesting by itself
    return document.isObject() ? std::optional(document.object()) : std::nullopt;
}

std::optional<QJsonObject> RemoteCodec::fromMessagePack(const QByteArray& data)
{
    QtBuilder builder;
    const bool complete = json::sax_parse(data.begin(), data.end(), &builder, json::input_format_t::msgpack);
    return complete && builder.result().isObject() ? std::optional(builder.result().toObject())
                                                   : std::nullopt;
}

QByteArray RemoteCodec::toJson(const QJsonObject& message)
{
    return QJsonDocument(message).toJson(QJsonDocument::Compact);
}

QByteArray RemoteCodec::toMessagePack(const QJsonObject& message)
{
    const QByteArray text = toJson(message);
    const std::vector<std::uint8_t> data = json::to_msgpack(json::parse(text.begin(), text.end()));
    return QByteArray(reinterpret_cast<const char*>(data.data()), qsizetype(data.size()));
}
