#include "service/Halvorin/Core/AppListManager.h"
#include "service/Halvorin/Core/PathManager.h"
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <QRegularExpression>
#include <QSaveFile>
#include <QUuid>

namespace {

constexpr std::pair<const char*, QString AppInfo::*> storedFields[] = {{"id", &AppInfo::id},
                                                                       {"name", &AppInfo::name},
                                                                       {"path", &AppInfo::path},
                                                                       {"arguments", &AppInfo::arguments},
                                                                       {"iconBase64", &AppInfo::iconBase64}};

// The entries of a damaged list that are still whole, such as those before the place where it was cut off.
QJsonArray wholeEntries(const QByteArray& list)
{
    // Nothing is tried twice, because icons are long.
    static const QString text = R"re("(?:[^"\\]++|\\.)*+")re", pair = text + "\\s*:\\s*" + text;
    static const QRegularExpression pattern("\\{\\s*" + pair + "(?:\\s*,\\s*" + pair + ")*+\\s*\\}");
    QJsonArray entries;
    for (auto matches = pattern.globalMatch(QString::fromUtf8(list)); matches.hasNext();)
        entries.append(QJsonDocument::fromJson(matches.next().captured().toUtf8()).object());
    return entries;
}

bool keepCopy(const QString& file)
{
    QString target = file + ".bad";
    for (int number = 2; QFile::exists(target); ++number) target = file + ".bad" + QString::number(number);
    return QFile::copy(file, target);
}

} // namespace

AppListManager::AppListManager(const IPathManager* paths, QObject* parent)
    : QObject(parent), m_file(paths ? paths->getCustomAppsFilePath() : QString())
{
    load();
    connect(&m_scanner, &SystemAppScanner::scanned, this, [this](const QList<AppInfo>& apps) {
        m_scanned = apps;
        emit appListChanged();
    });
    m_scanner.scanApplications();
}

QList<AppInfo> AppListManager::getAllApps() const
{
    return m_custom + m_scanned;
}

bool AppListManager::getAppById(const QString& id, AppInfo& app) const
{
    const QList<AppInfo> apps = getAllApps();
    const auto found = std::ranges::find(apps, id, &AppInfo::id);
    if (found == apps.end()) return false;
    app = *found;
    return true;
}

bool AppListManager::addCustomApp(AppInfo app)
{
    if (app.id.isEmpty()) app.id = QUuid::createUuid().toString(QUuid::WithoutBraces);
    app.isManual = true;
    m_custom.append(app);
    return commit();
}

bool AppListManager::updateCustomApp(AppInfo app)
{
    const auto found = std::ranges::find(m_custom, app.id, &AppInfo::id);
    if (found == m_custom.end()) return false;
    app.isManual = true;
    *found = app;
    return commit();
}

bool AppListManager::removeCustomApp(const QString& id)
{
    const auto found = std::ranges::find(m_custom, id, &AppInfo::id);
    if (found == m_custom.end()) return false;
    m_custom.erase(found);
    return commit();
}

bool AppListManager::commit()
{
    const bool saved = m_file.isEmpty() || save();
    if (!saved) qWarning() << "Failed to save custom apps to" << m_file;
    emit appListChanged();
    return saved;
}

void AppListManager::load()
{
    QFile file(m_file);
    if (!QFileInfo(m_file).isFile()) return;
    if (!file.open(QIODevice::ReadOnly)) {
        qWarning() << "Failed to read custom apps from" << m_file << file.errorString();
        return;
    }
    const QByteArray text = file.readAll();
    const QJsonDocument document = QJsonDocument::fromJson(text);
    const bool damaged = !document.isArray() && !text.isEmpty();
    for (const QJsonValue element : damaged ? wholeEntries(text) : document.array()) {
        AppInfo app{.isManual = true};
        for (const auto& [key, field] : storedFields) app.*field = element[key].toString();
        if (!app.id.isEmpty()) m_custom.append(app);
    }
    if (!damaged) return;
    qWarning() << "The list of custom apps is damaged." << m_custom.size() << "could be read from" << m_file;
    // Otherwise the list stays as it is, and every start reads it like this.
    if (QFileInfo(m_file).isWritable() && keepCopy(m_file) && !save())
        qWarning() << "Failed to save custom apps to" << m_file;
}

bool AppListManager::save() const
{
    QJsonArray list;
    for (const AppInfo& app : m_custom) {
        QJsonObject element;
        for (const auto& [key, field] : storedFields) element[key] = app.*field;
        list.append(element);
    }
    QSaveFile file(m_file);
    // On a full disk, commit() alone would replace the list with an empty file.
    return file.open(QIODevice::WriteOnly) && file.write(QJsonDocument(list).toJson()) > 0 && file.flush() &&
           file.commit();
}
