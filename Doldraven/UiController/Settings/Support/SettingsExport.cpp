#include "Doldraven/UiController/Settings/Support/SettingsExport.h"
#include "platform/secrets/secrets.h"
#include "platform/settings/settings.h"
#include <QStringEncoder>
#include <QStringList>
#include <map>

namespace {

// The settings store ignores the case of its keys, so a secret may be spelled in any way.
struct IgnoreCase {
    bool operator()(const QString& a, const QString& b) const
    {
        return a.compare(b, Qt::CaseInsensitive) < 0;
    }
};
using Values = std::map<QString, QString, IgnoreCase>;
using Groups = std::map<QString, Values, IgnoreCase>; // by path, with "/" between the levels

Groups readSettings()
{
    const vc::settings::Store& store = vc::settings::store();
    Groups groups;
    for (const std::string& key : store.all("")) {
        QStringList parts;
        for (const std::string& part : store.get(key, vc::settings::List()))
            parts << QString::fromStdString(vc::secrets::isProtected(part) ? std::string() : part);
        const QString path = QString::fromStdString(key);
        const qsizetype end = path.lastIndexOf('/');
        groups[path.left(qMax(end, 0))][path.mid(end + 1)] = parts.join(", ");
    }
    return groups;
}

// The server address is a secret too: some services put the key into it.
void clearStreamCredentials(Values& target)
{
    for (const char* name : {"AccountId", "Channel", "Desc", "Key", "Mail", "RefreshToken", "ServerUrl",
                             "Title", "Token", "FbPageName", "FbUserId", "SoopRefreshToken", "SoopToken"})
        target[name].clear();
    target["Expire"] = "0";
}

void clearSecrets(Groups& groups)
{
    for (auto& [path, values] : groups) {
        if (path.startsWith("StreamProfile/", Qt::CaseInsensitive)) clearStreamCredentials(values);
        if (path.compare("UInfo", Qt::CaseInsensitive) == 0)
            for (auto& [name, value] : values) value.clear();
    }
    groups["Global"]["WebSocketPassword"].clear();
}

QString quoted(QString text)
{
    return '"' + text.replace('\\', "\\\\").replace('"', "\\\"") + '"';
}

QString registryPath(const QString& group)
{
    QString path = "HKEY_CURRENT_USER\\Software\\Quorvane\\VireocastBackup";
    for (const QString& level : group.split('/', Qt::SkipEmptyParts))
        path +=
            '\\' + QString::fromStdString(vc::settings::unsegment(level.toStdString())).replace('\\', '/');
    return path;
}

} // namespace

QByteArray exportAppSettings()
{
    Groups groups = readSettings();
    clearSecrets(groups);
    QString text = "Windows Registry Editor Version 5.00\r\n";
    for (const auto& [group, values] : groups) {
        text += "\r\n[" + registryPath(group) + "]\r\n";
        for (const auto& [name, value] : values) text += quoted(name) + '=' + quoted(value) + "\r\n";
    }
    // Any other encoding would be read in the code page of the computer.
    return QStringEncoder(QStringEncoder::Utf16LE, QStringEncoder::Flag::WriteBom)(text);
}
