#include "service/Halvorin/Actions/ActionDispatcher.h"
#include <QJsonArray>
#include <QJsonDocument>
#include <QStringBuilder>

static QJsonValue withoutPasswords(const QJsonValue& value)
{
    if (value.isArray()) {
        QJsonArray array;
        for (const QJsonValue element : value.toArray()) array.append(withoutPasswords(element));
        return array;
    }
    if (!value.isObject()) return value;
    QJsonObject object = value.toObject();
    for (auto member = object.begin(); member != object.end(); ++member)
        *member = member.key() == "password" ? QJsonValue("") : withoutPasswords(*member);
    return object;
}

ActionDispatcher::ActionDispatcher(std::function<QString(const QString&)> deviceName)
    : m_deviceName(std::move(deviceName))
{
}

void ActionDispatcher::registerExecutor(const QString& category, std::unique_ptr<BaseActionExecutor> executor)
{
    using Executor = BaseActionExecutor;
    connect(executor.get(), &Executor::actionLogged, this, &ActionDispatcher::log);
    connect(executor.get(), &Executor::actionFinished, this, &ActionDispatcher::actionFinished);
    connect(executor.get(), &Executor::requestSubscribe, this, &ActionDispatcher::requestSubscribe);
    connect(executor.get(), &Executor::requestUnsubscribe, this, &ActionDispatcher::requestUnsubscribe);
    m_executors[category] = std::move(executor);
}

void ActionDispatcher::dispatch(const QString& clientId, const QJsonObject& message)
{
    const QString category = message["category"].toString(), type = message["type"].toString();
    const auto executor = m_executors.find(category);
    if (executor == m_executors.end()) {
        const QString text =
            QJsonDocument(withoutPasswords(message).toObject()).toJson(QJsonDocument::Compact);
        log(clientId,
            QString("Rejected action: Category '%1' not registered. Full message: %2").arg(category, text));
        return;
    }
    log(clientId, u"Triggered " % category % u" | " % type);
    executor->second->execute(clientId, type, message["payload"].toObject());
}

void ActionDispatcher::setActiveKeys(const QStringList& activeKeys)
{
    for (const auto& [category, executor] : m_executors) executor->setActiveKeys(activeKeys);
}

void ActionDispatcher::collectSubscribedData(QJsonObject& out)
{
    for (const auto& [category, executor] : m_executors) executor->collectSubscribedData(out);
}

void ActionDispatcher::log(const QString& clientId, const QString& text)
{
    emit actionLogged(u'[' % m_deviceName(clientId) % u"] " % text);
}
