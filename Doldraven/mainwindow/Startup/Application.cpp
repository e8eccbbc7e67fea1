#include "Doldraven/mainwindow/Startup/Application.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/Manager/Virtual/VirtualCameraEventHandler.h"
#include "Doldraven/Manager/Virtual/VirtualDevices.h"
#include "Doldraven/Util/Analytics/Ga4Library.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "Doldraven/Util/Tool.h"
#include "Doldraven/mainwindow/Frame/MainWindowForm.h"
#include "Doldraven/mainwindow/MainWindow.h"
#include "Doldraven/mainwindow/Shutdown.h"
#include "Doldraven/mainwindow/Startup/NameSocketServer.h"
#include "Doldraven/mainwindow/Startup/SingleInstance.h"
#include "Doldraven/mainwindow/Startup/Splash.h"
#include "Doldraven/mainwindow/Startup/TrayIconController.h"
#include "Doldraven/mainwindow/Usage/StartupUsage.h"
#include "platform/session/session.h"
#include "ui/AutoLogger.h"
#include "ui/Desktop.h"
#include "ui/Look.h"
#include "ui/Scaling.h"
#include <QApplication>
#include <QThread>
#include <csignal>
#include <sys/resource.h>

namespace {

// Each source takes about four files, and desktops allow 1024.
void allowManyFiles()
{
    rlimit files{};
    if (getrlimit(RLIMIT_NOFILE, &files) != 0) return;
    files.rlim_cur = files.rlim_max;
    setrlimit(RLIMIT_NOFILE, &files);
}

} // namespace

int Application::run(int argc, char** argv)
{
    // A file that reaches a size limit must not end the program.
    std::signal(SIGXFSZ, SIG_IGN);
    allowManyFiles();
    // Previews are X11 windows, so on a Wayland desktop the program runs under XWayland.
    qputenv("QT_QPA_PLATFORM", "xcb");
    Scaling::fitToScreen(argv[0], minimumWindowSize);
    const QApplication qt(argc, argv);

    if (QCoreApplication::arguments().contains("--restart")) {
        qDebug("Restart detected, waiting 3 seconds before continuing...");
        QThread::sleep(3);
    }

    SingleInstance instance;
    switch (instance.claim()) {
    case SingleInstance::Role::Instance:
        break;
    case SingleInstance::Role::HandedOver:
        return 0;
    case SingleInstance::Role::Unreachable:
        qCritical("Vireocast is already running but does not respond.");
        return 1;
    }

    Desktop::addToApplications("Vireocast", "img_vireocast");
    std::optional<Splash> splash;
    if (GlobalSettingController::getInstance()->getFirstTimeOpenAp()) splash.emplace();
    const Application application;
    return QApplication::exec();
}

Application::Application()
    : m_terminationRequests(vc::session::terminationDescriptor(), QSocketNotifier::Read)
{
    const AutoLogger trace("Application::Application");
    QCoreApplication::setApplicationName("QuorvaneVireocast.1.0");
    QCoreApplication::setApplicationVersion(Tool::installedVersion());
    UI_LOG(Info) << "Vireocast" << QCoreApplication::applicationVersion();
    QApplication::setQuitOnLastWindowClosed(false);
    m_server = std::make_unique<NameSocketServer>(SingleInstance::socketPath());

    auto* settings = GlobalSettingController::getInstance();
    settings->m_bCultureVersion = settings->getCultureVersion() == 1;
    m_usage = std::make_unique<StartupUsage>();
    Look::apply();
    Scaling::followDesktop();
    Tool::getInstance()->initLanguage();
    Ga4Library::initUserInfoTask();
    // Early, because a camera client that finds no camera starts the application.
    CSceneManager::singleton()->virtualDevices().createVirtualVideoDevice();
    m_tray = std::make_unique<TrayIconController>();

    QObject::connect(MainWindow::getMainWindow(), &MainWindow::scenesLoaded, m_usage.get(),
                     &StartupUsage::onScenesLoaded);
    // Not earlier: the routine must run before the static objects that the scenes have created are destroyed.
    QObject::connect(MainWindow::getMainWindow(), &MainWindow::scenesLoaded, MainWindow::getMainWindow(),
                     &Shutdown::completeFilesAtExit, Qt::SingleShotConnection);
    QObject::connect(m_server.get(), &NameSocketServer::CommandToOpenAp, m_tray.get(),
                     &TrayIconController::showMainWindow);
    QObject::connect(VirtualCameraEventHandler::singleton(), &VirtualCameraEventHandler::mainWindowRequested,
                     m_tray.get(), &TrayIconController::showMainWindow);
    QObject::connect(&m_terminationRequests, &QSocketNotifier::activated, [this] {
        m_terminationRequests.setEnabled(false);
        Shutdown::request();
    });
}

Application::~Application()
{
    // From here on a new start waits for this process to end instead of handing over to it.
    m_server.reset();
    Shutdown::run(m_tray->takeMainWindow());
}
