// Looks for newer versions of Vireocast and of its companion program Trevikon in the maker's software
// catalogue. There is one, on the GUI thread.
//
//   connect(VersionCheck::singleton(), &VersionCheck::onApHasNewVersion, mark, &QWidget::setVisible);
//   VersionCheck::singleton()->detectNewSwVersion();
//
// Nothing here shows a message or waits. Without a service, nothing is sent and no version is newer.
#pragma once
#include "web/Records.h"
#include <QObject>

class VersionCheck : public QObject {
    Q_OBJECT
public:
    static VersionCheck* singleton();

    // The check at start, which also fetches what the catalogue knows about the maker's devices. The one for
    // Trevikon follows, unless Vireocast must be updated first.
    void detectNewSwVersion();
    // Ends in onTrHasNewVersion(). While such a check runs, further calls do nothing.
    void detectNewTrevikonVersion();
    // Fetches what the catalogue knows about the maker's devices, unless that has succeeded before. Ends in
    // QorvServerController::initFinished().
    void fetchDeviceList();

    // False once the new version is installed and only waits for the next start.
    bool hasNewApVersion() const;
    // Empty if there is none.
    const QString& newApVersion() const { return m_newApVersion; }
    bool hasNewTrevikonVersion() const { return m_hasNewTrevikon; }
    // The latest package of Trevikon for the user's region; empty until a check has found one.
    QString trevikonAddress() const;

signals:
    void onApHasNewVersion(bool bNewVer); // false once the update tool has installed it
    void needForceUpdateMsg();            // in place of onApHasNewVersion()
    void onTrHasNewVersion(bool bNewVer);
    // For the controls that offer the new version to emit. The main window runs the update tool.
    void updateRequested();

private:
    VersionCheck();
    void onReleases(const QList<ReturnDetialInfo>& releases);
    void onTrevikonReleases(QList<ReturnDetialInfo> releases, const QString& installedVersion);

    QString m_newApVersion;
    bool m_asksForTrevikon = false;
    bool m_hasNewTrevikon = false;
    ReturnDetialInfo m_trevikon;
    bool m_hasDeviceList = false; // or has asked for it
};
