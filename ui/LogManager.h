// Keeps the program's log open while it exists: create one in main(), after the QApplication.
//
// It switches to a new file every minute, applies the trace minimum of "DebugLevel.ini" beside the program
// and copies Qt's own messages (qInfo, qWarning) into the log. Files and clean-up: platform/log/log.h.
#pragma once
#include "platform/log/log.h"
#include <QObject>
#include <QTimer>

class VC_API LogManager : public QObject {
    Q_OBJECT
public:
    explicit LogManager(QObject* parent = nullptr, const vc::log::Files& files = {});
    ~LogManager() override;

    // Removes a folder with all its contents. Returns true if it is gone afterwards.
    static bool removeFolder(const QString& path);
    // The trace minimum that an INI file sets: 1 without the file, 0 without its key [Debug] level.
    static int minimumLevelOf(const QString& iniPath);

public slots:
    void onUpdateLogFile();

private:
    QTimer m_rollOverTimer;
};
