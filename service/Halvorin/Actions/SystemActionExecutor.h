// The category "SYSTEM": opens web addresses, lists and starts programs, types hotkeys, returns the service
// log, and serves the topic "cpu_usage".
#pragma once
#include "platform/sysinfo/load.h"
#include "service/Halvorin/Actions/BaseActionExecutor.h"
#include <optional>

class AppListManager;

class SystemActionExecutor : public BaseActionExecutor {
public:
    explicit SystemActionExecutor(AppListManager& apps) : m_apps(apps) {}

    void execute(const QString& clientId, const QString& type, const QJsonObject& payload) override;
    void setActiveKeys(const QStringList& activeKeys) override;
    void collectSubscribedData(QJsonObject& out) override;

private:
    // Each returns the line that reports its outcome.
    QString openUrl(const QString& clientId, const QJsonObject& payload);
    QString launchApp(const QString& clientId, const QJsonObject& payload);
    QString sendHotkey(const QString& clientId, const QJsonObject& payload);
    QString getServiceLogs(const QString& clientId, const QJsonObject& payload);

    AppListManager& m_apps;
    std::optional<vc::sysinfo::ProcessorLoad> m_load; // while someone subscribes
};
