#include "platform/paths/paths.h"
#include "ui/DialogFocus.h"
#include "ui/LogManager.h"
#include "ui/Look.h"
#include "ui/Texts.h"
#include "updater/ShareMemoryTool.h"
#include "updater/UpdateToolMainWindows.h"
#include <QApplication>

static constexpr int ALREADY_RUNNING = -1;

static bool usesDefaults(const QStringList& arguments, const IniController& settings)
{
    return arguments.isEmpty() || !settings.testInstaller.isEmpty();
}

static InstalledProduct productToCheck(const QStringList& arguments, const IniController& settings)
{
    if (usesDefaults(arguments, settings))
        return {settings.defaultProductId, settings.defaultActivationId, settings.defaultVersion,
                settings.defaultCulture};
    return {arguments.value(0), arguments.value(1), arguments.value(2), arguments.value(3)};
}

// The default culture only says where to look for releases, so the window then follows the system.
static QString windowLanguage(const QStringList& arguments, const IniController& settings)
{
    const QString culture = usesDefaults(arguments, settings) ? QString() : arguments.value(3);
    return culture.isEmpty() ? QLocale::system().name() : QString(culture).replace('-', '_');
}

// Arguments, all optional: the product's id, its sub-category, its version, the language ("en-US"), the two
// folders of IniController, and a prefix for the name under which only one tool runs.
int main(int argc, char** argv)
{
    // Wayland does not let a program place its windows, so on such a desktop it runs under XWayland.
    setenv("QT_QPA_PLATFORM", "xcb", 0);
    const QApplication qt(argc, argv);
    QApplication::setQuitOnLastWindowClosed(false);
    QCoreApplication::setApplicationName("QuorvaneUpdateSoftwareProgram");
    const QStringList arguments = QCoreApplication::arguments().mid(1);

    const vc::Channel instance =
        vc::Channel::own((arguments.value(6) + "_UpdateSoftwareProgram").toStdString());
    const IniController settings(arguments.value(4), arguments.value(5));
    if (!instance) {
        // The user may have lost sight of the other one's window.
        std::ignore = TextChannel(settings.fromApCommand).write(TextChannel::showWindow);
        return ALREADY_RUNNING;
    }

    const LogManager log(nullptr, {.root = vc::paths::state() / "UpdateTool", .prefix = "UpdateLog"});
    const InstalledProduct product = productToCheck(arguments, settings);
    ShareMemoryTool tool(settings);
    std::optional<UpdateToolMainWindows> window;
    QObject::connect(&tool, &ShareMemoryTool::windowRequested, &qt, [&window] {
        if (!window) return;
        window->setWindowState(window->windowState() & ~Qt::WindowMinimized);
        window->raise();
        window->activateWindow();
    });
    tool.checkIsNewVersion(product, [&](const std::optional<NewRelease>& release) {
        if (!release) return QCoreApplication::exit(0);
        const QString language = windowLanguage(arguments, settings);
        Look::apply();
        keepKeyboardInDialogs();
        Texts::setLanguage(language);
        Look::setFontsFor(language);
        window.emplace(settings, *release);
        QObject::connect(&*window, &QDialog::finished, &qt, [] { QCoreApplication::exit(0); });
        window->show();
    });
    return QApplication::exec();
}
