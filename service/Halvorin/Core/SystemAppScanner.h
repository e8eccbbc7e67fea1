// Lists the programs of the desktop's menu, sorted by name, without blocking the GUI thread.
#pragma once
#include "service/Halvorin/Core/AppInfo.h"
#include <QFutureWatcher>
#include <QTimer>

class SystemAppScanner : public QObject {
    Q_OBJECT
public:
    SystemAppScanner();
    ~SystemAppScanner() override;

    void scanApplications();

signals:
    // Once when the programs are known, and again when their icons have been loaded.
    void scanned(const QList<AppInfo>& apps);

private:
    struct Menu {
        QList<AppInfo> apps;
        QHash<QString, QString> shortcuts; // by id
    };
    static Menu readMenu();
    void loadNextIcon();

    QFutureWatcher<Menu> m_reading;
    Menu m_menu;
    // Icon themes may be used on the GUI thread only, so each turn of its event loop loads one icon.
    QTimer m_iconTimer;
    qsizetype m_iconsLoaded = 0;
};
