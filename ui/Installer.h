// Runs a downloaded installer with administrator rights, but only if the publisher signed it.
//
//   connect(&m_installer, &Installer::failed, this, &Window::showReason);
//   m_installer.start(path);
//
// start() returns at once. Either failed() follows, or started() and later exited(). The installer outlives
// this object and the program. Two keys of endpoints.ini configure it:
//   Installer/Publisher   the publisher's certificate (see platform/trust); without it nothing is run
//   Installer/Launcher    the command that grants the rights; by default pkexec, and none for root
#pragma once
#include "platform/api.h"
#include "platform/process/process.h"
#include "platform/trust/trust.h"
#include <QFutureWatcher>
#include <QTimer>
#include <QUrl>

class VC_API Installer : public QObject {
    Q_OBJECT
public:
    enum class Failure {
        Untrusted, // the file must be downloaded again
        NotStarted,
    };
    Q_ENUM(Failure)

    explicit Installer(QObject* parent = nullptr);

    // The installer runs in its own folder. Does nothing while an earlier one is being checked or watched.
    void start(const QString& file, const QStringList& arguments = {});
    // Stops watching, and starts nothing that is still being checked. No signal follows.
    void abandon();

    // Where the publisher puts the signature of an installer that is downloaded from this address.
    static QString signatureAddress(const QUrl& installer);
    // Checks a file as start() does, without running it. Blocks while it reads the file.
    [[nodiscard]] static vc::trust::Verdict verify(const QString& file);
    // Why a file is not run, as a sentence for the user; empty for a trusted one.
    static QString describe(vc::trust::Verdict verdict);
    // Runs an installer once this program has ended, for one that replaces the program or needs a device that
    // it uses. The process remains, without a window, until the user has granted the rights. The file is
    // checked again; failures only reach the log.
    static void startAtExit(const QString& file);

signals:
    // `reason` is a sentence for the user.
    void failed(Installer::Failure failure, const QString& reason);
    // The user has granted the rights, which can take any time.
    void started();
    void exited(int status);

private:
    enum class State { Idle, Verifying, Authorizing, Running };

    void onVerified();
    void launch();
    void poll();
    void fail(Failure failure, const QString& reason);

    State m_state = State::Idle;
    QString m_file;
    QStringList m_arguments;
    QStringList m_launcher;
    QFutureWatcher<vc::trust::Verdict> m_verification;
    std::optional<vc::process::Child> m_child;
    QTimer m_pollTimer;
};
