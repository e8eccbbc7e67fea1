#include "Doldraven/mainwindow/Shutdown.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "Doldraven/mainwindow/MainWindow.h"
#include "Doldraven/mainwindow/OnAir/OnAir.h"
#include "platform/settings/settings.h"
#include "ui/AutoLogger.h"
#include "ui/MessageDialog.h"
#include "ui/Texts.h"
#include <QApplication>
#include <QDateTime>
#include <QLocale>
#include <QTimer>

namespace {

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

} // namespace

bool Shutdown::confirm(const OnAir& onAir, QWidget* parent)
{
    QStringList activities;
    if (onAir.isStreaming()) activities << uiText("LAB_LIVE_STREAMING");
    if (onAir.isRecording()) activities << uiText("LAB_RECORD");
    if (activities.isEmpty()) return true;

    const QString list = QLocale(Texts::language()).createSeparatedList(activities);
    return MessageDialog::confirm(parent, uiText("LAB_CLOSE_AP"),
                                  uiText("LAB_CLOSE_AP_CONTENT").replace("{0}", list));
}

void Shutdown::request()
{
    QCoreApplication::exit(0);
}

void Shutdown::run(std::unique_ptr<MainWindow> window)
{
    const AutoLogger trace("Shutdown::run");
    auto* settings = GlobalSettingController::getInstance();
    settings->setOpenApEndTime(QDateTime::currentSecsSinceEpoch());
    settings->removeCurrentNoiseNotify();
    settings->removeEnableAiNs();

    emit window->closeAP();
    window->hide();
    waitUntilUnloaded(*window);
    window.reset();

    // Saved before the SDK stops, in case a device keeps it from doing so.
    if (!vc::settings::flushAll()) UI_LOG(Error) << "The settings could not be saved";
    CSceneManager::singleton()->shutdown();
}
