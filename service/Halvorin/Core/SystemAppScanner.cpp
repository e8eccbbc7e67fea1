#include "service/Halvorin/Core/SystemAppScanner.h"
#include "service/Halvorin/Core/DesktopEntry.h"
#include "service/Halvorin/Core/WindowsUtils.h"
#include <QCryptographicHash>
#include <QDirIterator>
#include <QStandardPaths>
#include <QtConcurrentRun>

namespace {

constexpr int iconSize = 128;

// The user's folder comes first, and a file hides those of the same relative name in later folders.
QStringList findShortcuts()
{
    QStringList shortcuts;
    QSet<QString> names;
    for (const QString& folder : QStandardPaths::standardLocations(QStandardPaths::ApplicationsLocation)) {
        QStringList files;
        for (QDirIterator walk(folder, {"*.desktop"}, QDir::Files, QDirIterator::Subdirectories);
             walk.hasNext();)
            files << walk.next();
        files.sort();
        for (const QString& file : files) {
            const QString name = QDir(folder).relativeFilePath(file).replace('/', '-');
            if (!names.contains(name)) shortcuts << file;
            names.insert(name);
        }
    }
    return shortcuts;
}

} // namespace

SystemAppScanner::SystemAppScanner()
{
    connect(&m_iconTimer, &QTimer::timeout, this, &SystemAppScanner::loadNextIcon);
    connect(&m_reading, &QFutureWatcherBase::finished, this, [this] {
        m_menu = m_reading.result();
        m_iconsLoaded = 0;
        if (m_menu.apps.isEmpty()) return;
        m_iconTimer.start(0);
        emit scanned(m_menu.apps);
    });
}

SystemAppScanner::~SystemAppScanner()
{
    m_reading.waitForFinished();
}

void SystemAppScanner::scanApplications()
{
    m_reading.setFuture(QtConcurrent::run(readMenu));
}

SystemAppScanner::Menu SystemAppScanner::readMenu()
{
    Menu menu;
    for (const QString& file : findShortcuts()) {
        const DesktopEntry entry(file);
        if (!entry.isInMenu()) continue;
        const auto [program, arguments] = entry.command();
        // Phones store the id, so it depends on nothing but the command.
        const QByteArray key = (program.toLower() + '|' + arguments).toUtf8();
        const QString id = QCryptographicHash::hash(key, QCryptographicHash::Md5).toHex();
        if (program.isEmpty() || menu.shortcuts.contains(id)) continue;
        const QString name = entry.name(), folder = entry.value("Path");
        menu.shortcuts.insert(id, file);
        menu.apps.append({.id = id,
                          .name = name.isEmpty() ? QFileInfo(file).completeBaseName() : name,
                          .path = program,
                          .arguments = arguments,
                          .workingDirectory = folder.isEmpty() ? QDir::homePath() : folder});
    }
    std::stable_sort(menu.apps.begin(), menu.apps.end(), [](const AppInfo& one, const AppInfo& other) {
        return one.name.toLower().localeAwareCompare(other.name.toLower()) < 0;
    });
    return menu;
}

void SystemAppScanner::loadNextIcon()
{
    AppInfo& app = m_menu.apps[m_iconsLoaded++];
    app.iconBase64 = WindowsUtils::extractIconBase64(m_menu.shortcuts[app.id], iconSize);
    if (m_iconsLoaded < m_menu.apps.size()) return;
    m_iconTimer.stop();
    emit scanned(m_menu.apps);
}
