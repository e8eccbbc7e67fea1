// Reads what a running installer reports about itself, from the small files that it writes into its folder.
#pragma once
#include "updater/IniController.h"
#include <QTimer>

class InstallerReports : public QObject {
    Q_OBJECT
public:
    explicit InstallerReports(const IniController& settings);

    // Drops what an earlier run of the installer has reported.
    void start(const QString& folder);
    void stop() { m_timer.stop(); }
    // Emits what is new. Returns whether the installer is done.
    bool read();

signals:
    void installProcess(double persent);
    void installFinished();

private:
    QString textOf(const QString& name) const;

    const IniController& m_settings;
    QString m_folder;
    QString m_lastProgress;
    QString m_lastText;
    QTimer m_timer;
};
