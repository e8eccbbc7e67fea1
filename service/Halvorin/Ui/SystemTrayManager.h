// The tray icon with its menu, and the owner of the service's windows, which it creates on first use.
// There is one, on the GUI thread. Without a tray, the status window offers the menu.
#pragma once
#include "platform/session/session.h"
#include "service/Halvorin/Ui/UpdateFlow.h"
#include <QMenu>
#include <QSystemTrayIcon>
#include <QTimer>
#include <memory>

class AppManagerWindow;
class DevLogWindow;
class MainWindow;
class MockClientWindow;
class StationController;

class SystemTrayManager : public QObject {
    Q_OBJECT
public:
    // Checks for updates silently after five seconds.
    explicit SystemTrayManager(StationController& station);
    ~SystemTrayManager() override;

    static QIcon logo(bool updateAvailable = false);

    void show();
    void showMainWindow();
    void showMockClient();

private:
    void buildMenu();
    void handleIconActivated(QSystemTrayIcon::ActivationReason reason);
    void onAutoStartToggled(QAction* action);
    void onUpdateChecked(bool updateAvailable);
    void showMessage(const QString& title, const QString& text, QSystemTrayIcon::MessageIcon icon);
    void showAppManager();
    void showDevLog();
    DevLogWindow& devLog();
    void refreshServerStatus();
    void refreshClients();

    StationController& m_station;
    QMenu m_menu;
    QSystemTrayIcon m_icon;
    QAction* m_checkUpdate = nullptr;
    UpdateFlow m_updates;
    std::unique_ptr<vc::session::Notification> m_notice;
    QTimer m_addressCheck; // nothing announces that the computer has joined another network
    QStringList m_addresses;
    std::unique_ptr<MainWindow> m_mainWindow;
    std::unique_ptr<AppManagerWindow> m_appManager;
    std::unique_ptr<MockClientWindow> m_mockClient;
    std::unique_ptr<DevLogWindow> m_devLog;
};
