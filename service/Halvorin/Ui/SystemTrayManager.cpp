#include "service/Halvorin/Ui/SystemTrayManager.h"
#include "service/Halvorin/Core/ConfigRepository.h"
#include "service/Halvorin/Core/Identity.h"
#include "service/Halvorin/Core/WindowsUtils.h"
#include "service/Halvorin/Station/StationController.h"
#include "service/Halvorin/Ui/AppManagerWindow.h"
#include "service/Halvorin/Ui/DevLogWindow.h"
#include "service/Halvorin/Ui/MainWindow.h"
#include "service/Halvorin/Ui/MockClientWindow.h"
#include "ui/Desktop.h"
#include "ui/Look.h"
#include "ui/MessageDialog.h"
#include <QCoreApplication>
#include <QScreen>

using namespace std::chrono_literals;

SystemTrayManager::SystemTrayManager(StationController& station)
    : m_station(station), m_updates([this]() -> QWidget* { return m_mainWindow.get(); })
{
    buildMenu();
    m_icon.setParent(this);
    m_icon.setIcon(logo());
    m_icon.setToolTip(tr("DESKTOP_SERVICE_TRAY_TOOLTIP"));
    m_icon.setContextMenu(&m_menu);
    connect(&m_icon, &QSystemTrayIcon::activated, this, &SystemTrayManager::handleIconActivated);

    connect(&station, &StationController::serverStatusChanged, this, &SystemTrayManager::refreshServerStatus);
    connect(&station, &StationController::clientsChanged, this, &SystemTrayManager::refreshClients);
    connect(&station, &StationController::serverFailed, this,
            [this](const QString& error) { showMessage("Server Error", error, QSystemTrayIcon::Critical); });
    connect(&station, &StationController::clientConnected, this, [this](const QString& name) {
        showMessage("Client Connected", "Connected: " + name, QSystemTrayIcon::Information);
    });
    connect(&station, &StationController::actionLogged, this,
            [this](const QString& line) { devLog().appendLog(line); });

    m_addressCheck.callOnTimeout(this, [this] {
        if (m_mainWindow && m_mainWindow->isVisible() &&
            m_addresses != StationController::getLocalIpAddresses())
            refreshServerStatus();
    });
    m_addressCheck.start(3s);

    connect(&m_updates, &UpdateFlow::checked, this, &SystemTrayManager::onUpdateChecked);
    connect(&m_updates, &UpdateFlow::installerStarted, qApp, &QCoreApplication::quit, Qt::QueuedConnection);
    QTimer::singleShot(5s, &m_updates, &UpdateFlow::checkSilently);
}

SystemTrayManager::~SystemTrayManager() = default;

QIcon SystemTrayManager::logo(bool updateAvailable)
{
    return Desktop::programIcon(updateAvailable ? "ic_halvorin_warning" : "ic_halvorin");
}

void SystemTrayManager::buildMenu()
{
    const ConfigRepository& config = ConfigRepository::instance();
    Look::setClass(&m_menu, "companionTray");
    m_menu.addAction(tr("DESKTOP_SERVICE_TRAY_ACTION_OPEN_MAIN"), this, &SystemTrayManager::showMainWindow);
    m_menu.addAction(tr("DESKTOP_SERVICE_TRAY_ACTION_OPEN_APP_LIST"), this,
                     &SystemTrayManager::showAppManager);
    QAction* autoStart = m_menu.addAction(tr("DESKTOP_SERVICE_TRAY_ACTION_AUTO_START"));
    autoStart->setCheckable(true);
    autoStart->setChecked(WindowsUtils::isAutoStartEnabled());
    connect(autoStart, &QAction::triggered, this, [=, this] { onAutoStartToggled(autoStart); });
    m_checkUpdate = m_menu.addAction(tr("DESKTOP_CHECK_UPDATE"), &m_updates, &UpdateFlow::checkForUser);
    if (config.isMockFeatureEnabled())
        m_menu.addAction("Show Mock Client (Dev)", this, &SystemTrayManager::showMockClient);
    if (config.isShowDevConsole())
        m_menu.addAction("Show Action Logs (Dev)", this, &SystemTrayManager::showDevLog);
    m_menu.addSeparator();
    m_menu.addAction(tr("DESKTOP_SERVICE_TRAY_ACTION_QUIT"), qApp, &QCoreApplication::quit);
}

