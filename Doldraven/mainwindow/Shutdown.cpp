#include "Doldraven/mainwindow/Shutdown.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/Manager/DeviceManager.h"
#include "Doldraven/Manager/Graph/ScreenShares.h"
#include "Doldraven/Manager/Virtual/VirtualCameraEventHandler.h"
#include "Doldraven/UiController/Models/PluginModels.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "Doldraven/mainwindow/MainWindow.h"
#include "Doldraven/mainwindow/OnAir/OnAir.h"
#include "platform/paths/paths.h"
#include "platform/process/process.h"
#include "platform/screen/screen.h"
#include "platform/settings/settings.h"
#include "ui/AutoLogger.h"
#include "ui/MessageDialog.h"
#include "ui/Texts.h"
#include <QApplication>
#include <QDateTime>
#include <QFile>
#include <QLocale>
#include <QTimer>
#include <atomic>
#include <condition_variable>
#include <thread>
#include <unistd.h>

namespace {

// Longer than the SDK waits for a slow encoder. Recordings are fragmented, so an unfinished one still plays.
constexpr std::chrono::seconds shutdownDeadline(60);
// The end of a desktop session does not wait as long.
constexpr std::chrono::seconds exitDeadline(10);

// Ends the process if a hung drive or device blocks the shutdown; otherwise no new instance could start.
std::jthread startWatchdog(std::chrono::seconds deadline)
{
    return std::jthread([deadline](std::stop_token finished) {
        std::mutex mutex;
        std::unique_lock lock(mutex);
        std::condition_variable_any().wait_for(lock, finished, deadline, [] { return false; });
        if (finished.stop_requested()) return;
        UI_LOG(Error) << "The shutdown is blocked; exiting without finishing it";
        std::_Exit(EXIT_FAILURE);
    });
}

void waitUntilUnloaded(MainWindow& window)
{
    // A message that was already queued must not hold up the exit.
    QTimer dialogCloser;
    dialogCloser.callOnTimeout([] {
        if (auto* dialog = qobject_cast<QDialog*>(QApplication::activeModalWidget())) dialog->reject();
    });
    dialogCloser.start(100);

    bool unloaded = false;
    window.unloadScenes([&] { unloaded = true; });
    while (!unloaded)
        QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents | QEventLoop::ExcludeUserInputEvents);
}

// The tool waits until this process has ended.
void removeListedFolders(GlobalSettingController& settings)
{
    QMap<QString, QString> folders;
    settings.getRemoveModuleList(folders);
    for (const QString& folder : std::as_const(folders))
        if (!vc::process::startDetached({vc::paths::program() / "QuorvaneRemoveFilesTool",
                                         QFile::encodeName(folder).toStdString()})) {
            UI_LOG(Error) << "Cannot remove" << folder;
            return; // the next shutdown tries again
        }
    settings.removeRemoveModuleList();
}

void storeEndOfRun()
{
    auto* settings = GlobalSettingController::getInstance();
    settings->setOpenApEndTime(QDateTime::currentSecsSinceEpoch());
    settings->removeCurrentNoiseNotify();
    settings->removeEnableAiNs();
}

bool confirmEndOfActivities(const OnAir& onAir, QWidget* parent)
{
    QStringList activities;
    if (onAir.isStreaming()) activities << uiText("LAB_LIVE_STREAMING");
    if (onAir.isRecording() || CSceneManager::singleton()->isAnyDeviceRecording())
        activities << uiText("LAB_RUNNING_RECORDING");
    if (VirtualCameraEventHandler::isVirtualCameraRunning()) activities << uiText("LAB_VIRTUAL_CAMERA");
    if (activities.isEmpty())
        return !PluginModels::isAnyDownloading() ||
               MessageDialog::confirm(parent, uiText("LAB_CLOSE_AP"), uiText("LAB_CLOSE_AI_MODULE"));

    const QString list = QLocale(Texts::language()).createSeparatedList(activities);
    return MessageDialog::confirm(parent, uiText("LAB_CLOSE_AP"),
                                  uiText("LAB_CLOSE_AP_CONTENT").replace("{0}", list));
}

std::atomic<bool> isRunning = false; // from the first loaded scenes to the end of run()
std::atomic<bool> isExiting = false;

void onExit()
{
    if (!isRunning) return;
    isExiting = true;
    const std::jthread watchdog = startWatchdog(exitDeadline);
    UI_LOG(Error) << "The program ends without a shutdown";
    ScreenShares::singleton()->onDesktopLost();
    CSceneManager::singleton()->completeFiles();
    storeEndOfRun();
    if (!vc::settings::flushAll()) UI_LOG(Error) << "The settings could not be saved";
    DeviceManager::singleton()->shutdown();
    vc::log::flush();
    // The SDK's threads still run, and must not see the end of the static objects.
    std::_Exit(EXIT_FAILURE);
}

// Qt exits on the GUI thread, unless that waits for this thread to close a preview.
void leaveExitToGuiThread()
{
    if (gettid() == getpid()) return;
    std::this_thread::sleep_for(std::chrono::seconds(3));
    if (isExiting.exchange(true)) std::this_thread::sleep_for(2 * exitDeadline); // the process ends before
}

} // namespace

bool Shutdown::confirm(const OnAir& onAir, QWidget* parent)
{
    if (!confirmEndOfActivities(onAir, parent)) return false;
    // Scenes are settings, too.
    return vc::settings::flushAll() ||
           MessageDialog::confirm(parent, uiText("LAB_STORAGE_SPACE_IS_FULL"),
                                  uiText("LAB_STORAGE_OF_PC_IS_FULL"), uiText("LAB_MSG_CLEANING_UNNEED_FILE"),
                                  uiText("LAB_CLOSE_AP"));
}

void Shutdown::request()
{
    QCoreApplication::exit(0);
}

void Shutdown::run(std::unique_ptr<MainWindow> window)
{
    const AutoLogger trace("Shutdown::run");
    const std::jthread watchdog = startWatchdog(shutdownDeadline);
    storeEndOfRun();

    emit window->closeAP();
    window->hide();
    PluginModels::cancelAll();
    waitUntilUnloaded(*window);
    window.reset();
    removeListedFolders(*GlobalSettingController::getInstance());

    // Saved before the SDK stops, in case a device keeps it from doing so.
    if (!vc::settings::flushAll()) UI_LOG(Error) << "The settings could not be saved";
    CSceneManager::singleton()->shutdown();
    isRunning = false;
}

void Shutdown::completeFilesAtExit()
{
    vc::screen::onServerLost(&leaveExitToGuiThread);
    isRunning = std::atexit(onExit) == 0;
}
