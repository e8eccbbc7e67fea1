#include "service/Halvorin/Actions/SystemActionExecutor.h"
#include "service/Halvorin/Actions/Hotkey.h"
#include "service/Halvorin/Core/AppListManager.h"
#include "service/Halvorin/Core/BlackBox.h"
#include "service/Halvorin/Core/Launcher.h"
#include <QDateTime>
#include <QDir>
#include <QProcess>
#include <QUrl>

namespace {

constexpr char cpuTopic[] = "cpu_usage";

// Reads an address as a browser's address line does.
QUrl addressFrom(const QString& text)
{
    const QString typed = text.trimmed();
    return QUrl::fromUserInput(typed.startsWith("www.", Qt::CaseInsensitive) ? "https://" + typed : typed);
}

// Links of other programs, such as "mailto:" or a game launcher's, are allowed. Files are not: the desktop
// would run some of them. A scheme of one letter is a drive letter.
bool isRemote(const QUrl& url)
{
    return url.isValid() && url.scheme().size() > 1 && !url.isLocalFile();
}

// Without arguments, a shell is of use only in a terminal.
bool isInteractiveShell(const QStringList& command)
{
    static const QStringList shells{"sh", "bash", "dash", "zsh", "fish"};
    return command.size() == 1 && shells.contains(QFileInfo(command.first()).fileName());
}

} // namespace

void SystemActionExecutor::execute(const QString& clientId, const QString& type, const QJsonObject& payload)
{
    if (type == "OPEN_URL") {
        emit actionLogged(clientId, openUrl(clientId, payload));
    } else if (type == "GET_APP_LIST") {
        emit actionLogged(clientId, "Executing SYSTEM | GET_APP_LIST");
        emit m_apps.appListChanged(); // the list goes to all clients as an event
    } else if (type == "LAUNCH_APP") {
        emit actionLogged(clientId, launchApp(clientId, payload));
    } else if (type == "SEND_HOTKEY") {
        emit actionLogged(clientId, sendHotkey(clientId, payload));
    } else if (type == "GET_SERVICE_LOGS") {
        emit actionLogged(clientId, getServiceLogs(clientId, payload));
    } else {
        executeCommon("SYSTEM", clientId, type, payload);
    }
}

QString SystemActionExecutor::openUrl(const QString& clientId, const QJsonObject& payload)
{
    const QString text = payload["url"].toString();
    if (text.isEmpty()) return "OPEN_URL failed: URL is empty";
    emit actionLogged(clientId, "Executing SYSTEM | OPEN_URL: " + text);
    const QUrl url = addressFrom(text);
    const bool opened = isRemote(url) && Launcher::start({"xdg-open", url.toEncoded()}, QDir::homePath());
    return (opened ? "Successfully opened URL: " : "Failed to open URL: ") + text;
}

QString SystemActionExecutor::launchApp(const QString& clientId, const QJsonObject& payload)
{
    const QString id = payload["appId"].toString();
    if (id.isEmpty()) return "LAUNCH_APP failed: appId is empty";
    AppInfo app;
    if (!m_apps.getAppById(id, app)) {
        qWarning() << "[Executor] App ID not found in manager:" << id;
        return "LAUNCH_APP failed: App ID not found: " + id;
    }
    emit actionLogged(clientId, QString("Executing SYSTEM | LAUNCH_APP: %1 (%2)").arg(app.name, app.path));

    const QStringList arguments = QProcess::splitCommand(app.arguments);
    QStringList command = QStringList(app.path) + arguments;
    QString folder = app.workingDirectory;
    if (folder.isEmpty()) folder = QFileInfo(app.path).absolutePath();
    // A program offers its working folder for what the user saves.
    if (app.workingDirectory.isEmpty() && !QFileInfo(folder).isWritable()) folder = QDir::homePath();
    if (isInteractiveShell(command)) {
        command = Launcher::inTerminal(command);
        folder = QDir::homePath();
    }
    if (Launcher::start(command, folder)) return "Successfully launched app: " + app.name + " in " + folder;
    const QString failure = QString("Failed to launch app: %1. Path: %2, Args: %3, WorkingDir: %4")
                                .arg(app.name, app.path, arguments.join(' '), folder);
    qWarning() << "[Executor]" << failure;
    return failure;
}

QString SystemActionExecutor::sendHotkey(const QString& clientId, const QJsonObject& payload)
{
    const Hotkey hotkey(payload);
    emit actionLogged(clientId,
                      QString::asprintf("Executing SYSTEM | SEND_HOTKEY: Ctrl:%d Alt:%d Shift:%d Win:%d Key:",
                                        hotkey.ctrl, hotkey.alt, hotkey.shift, hotkey.win) +
                          hotkey.key);
    const auto chord = hotkey.chord();
    if (chord.empty()) return "SEND_HOTKEY failed: Unknown or unsupported key -> " + hotkey.key;
    return vc::keyboard::sendChord(chord) ? "SEND_HOTKEY executed successfully"
                                          : "SEND_HOTKEY partial failure during SendInput";
}

QString SystemActionExecutor::getServiceLogs(const QString& clientId, const QJsonObject& payload)
{
    const int asked = payload["maxKb"].toInt();
    const int maxKb = asked >= 1 && asked <= 500 ? asked : 100;
    const bool mask = payload["mask"].toBool();
    emit actionLogged(
        clientId,
        QString::asprintf("Executing SYSTEM | GET_SERVICE_LOGS (Requested: %d KB, Mask: %d)", maxKb, mask));
    const QString content = BlackBox::instance().readLogs(maxKb, mask);
    emit actionFinished(clientId, "GET_SERVICE_LOGS",
                        {{"log_content", content},
                         {"truncated", double(content.size()) >= maxKb * 1024 * 0.9},
                         {"timestamp", QDateTime::currentSecsSinceEpoch()}});
    return "Successfully extracted and sent service logs.";
}

void SystemActionExecutor::setActiveKeys(const QStringList& activeKeys)
{
    if (!activeKeys.contains(cpuTopic))
        m_load.reset();
    else if (!m_load)
        m_load.emplace();
}

void SystemActionExecutor::collectSubscribedData(QJsonObject& out)
{
    if (m_load) out[cpuTopic] = QJsonObject{{"cpu", QString::number(m_load->percent()) + '%'}};
}
