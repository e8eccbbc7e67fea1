// The category "DEVICE": lists capture devices, reads and sets their modes, and serves the topic "tk_status".
// A device is monitored exactly while some client subscribes to it.
#pragma once
#include "service/Halvorin/Actions/BaseActionExecutor.h"
#include "service/Halvorin/Devices/IDeviceProvider.h"
#include <QMap>

class DeviceActionExecutor : public BaseActionExecutor {
public:
    explicit DeviceActionExecutor(IDeviceProvider& provider);

    void execute(const QString& clientId, const QString& type, const QJsonObject& payload) override;
    void setActiveKeys(const QStringList& activeKeys) override;
    void collectSubscribedData(QJsonObject& out) override;

private:
    IDeviceProvider& m_provider;
    QMap<QString, QJsonObject> m_states; // the latest record of each monitored device
};
