#include "service/Halvorin/Startup/Service.h"
#include "platform/paths/paths.h"
#include "platform/session/session.h"
#include "service/Halvorin/Core/BlackBox.h"
#include "service/Halvorin/Core/ConfigRepository.h"
#include "service/Halvorin/Core/Identity.h"
#include "service/Halvorin/Core/Launcher.h"
#include "service/Halvorin/Startup/InstanceLock.h"
#include "service/Halvorin/Startup/MessageHandler.h"
#include "service/Halvorin/Station/StationController.h"
#include "service/Halvorin/Ui/SystemTrayManager.h"
#include "service/Halvorin/Ui/TranslationManager.h"
#include "ui/Look.h"
#include "ui/MessageDialog.h"
#include "ui/Scaling.h"
#include <QApplication>
#include <QDateTime>
#include <QFile>
#include <QSocketNotifier>

namespace {

// The SDK would set these itself, but it starts on the device thread, and changing the environment is safe
// only before there are other threads.
void prepareSdkEnvironment()
{
    Launcher::keepEnvironment();
    setenv("GST_PLUGIN_PATH", (vc::paths::program() / "Plugin").c_str(), 1);
    setenv("GST_REGISTRY", (vc::paths::cache() / "registry.bin").c_str(), 0);
    setenv("GIO_USE_PROXY_RESOLVER", "dummy", 0);
}

void writeCollisionLog(const IPathManager& paths)
{
    QFile file(paths.getLogsDirectory() + "/collision_events.log");
    if (!file.open(QIODevice::Append)) return;
    file.write(QString("[%1] Collision detected. PID: %2. Args: %3\n")
                   .arg(QDateTime::currentDateTime().toString("yyyy-MM-dd hh:mm:ss.zzz"),
                        QString::number(QCoreApplication::applicationPid()),
                        QCoreApplication::arguments().join(' '))
                   .toUtf8());
}

void prepareWindows()
{
    Look::apply();
    Scaling::followDesktop();
    QApplication::setWindowIcon(SystemTrayManager::logo());
    const QString language = ConfigRepository::instance().getAppLanguage();
    qDebug() << "Saved language from config:" << language;
    TranslationManager::instance().loadLanguage(language == "default" ? QString() : language);
}

int refuseSecondStart(const InstanceLock& instance, const IPathManager& paths)
{
    writeCollisionLog(paths);
    const QStringList arguments = QCoreApplication::arguments();
    if (arguments.contains("--silent") || arguments.contains("--minimum")) return 0;
    // Without a tray, starting the program again is the only way back to its window.
    if (!QSystemTrayIcon::isSystemTrayAvailable()) {
        instance.notifyHolder();
        return 0;
    }
    prepareWindows();
    MessageDialog::inform(nullptr, QObject::tr("DESKTOP_SERVICE_MULTIPLE_INSTANCE_DIALOG_TITLE"),
                          QObject::tr("DESKTOP_SERVICE_MULTIPLE_INSTANCE_DIALOG_MESSAGE")
                              .replace("Halvorin", QObject::tr("DESKTOP_SERVICE_TITLE")));
    return 0;
}

void openFirstWindows(SystemTrayManager& tray)
{
    if (QCoreApplication::arguments().contains("--minimum")) {
        qInfo("--minimum detected. Starting silently in system tray.");
        return;
    }
    const ConfigRepository& config = ConfigRepository::instance();
    if (config.isShowMainWindow() || !QSystemTrayIcon::isSystemTrayAvailable()) tray.showMainWindow();
    if (config.isShowMockWindow()) tray.showMockClient();
}

int serve(const InstanceLock& instance)
{
    QApplication::setQuitOnLastWindowClosed(ConfigRepository::instance().isExitOnClose());
    QSocketNotifier terminationRequests(vc::session::terminationDescriptor(), QSocketNotifier::Read);
    QObject::connect(&terminationRequests, &QSocketNotifier::activated, [&] {
        terminationRequests.setEnabled(false);
        QCoreApplication::exit();
    });

    StationController controller;
    // The server listens while the windows are built; its signals wait for the event loop.
    controller.start();
    prepareWindows();
    SystemTrayManager tray(controller);
    tray.show();
    QObject::connect(&instance, &InstanceLock::startedAgain, &tray, &SystemTrayManager::showMainWindow);
    openFirstWindows(tray);
    return QApplication::exec();
}

} // namespace

int Service::run(int argc, char** argv)
{
    qInstallMessageHandler(serviceMessageHandler);
    prepareSdkEnvironment();
    // Wayland does not let a program place its windows, so on such a desktop it runs under XWayland.
    setenv("QT_QPA_PLATFORM", "xcb", 0);
    QCoreApplication::setOrganizationName(Identity::organization);
    QCoreApplication::setApplicationName(Identity::application);
    QCoreApplication::setApplicationVersion(Identity::version);
    const QApplication qt(argc, argv);

    const SystemPathManager paths;
    const InstanceLock instance;
    if (instance.isHeldByAnother()) return refuseSecondStart(instance, paths);

    BlackBox::instance().init(paths, ConfigRepository::instance().isBlackboxEnabled());
    // A check that fails for another reason does not stop the start.
    if (!instance.error().isEmpty())
        qWarning("[SingleInstance] Errors during initialization:\n  %s", qPrintable(instance.error()));
    qInfo("=================================================");
    qInfo("%s v%s starting...", Identity::application, Identity::version);
    qInfo("=================================================");

    const int exitCode = serve(instance);
    BlackBox::instance().shutdown();
    return exitCode;
}
