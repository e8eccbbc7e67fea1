#include "ui/LogManager.h"
#include "platform/paths/paths.h"
#include "ui/AutoLogger.h"
#include <QDir>
#include <QSettings>

using namespace std::chrono_literals;

namespace {

QtMessageHandler previousHandler = nullptr;

vc::log::Level levelOf(QtMsgType type)
{
    switch (type) {
    case QtDebugMsg:
        return vc::log::Level::Debug;
    case QtInfoMsg:
        return vc::log::Level::Info;
    case QtWarningMsg:
        return vc::log::Level::Warning;
    case QtCriticalMsg:
        return vc::log::Level::Error;
    default:
        return vc::log::Level::Fatal;
    }
}

// Warnings and worse also reach the terminal.
void logQtMessage(QtMsgType type, const QMessageLogContext& context, const QString& message)
{
    const vc::log::Level level = levelOf(type);
    vc::log::write(level, "Qt", context.line, context.category ? context.category : "",
                   message.toStdString());
    if (type == QtFatalMsg) vc::log::flush();
    if (level >= vc::log::Level::Warning && previousHandler) previousHandler(type, context, message);
}

} // namespace

LogManager::LogManager(QObject* parent, const vc::log::Files& files) : QObject(parent)
{
    if (!vc::log::start(files)) qWarning("Cannot open a log file in %s", vc::log::folder().c_str());
    AutoLogger::setMinimumLevel(
        minimumLevelOf(QString::fromStdString(vc::paths::program() / "DebugLevel.ini")));
    previousHandler = qInstallMessageHandler(logQtMessage);
    connect(&m_rollOverTimer, &QTimer::timeout, this, &LogManager::onUpdateLogFile);
    m_rollOverTimer.start(60s);
}

LogManager::~LogManager()
{
    qInstallMessageHandler(previousHandler);
    vc::log::stop();
}

bool LogManager::removeFolder(const QString& path)
{
    // QDir would take an empty path for the working folder.
    return path.isEmpty() || QDir(path).removeRecursively();
}

int LogManager::minimumLevelOf(const QString& iniPath)
{
    if (!QFile::exists(iniPath)) return 1;
    return QSettings(iniPath, QSettings::IniFormat).value("Debug/level", 0).toInt();
}

void LogManager::onUpdateLogFile()
{
    vc::log::rollOver();
}
