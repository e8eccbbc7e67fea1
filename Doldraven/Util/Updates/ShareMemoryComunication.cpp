#include "Doldraven/Util/Updates/ShareMemoryComunication.h"

#include "Doldraven/Util/Tool.h"
#include "platform/paths/paths.h"
#include "ui/AutoLogger.h"
#include "ui/Texts.h"
#include <QDir>
#include <QSettings>
#include <QStandardPaths>

ShareMemoryComunication* ShareMemoryComunication::getInstance()
{
    static ShareMemoryComunication instance;
    return &instance;
}

ShareMemoryComunication::ShareMemoryComunication()
{
    const QDir programFolder(QString::fromStdString(vc::paths::program()));
    const QSettings file(programFolder.filePath("UpdateIni"), QSettings::IniFormat);
    const auto text = [&file](const char* key, const char* otherwise) {
        return file.value(QLatin1String("Windows/") + QLatin1String(key), otherwise).toString();
    };
    m_resultKey = text("Key_ToApCheckResult", "VireocastApCheckResult");
    m_commandKey = text("Key_FromApCommand", "VireocastApCommand");

    // A custom path may be relative to the program folder.
    const QString path = text("Setting_Path", "QuorvaneUpdateTool");
    const QDir folder = file.value("Windows/Setting_IsCustomPath", false).toBool()
                            ? programFolder.filePath(path)
                            : QStandardPaths::writableLocation(QStandardPaths::AppDataLocation) + '/' + path +
                                  '/' + text("Setting_ToolSupportVersion", "1.0.0.0");
    m_toolPath = QDir::cleanPath(folder.filePath(text("Setting_ToolName", "QuorvaneUpdateSoftwareProgram")));

    m_pollTimer.setInterval(500);
    connect(&m_pollTimer, &QTimer::timeout, this, &ShareMemoryComunication::timeToRead);
}

void ShareMemoryComunication::startUpdateToolAndWait(QObject* owner, Ended ended)
{
    const AutoLogger trace("ShareMemoryComunication::startUpdateToolAndWait");
    if (m_tool) timeToRead(); // it may have ended since the last poll
    connect(this, &ShareMemoryComunication::toolEnded, owner, std::move(ended), Qt::SingleShotConnection);
    if (m_tool) {
        if (!TextChannel(m_commandKey).write(TextChannel::showWindow))
            UI_LOG(Warning) << "The update tool cannot be reached.";
        return;
    }

    m_lastResult.clear();
    m_results.emplace(m_resultKey);
    const QString folder = "Vireocast", subFolder, instancePrefix = "Vireocast";
    std::vector<std::string> command;
    for (const QString& word :
         {m_toolPath, QString(productId), QString(subCategoryId), Tool::programVersion(),
          Texts::languageTag(), folder, subFolder, instancePrefix})
        command.push_back(word.toStdString());
    m_tool.emplace(command, QFileInfo(m_toolPath).path().toStdString());
    if (!m_tool->started()) UI_LOG(Error) << "Cannot start the update tool" << m_toolPath;
    m_pollTimer.start();
}

void ShareMemoryComunication::cancelSearch()
{
    if (m_tool) timeToRead();
    if (m_tool && m_lastResult.isEmpty()) m_tool->kill();
}

void ShareMemoryComunication::timeToRead()
{
    // Looked at first, because the tool may report and end at once.
    const bool hasEnded = !m_tool->started() || m_tool->exitStatus();
    if (const QString result = m_results->take(); !result.isEmpty()) {
        UI_LOG(Info) << "[IsNewVersion]" << result;
        m_lastResult = result;
    }
    if (!hasEnded) return;
    m_pollTimer.stop();
    m_tool.reset();
    m_results.reset();
    emit toolEnded(m_lastResult);
}
