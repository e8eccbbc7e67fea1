#include "updater/IniController.h"

#include "platform/paths/paths.h"

static QString pathOf(const QString& productFolder, const QString& subFolder)
{
    const QString folder = productFolder.isEmpty() ? QStringLiteral("Vistrelle") : productFolder;
    return QDir::cleanPath(QString::fromStdString(vc::paths::program()) + "/Resource/" + folder + '/' +
                           subFolder + "/UpdateIni");
}

IniController::IniController(const QString& productFolder, const QString& subFolder)
    : m_file(pathOf(productFolder, subFolder), QSettings::IniFormat)
{
}

QString IniController::text(const char* key, const char* otherwise) const
{
    return m_file.value(QLatin1String("Windows/") + QLatin1String(key), otherwise).toString();
}
