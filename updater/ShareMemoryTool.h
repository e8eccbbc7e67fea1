// Looks for a newer release and reports the outcome to the application that started the tool, which may also
// ask for further checks or for the window.
#pragma once
#include "updater/IniController.h"
#include "web/Records.h"
#include "web/TextChannel.h"
#include <QTimer>
#include <functional>
#include <optional>

struct InstalledProduct {
    QString id, subCategory, version;
    QString culture; // a language tag such as "en-US"; its country decides which releases are offered
};

struct NewRelease {
    ReturnDetialInfo info;
    QString package; // the address for the user's country
};

class ShareMemoryTool : public QObject {
    Q_OBJECT
public:
    using Done = std::function<void(const std::optional<NewRelease>& release)>;

    explicit ShareMemoryTool(const IniController& settings);

    // Calls `done` later, without a release if there is no newer one or the service does not answer.
    void checkIsNewVersion(const InstalledProduct& product, Done done);

signals:
    void windowRequested();

private:
    void sendResult(const QString& text);
    void timeToReadCommand();

    TextChannel m_results;
    TextChannel m_commands;
    QTimer m_commandTimer;
};
