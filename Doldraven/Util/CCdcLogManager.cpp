#include "Doldraven/Util/CCdcLogManager.h"
#include "ui/AutoLogger.h"
#include <QDateTime>
#include <QDir>

namespace {
constexpr qint64 maximumFileSize = 18 * 1024 * 1024;
constexpr int keptFiles = 4;
} // namespace

QString CCdcLogManager::portFolder(const QString& portName)
{
    // A port name can contain a slash, as in "pts/0".
    return QString::fromStdString(vc::log::root().parent_path() / "DeviceLog/CDC_") +
           QString(portName).replace('/', '_');
}

void CCdcLogManager::createLogFile(const QString& portName)
{
    m_logFile.close();
    m_portName = portName;
    const QString folder = portFolder(portName);
    QDir().mkpath(folder);
    const QString stem = folder + "/CDC_" + QDateTime::currentDateTime().toString("yyyyMMdd_hhmmss");
    m_logFile.setFileName(stem + ".log");
    for (int number = 1; m_logFile.exists(); ++number)
        m_logFile.setFileName(stem + QString("_%1.log").arg(number));
    if (!m_logFile.open(QIODevice::WriteOnly | QIODevice::NewOnly)) UI_LOG(Info) << "m_logFile not open";
}

void CCdcLogManager::removeOldLogFiles(const QString& portName)
{
    const QFileInfoList newestFirst =
        QDir(portFolder(portName)).entryInfoList({"*.log"}, QDir::Files, QDir::Time);
    for (const QFileInfo& file : newestFirst.mid(keptFiles)) QFile::remove(file.filePath());
}

void CCdcLogManager::receiveLogData()
{
    auto* port = qobject_cast<QIODevice*>(sender());
    if (!m_logFile.isOpen() || !port) return;
    QByteArray text = port->readAll();
    text.replace("\n\r\n\r", "\n").replace("\n\r", "\n").replace("\n ", "\n").replace("\t", "");
    if (text.contains('\n'))
        text += "\n" + QDateTime::currentDateTime().toString("[MM/dd hh:mm:ss]").toUtf8() + "\n" +
                QByteArray(30, '-') + "\n\n\n\n";
    m_logFile.write(text);
    m_logFile.flush();
    if (m_logFile.size() <= maximumFileSize) return;
    removeOldLogFiles(m_portName);
    createLogFile(m_portName);
}
