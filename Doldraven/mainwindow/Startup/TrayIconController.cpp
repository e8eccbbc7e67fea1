#include "Doldraven/mainwindow/Startup/TrayIconController.h"
#include "Doldraven/Manager/DeviceManager.h"
#include "Doldraven/UiController/Profile/DialogNewTovikWindow.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "Doldraven/Util/Tool.h"
#include "Doldraven/mainwindow/MainWindow.h"
#include "Doldraven/mainwindow/Shutdown.h"
#include "Doldraven/mainwindow/Startup/ConflictingPrograms.h"
#include "ui/DialogFocus.h"
#include <QApplication>

namespace {
TrayIconController* instance = nullptr;
}

TrayIconController* TrayIconController::getInstance()
{
    return instance;
}

TrayIconController::TrayIconController() : m_mainWindow(std::make_unique<MainWindow>())
{
    instance = this;
    workaroundFix();
    DeviceManager::singleton()->init();
    QMetaObject::invokeMethod(this, &TrayIconController::start, Qt::QueuedConnection);
}

TrayIconController::~TrayIconController()
{
    instance = nullptr;
}

// Opens tool tips below their control instead of at the pointer. Combo boxes place their own popups.
// Keeps the keyboard in the open dialog.
void TrayIconController::workaroundFix()
{
    qApp->installEventFilter(Tool::getInstance()->toolTipFixer);
    keepKeyboardInDialogs();
}

void TrayIconController::start()
{
    auto* settings = GlobalSettingController::getInstance();
    settings->ensureBuiltInProfiles();
    if (!askToCloseConflictingPrograms() ||
        (settings->getCurrentProfile().isEmpty() && !chooseFirstProfile()))
        return Shutdown::request();

    m_started = true;
    settings->setFirstTimeOpenAp(false);
    m_mainWindow->init();
    showMainWindow();
}

bool TrayIconController::chooseFirstProfile()
{
    DialogNewTovikWindow wizard;
    wizard.setCompactLayout(false);
    // The program has no other window yet, and this one must not open behind that of another program.
    wizard.setWindowFlag(Qt::WindowStaysOnTopHint);
    if (wizard.exec() != QDialog::Accepted) return false;
    GlobalSettingController::getInstance()->setCurrentProfile(wizard.m_strProfileName);
    return true;
}

void TrayIconController::showMainWindow()
{
    if (m_started && m_mainWindow) m_mainWindow->raiseToTop();
    if (QWidget* dialog = QApplication::activeModalWidget()) {
        dialog->raise();
        dialog->activateWindow();
    }
}

std::unique_ptr<MainWindow> TrayIconController::takeMainWindow()
{
    return std::move(m_mainWindow);
}
