#include "ui/Installer.h"
#include "platform/paths/paths.h"
#include "ui/Endpoints.h"
#include "ui/Texts.h"
#include <QFileInfo>
#include <QProcess>
#include <QtConcurrentRun>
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
    m_verification.setFuture(
        QtConcurrent::run(vc::trust::verify, m_file.toStdString(), publisherCertificate()));
}

void Installer::abandon()
{
    m_state = State::Idle;
    m_pollTimer.stop();
    m_child.reset();
}

void Installer::onVerified()
{
    if (m_state != State::Verifying) return;
    switch (m_verification.result()) {
    case Verdict::Trusted:
        return launch();
    case Verdict::NoPublisher:
        return fail(Failure::NotStarted, "LAB_INSTALLER_NO_PUBLISHER");
    case Verdict::NoFile:
        return fail(Failure::Untrusted, "LAB_INSTALLER_MISSING");
    case Verdict::NoSignature:
        return fail(Failure::Untrusted, "LAB_INSTALLER_UNSIGNED");
    case Verdict::WrongSigner:
        return fail(Failure::Untrusted, "LAB_INSTALLER_WRONG_SIGNER");
    case Verdict::Altered:
        return fail(Failure::Untrusted, "LAB_INSTALLER_ALTERED");
    }
}

void Installer::launch()
{
    QFile::setPermissions(m_file, QFile::permissions(m_file) | QFile::ExeOwner);
    m_launcher = launcherCommand();
    std::vector<std::string> command;
    for (const QString& word : m_launcher + QStringList{m_file} + m_arguments)
        command.push_back(word.toStdString());
    if (!m_child.emplace(command, QFileInfo(m_file).path().toStdString()).started())
        return fail(Failure::NotStarted,
                    m_launcher.isEmpty() ? "LAB_INSTALLER_CANNOT_START" : "LAB_INSTALLER_NO_RIGHTS");
    m_state = State::Authorizing;
    m_pollTimer.start();
}

// pkexec replaces itself with the installer once the user has agreed.
bool Installer::launcherIsGone() const
{
    if (m_launcher.isEmpty()) return true;
    const std::string launcher = QFileInfo(m_launcher.first()).fileName().toStdString();
    const std::vector<std::string> words = m_child->commandLine();
    return !words.empty() && std::ranges::none_of(words, [&](const std::filesystem::path& word) {
        return word.filename() == launcher;
    });
}

void Installer::poll()
{
    const std::optional<int> status = m_child->exitStatus();
    if (m_state == State::Authorizing) {
        // These are pkexec's codes for a dismissed and for a failed authorisation.
        if (!m_launcher.isEmpty() && (status == 126 || status == 127))
            return fail(Failure::NotStarted, "LAB_INSTALLER_NO_RIGHTS");
        if (!status && !launcherIsGone()) return;
        m_state = State::Running;
        emit started();
    } else if (status) {
        abandon();
        emit exited(*status);
    }
}

void Installer::fail(Failure failure, const char* textId)
{
    abandon();
    emit failed(failure, uiText(textId));
}
