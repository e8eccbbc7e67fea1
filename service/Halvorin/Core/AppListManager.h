// Lists the programs that a phone may start: those that the user added, then those of the desktop's menu.
//
// The menu is scanned once, in the background, so that it does not delay the start; appListChanged announces
// the result. GUI thread only.
#pragma once
#include "service/Halvorin/Core/SystemAppScanner.h"
#include <QList>
#include <QObject>

class IPathManager;

class AppListManager : public QObject {
    Q_OBJECT
public:
    // Without a path manager the custom entries live in memory only.
    explicit AppListManager(const IPathManager* paths, QObject* parent = nullptr);

    QList<AppInfo> getAllApps() const;
    bool getAppById(const QString& id, AppInfo& app) const;

    // These return false when no custom entry has the id, or when the change could not be saved; an unsaved
    // change lasts until the service ends. An entry that is added without an id gets a new one.
    bool addCustomApp(AppInfo app);
    bool updateCustomApp(AppInfo app);
    bool removeCustomApp(const QString& id);

signals:
    void appListChanged();

private:
    void load();
    bool save() const;
    bool commit();

    QString m_file;
    QList<AppInfo> m_custom;
    QList<AppInfo> m_scanned;
    SystemAppScanner m_scanner;
};
