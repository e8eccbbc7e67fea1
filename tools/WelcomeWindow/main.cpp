// WelcomeWindow shows that Vireocast is starting, until Vireocast has a window of its own to show and ends
// it. Vireocast starts it on a first start; without Vireocast as its parent process it ends at once.
#include "tools/WelcomeWindow/SplashWindow.h"
#include "ui/Look.h"
#include "ui/SettingsGroup.h"
#include <QApplication>
#include <QLocale>

int main(int argc, char** argv)
{
    // Wayland does not let a program place its windows, so on such a desktop it runs under XWayland.
    qputenv("QT_QPA_PLATFORM", "xcb");
    const QApplication qt(argc, argv);
    Look::apply();
    QString language = SettingsGroup("Global").get("AppLanguage", "Unknown");
    if (language.isEmpty() || language == "Unknown") language = QLocale::system().name();
    Look::setFontsFor(language);

    SplashWindow window(language);
    window.show();
    return QApplication::exec();
}
