// Routes each request {"category", "type", "payload"} to the executor of its category, and relays what the
// executors report. GUI thread only.
#pragma once
#include "service/Halvorin/Actions/BaseActionExecutor.h"
#include <functional>
#include <map>
#include <memory>

class ActionDispatcher : public QObject {
    Q_OBJECT
public:
    // `deviceName` gives the name under which a client appears in the log.
    explicit ActionDispatcher(std::function<QString(const QString& clientId)> deviceName);

    void registerExecutor(const QString& category, std::unique_ptr<BaseActionExecutor> executor);
    // A request of an unknown category is logged and gets no reply.
    void dispatch(const QString& clientId, const QJsonObject& message);
    void setActiveKeys(const QStringList& activeKeys);
    void collectSubscribedData(QJsonObject& out);

signals:
    void actionLogged(const QString& log);
    void actionFinished(const QString& clientId, const QString& type, const QJsonObject& result);
    void requestSubscribe(const QString& clientId, const QString& topic, const QString& frequency,
                          const QJsonObject& params);
    void requestUnsubscribe(const QString& clientId, const QString& topic, const QJsonObject& params);

private:
    void log(const QString& clientId, const QString& text);

    const std::function<QString(const QString&)> m_deviceName;
    std::map<QString, std::unique_ptr<BaseActionExecutor>> m_executors;
};
