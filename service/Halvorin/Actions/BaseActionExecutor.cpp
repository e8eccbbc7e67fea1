#include "service/Halvorin/Actions/BaseActionExecutor.h"

void BaseActionExecutor::executeCommon(const QString& category, const QString& clientId, const QString& type,
                                       const QJsonObject& payload)
{
    const QString topic = payload["topic"].toString();
    const QJsonObject params = payload["params"].toObject();
    if (type == "SUBSCRIBE") {
        const QString frequency = payload["frequency"].toString("BALANCED");
        emit actionLogged(
            clientId, QString("Executing %1 | SUBSCRIBE: Topic:%2 Freq:%3").arg(category, topic, frequency));
        emit requestSubscribe(clientId, topic, frequency, params);
    } else if (type == "UNSUBSCRIBE") {
        emit actionLogged(clientId, QString("Executing %1 | UNSUBSCRIBE: Topic:%2").arg(category, topic));
        emit requestUnsubscribe(clientId, topic, params);
    } else {
        emit actionLogged(clientId, QString("Unknown %1 action: %2").arg(category, type));
    }
}
