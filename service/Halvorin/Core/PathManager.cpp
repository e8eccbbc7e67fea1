#include "service/Halvorin/Core/PathManager.h"
#include "platform/paths/paths.h"
#include "service/Halvorin/Core/Identity.h"
#include <QDir>
#include <QStandardPaths>

QString SystemPathManager::getCustomAppsFilePath() const
{
    const QString folder = QStandardPaths::writableLocation(QStandardPaths::GenericDataLocation) + '/' +
                           Identity::organization + '/' + Identity::application;
    if (!QDir().mkpath(folder)) qWarning() << "Failed to create AppData directory:" << folder;
    return folder + "/custom_apps.json";
}

QString SystemPathManager::getLogsDirectory() const
{
    const QString folder = QDir(vc::paths::state() / Identity::application / "logs").absolutePath();
    QDir().mkpath(folder);
    return folder;
}
