// Carries out the requests of one category, on the GUI thread. Only actions that return data are answered, by
// actionFinished; the others report through actionLogged.
#pragma once
#include <QJsonObject>
#include <QObject>

class BaseActionExecutor : public QObject {
    Q_OBJECT
public:
    virtual void execute(const QString& clientId, const QString& type, const QJsonObject& payload) = 0;
    // The subscription keys that any client holds, whenever they may have changed.
    virtual void setActiveKeys(const QStringList& activeKeys) {}
    // Sets out[key] for each of those keys that this executor serves.
    virtual void collectSubscribedData(QJsonObject& out) {}

signals:
    void actionLogged(const QString& clientId, const QString& log);
    void actionFinished(const QString& clientId, const QString& type, const QJsonObject& result);
    void requestSubscribe(const QString& clientId, const QString& topic, const QString& frequency,
                          const QJsonObject& params);
    void requestUnsubscribe(const QString& clientId, const QString& topic, const QJsonObject& params);

protected:
    // SUBSCRIBE and UNSUBSCRIBE, which every category accepts; any other type is logged as unknown.
    void executeCommon(const QString& category, const QString& clientId, const QString& type,
                       const QJsonObject& payload);
};
