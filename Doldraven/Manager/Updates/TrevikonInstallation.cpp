#include "Doldraven/Manager/Updates/TrevikonInstallation.h"
#include "platform/settings/settings.h"
#include "ui/SettingsGroup.h"
#include <QFileInfo>

bool isInstallTrevikon(QString& path, QString& version)
{
    constexpr char application[] = "Tesslymark";
    vc::settings::store(application).flush(); // also reads what its installer has written since
    const SettingsGroup registration({}, application);
    const QString name = registration.get("ApplicationName", ""),
                  folder = registration.get("ApplicationPath", "");
    version = registration.get("Version", "");
    if (name.isEmpty() || folder.isEmpty()) return false;
    path = folder + '/' + name;
    const QFileInfo program(path);
    return program.isFile() && program.isExecutable();
}