void SystemTrayManager::show()
{
    m_icon.show();
    if (!ConfigRepository::instance().takeRestored()) return;
    const QString title = tr("DESKTOP_SERVICE_TITLE"), text = tr("DESKTOP_SETTINGS_RESTORED");
    if (QSystemTrayIcon::isSystemTrayAvailable())
        showMessage(title, text, QSystemTrayIcon::Warning);
    else // at log-in no window opens that could show it
        m_notice = std::make_unique<vc::session::Notification>(Identity::application, title.toStdString(),
                                                               text.toStdString());
}

void SystemTrayManager::handleIconActivated(QSystemTrayIcon::ActivationReason reason)
{
    if (reason == QSystemTrayIcon::Trigger || reason == QSystemTrayIcon::DoubleClick) showMainWindow();
}

void SystemTrayManager::onAutoStartToggled(QAction* action)
{
    if (WindowsUtils::setAutoStart(action->isChecked())) return;
    action->toggle();
    MessageDialog::inform(m_mainWindow.get(), action->text(), tr("DESKTOP_AUTO_START_FAILED"));
}

void SystemTrayManager::onUpdateChecked(bool updateAvailable)
{
    m_icon.setIcon(logo(updateAvailable));
    m_checkUpdate->setText(updateAvailable ? tr("DESKTOP_UPDATE_NOW") : tr("DESKTOP_CHECK_UPDATE"));
}

void SystemTrayManager::showMessage(const QString& title, const QString& text,
                                    QSystemTrayIcon::MessageIcon icon)
{
    // Without a tray, Qt would open the balloon in a corner of the screen.
    if (QSystemTrayIcon::isSystemTrayAvailable()) m_icon.showMessage(title, text, icon, 5000);
}

void SystemTrayManager::showMainWindow()
{
    if (!m_mainWindow) {
        m_mainWindow = std::make_unique<MainWindow>();
        connect(m_mainWindow.get(), &MainWindow::serverPortChanged, &m_station,
                &StationController::updateServerPort);
        connect(m_mainWindow.get(), &MainWindow::showDevLogRequested, this, &SystemTrayManager::showDevLog);
    }
    m_mainWindow->setMenu(QSystemTrayIcon::isSystemTrayAvailable() ? nullptr : &m_menu);
    refreshServerStatus();
    refreshClients();
    m_mainWindow->present();
}

void SystemTrayManager::refreshServerStatus()
{
    if (!m_mainWindow) return;
    m_mainWindow->setServerStatus(m_station.isServerRunning(), m_station.serverPort());
    const QString error = m_station.serverError();
    const bool saved = ConfigRepository::instance().isSaved();
    m_mainWindow->setErrorMessage(error.isEmpty() && !saved ? tr("DESKTOP_SERVICE_NOT_SAVED") : error);
    m_addresses = StationController::getLocalIpAddresses();
    m_mainWindow->setIpAddresses(m_addresses);
    m_mainWindow->setQrPayload(m_station.getPairingInfo());
}

void SystemTrayManager::refreshClients()
{
    if (m_mainWindow) m_mainWindow->setClients(m_station.connectedClients());
}

void SystemTrayManager::showAppManager()
{
    if (!m_appManager) m_appManager = std::make_unique<AppManagerWindow>(m_station.appListManager());
    m_appManager->present();
}

void SystemTrayManager::showMockClient()
{
    if (!m_mockClient) m_mockClient = std::make_unique<MockClientWindow>();
    if (m_mainWindow && m_mainWindow->isVisible()) {
        constexpr int gap = 10;
        const QRect status = m_mainWindow->geometry(), screen = m_mainWindow->screen()->availableGeometry();
        const int width = m_mockClient->width();
        const bool fitsRight = status.right() + gap + width <= screen.right();
        m_mockClient->move(fitsRight ? status.right() + gap
                                     : std::max(screen.left(), status.left() - gap - width),
                           status.top());
    } else {
        FramelessDialog::centerOver(m_mockClient.get(), nullptr);
    }
    m_mockClient->present();
}

DevLogWindow& SystemTrayManager::devLog()
{
    if (!m_devLog) m_devLog = std::make_unique<DevLogWindow>();
    return *m_devLog;
}

void SystemTrayManager::showDevLog()
{
    devLog().present();
}
