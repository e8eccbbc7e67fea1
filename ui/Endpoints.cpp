#include "ui/Endpoints.h"
#include "platform/paths/paths.h"
#include <QSettings>

QString Endpoints::value(const QString& key)
{
    for (const auto& folder : {vc::paths::config(), vc::paths::program()}) {
        const QSettings file(QString::fromStdString(folder / "endpoints.ini"), QSettings::IniFormat);
        // QSettings splits an unquoted value at commas.
        if (file.contains(key)) return file.value(key).toStringList().join(',');
    }
    return {};
}
