#include "updater/InstallerReports.h"

#include "ui/AutoLogger.h"

InstallerReports::InstallerReports(const IniController& settings) : m_settings(settings)
{
    m_timer.setInterval(500);
    connect(&m_timer, &QTimer::timeout, this, &InstallerReports::read);
}

void InstallerReports::start(const QString& folder)
{
    m_folder = folder;
    for (const QString& name :
         {m_settings.installerState, m_settings.installerProgress, m_settings.installerText}) {
        QFile file(folder + '/' + name);
        file.remove();
        // A file that belongs to the user stays readable when an installer writes it as root.
        if (!file.open(QIODevice::WriteOnly)) UI_LOG(Warning) << "Cannot create" << file.fileName();
    }
    m_lastProgress.clear();
    m_lastText.clear();
    m_timer.start();
}

QString InstallerReports::textOf(const QString& name) const
{
    QFile file(m_folder + '/' + name);
    if (!file.open(QIODevice::ReadOnly)) return {};
    // Up to the first zero, if there is one.
    return QString::fromUtf8(file.read(1024).constData()).trimmed();
}

bool InstallerReports::read()
{
    if (const QString text = textOf(m_settings.installerText); text != m_lastText)
        UI_LOG(Info) << "Installer:" << (m_lastText = text);
    if (const QString progress = textOf(m_settings.installerProgress);
        !progress.isEmpty() && progress != m_lastProgress)
        emit installProcess((m_lastProgress = progress).toInt());
    if (!textOf(m_settings.installerState).contains("Ok")) return false;
    stop();
    emit installFinished();
    return true;
}
