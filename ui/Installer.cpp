#include "ui/Installer.h"
#include "platform/paths/paths.h"
#include "ui/Endpoints.h"
#include "ui/Texts.h"
#include <QFileInfo>
#include <QProcess>
#include <QtConcurrentRun>
#include <thread>
#include <unistd.h>

using vc::trust::Verdict;

namespace {

// A relative path starts at the program folder.
std::filesystem::path publisherCertificate()
{
    return vc::paths::program() / Endpoints::value("Installer/Publisher").toStdString();
}

QStringList launcherCommand()
{
    const QStringList configured = QProcess::splitCommand(Endpoints::value("Installer/Launcher"));
    if (!configured.isEmpty() || geteuid() == 0) return configured;
    return {"pkexec", "--keep-cwd"};
}

std::vector<std::string> commandLine(const QStringList& launcher, const QString& file,
                                     const QStringList& arguments = {})
{
    std::vector<std::string> command;
    for (const QString& word : launcher + QStringList{file} + arguments)
        command.push_back(word.toStdString());
    return command;
}

void makeExecutable(const QString& file)
{
    QFile::setPermissions(file, QFile::permissions(file) | QFile::ExeOwner);
}

// pkexec replaces itself with the installer once the user has agreed.
bool isLauncherGone(const vc::process::Child& child, const QStringList& launcher)
{
    if (launcher.isEmpty()) return true;
    const std::string name = QFileInfo(launcher.first()).fileName().toStdString();
    const std::vector<std::string> words = child.commandLine();
    return !words.empty() && std::ranges::none_of(words, [&](const std::filesystem::path& word) {
        return word.filename() == name;
    });
}

QString installerAtExit;

void runInstallerAtExit()
{
    const QString reason = Installer::describe(Installer::verify(installerAtExit));
    if (!reason.isEmpty()) return qWarning("%s", qUtf8Printable(reason));
    const QStringList launcher = launcherCommand();
    makeExecutable(installerAtExit);
    vc::process::Child child(commandLine(launcher, installerAtExit),
                             QFileInfo(installerAtExit).path().toStdString());
    // pkexec refuses to work for a process that has ended.
    while (child.started() && !child.exitStatus() && !isLauncherGone(child, launcher))
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
}

} // namespace

Installer::Installer(QObject* parent) : QObject(parent)
{
    m_pollTimer.setInterval(100);
    connect(&m_pollTimer, &QTimer::timeout, this, &Installer::poll);
    connect(&m_verification, &QFutureWatcherBase::finished, this, &Installer::onVerified);
}

void Installer::start(const QString& file, const QStringList& arguments)
{
    if (m_state != State::Idle) return;
    m_state = State::Verifying;
    m_file = QFileInfo(file).absoluteFilePath();
    m_arguments = arguments;
    m_verification.setFuture(QtConcurrent::run(&Installer::verify, m_file));
}

void Installer::abandon()
{
    m_state = State::Idle;
    m_pollTimer.stop();
    m_child.reset();
}

QString Installer::signatureAddress(const QUrl& installer)
{
    QUrl signature = installer;
    signature.setPath(installer.path(QUrl::FullyEncoded) + ".p7s", QUrl::StrictMode);
    return signature.toString(QUrl::FullyEncoded);
}

Verdict Installer::verify(const QString& file)
{
    return vc::trust::verify(file.toStdString(), publisherCertificate());
}

QString Installer::describe(Verdict verdict)
{
    switch (verdict) {
    case Verdict::Trusted:
        break;
    case Verdict::NoPublisher:
        return uiText("LAB_INSTALLER_NO_PUBLISHER");
    case Verdict::NoFile:
        return uiText("LAB_INSTALLER_MISSING");
    case Verdict::NoSignature:
        return uiText("LAB_INSTALLER_UNSIGNED");
    case Verdict::WrongSigner:
        return uiText("LAB_INSTALLER_WRONG_SIGNER");
    case Verdict::Altered:
        return uiText("LAB_INSTALLER_ALTERED");
    }
    return {};
}

void Installer::startAtExit(const QString& file)
{
    if (installerAtExit.isEmpty()) qAddPostRoutine(runInstallerAtExit);
    installerAtExit = QFileInfo(file).absoluteFilePath();
}

void Installer::onVerified()
{
    if (m_state != State::Verifying) return;
    const Verdict verdict = m_verification.result();
    if (verdict == Verdict::Trusted) return launch();
    fail(verdict == Verdict::NoPublisher ? Failure::NotStarted : Failure::Untrusted, describe(verdict));
}

void Installer::launch()
{
    makeExecutable(m_file);
    m_launcher = launcherCommand();
    if (!m_child.emplace(commandLine(m_launcher, m_file, m_arguments), QFileInfo(m_file).path().toStdString())
             .started())
        return fail(Failure::NotStarted,
                    uiText(m_launcher.isEmpty() ? "LAB_INSTALLER_CANNOT_START" : "LAB_INSTALLER_NO_RIGHTS"));
    m_state = State::Authorizing;
    m_pollTimer.start();
}

void Installer::poll()
{
    const std::optional<int> status = m_child->exitStatus();
    if (m_state == State::Authorizing) {
        // These are pkexec's codes for a dismissed and for a failed authorisation.
        if (!m_launcher.isEmpty() && (status == 126 || status == 127))
            return fail(Failure::NotStarted, uiText("LAB_INSTALLER_NO_RIGHTS"));
        if (!status && !isLauncherGone(*m_child, m_launcher)) return;
        m_state = State::Running;
        emit started();
    } else if (status) {
        abandon();
        emit exited(*status);
    }
}

void Installer::fail(Failure failure, const QString& reason)
{
    abandon();
    emit failed(failure, reason);
}
