#include "service/Halvorin/Actions/DeviceActionExecutor.h"
#include <QJsonDocument>
#include <QPointer>

namespace {

constexpr QLatin1String statusPrefix("tk_status:");

using Finish = IDeviceProvider::Reply<QJsonObject>;
using Action = std::function<void(IDeviceProvider&, const QJsonObject& payload, Finish)>;

Action list(void (IDeviceProvider::*operation)(IDeviceProvider::Reply<QJsonArray>), const char* member)
{
    return [=](IDeviceProvider& provider, const QJsonObject&, Finish finish) {
        (provider.*operation)([=](const QJsonArray& records) { finish({{member, records}}); });
    };
}

void getState(IDeviceProvider& provider, const QJsonObject& payload, Finish finish)
{
    provider.getDeviceState(payload["id"].toString(), finish);
}

Action getMode(DeviceMode which)
{
    return [=](IDeviceProvider& provider, const QJsonObject& payload, Finish finish) {
        provider.getMode(which, payload["id"].toString(), finish);
    };
}

Action setMode(DeviceMode which, const char* failure)
{
    return [=](IDeviceProvider& provider, const QJsonObject& payload, Finish finish) {
        const QString id = payload["id"].toString();
        const QJsonValue mode = payload["mode"];
        provider.setMode(which, id, mode.isString() ? mode.toString().toInt() : mode.toInt(), [=](bool done) {
            finish({{"id", id}, {"error", done ? 0 : -1}, {"message", done ? "success" : failure}});
        });
    };
}

const QHash<QString, Action> actions{
    {"GET_DEVICE_LIST", list(&IDeviceProvider::getDeviceList, "devices")},
    {"GET_DEVICE_INFO", getState},
    {"GET_OCCUPY_APP", list(&IDeviceProvider::getOccupyApp, "occupys")},
    {"GET_DEVICE_SOURCE_MODE", getMode(DeviceMode::Source)},
    {"SET_DEVICE_SOURCE_MODE", setMode(DeviceMode::Source, "Failed to set mode or device not found")},
    {"GET_DEVICE_HDCP_MODE", getMode(DeviceMode::Hdcp)},
    {"SET_DEVICE_HDCP_MODE", setMode(DeviceMode::Hdcp, "Failed to set HDCP mode or device not found")},
    {"GET_DEVICE_EDID_SPLITTER_MODE", getMode(DeviceMode::EdidSplitter)},
    {"SET_DEVICE_EDID_SPLITTER_MODE",
     setMode(DeviceMode::EdidSplitter, "Failed to set EDID splitter mode or device not found")},
};

} // namespace

DeviceActionExecutor::DeviceActionExecutor(IDeviceProvider& provider) : m_provider(provider)
{
    connect(&provider, &IDeviceProvider::deviceStateUpdated, this,
            [this](const QString& deviceId, const QJsonObject& state) {
                if (m_states.contains(deviceId)) m_states[deviceId] = state;
            });
}

void DeviceActionExecutor::execute(const QString& clientId, const QString& type, const QJsonObject& payload)
{
    const auto action = actions.find(type);
    if (action == actions.end()) return executeCommon("DEVICE", clientId, type, payload);
    emit actionLogged(clientId, "Executing DEVICE | " + type);
    (*action)(m_provider, payload, [self = QPointer(this), clientId, type](const QJsonObject& result) {
        if (!self) return;
        emit self->actionFinished(clientId, type, result);
        emit self->actionLogged(clientId, "DEVICE | " + type + " Result: " +
                                              QJsonDocument(result).toJson(QJsonDocument::Compact));
    });
}

void DeviceActionExecutor::setActiveKeys(const QStringList& activeKeys)
{
    QMap<QString, QJsonObject> unwanted = std::exchange(m_states, {});
    for (const QString& key : activeKeys) {
        if (!key.startsWith(statusPrefix)) continue;
        const QString deviceId = key.mid(statusPrefix.size());
        if (unwanted.contains(deviceId)) {
            m_states[deviceId] = unwanted.take(deviceId);
        } else {
            m_states[deviceId] = {{"status", "initializing"}};
            m_provider.startMonitoring(deviceId);
        }
    }
    for (const QString& deviceId : unwanted.keys()) m_provider.stopMonitoring(deviceId);
}

void DeviceActionExecutor::collectSubscribedData(QJsonObject& out)
{
    for (const auto [deviceId, state] : m_states.asKeyValueRange()) out[statusPrefix + deviceId] = state;
}
