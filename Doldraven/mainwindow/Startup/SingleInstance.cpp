#include "Doldraven/mainwindow/Startup/SingleInstance.h"
#include "Doldraven/mainwindow/Startup/NameSocketServer.h"
#include "platform/paths/paths.h"
#include <QDeadlineTimer>
#include <QLocalSocket>

namespace {

constexpr int claimTimeoutMs = 60'000;
constexpr int stepTimeoutMs = 100;

bool askInstanceToOpen()
{
    QLocalSocket socket;
    socket.connectToServer(SingleInstance::socketPath());
    if (!socket.waitForConnected(stepTimeoutMs)) return false;
    socket.write(NameSocketServer::openCommand);
    return socket.waitForBytesWritten(stepTimeoutMs);
}

} // namespace

SingleInstance::SingleInstance() : m_lock(socketPath() + ".lock")
{
    // The lock is stale when its process is gone, never because of its age.
    m_lock.setStaleLockTime(0);
}

SingleInstance::Role SingleInstance::claim()
{
    for (const QDeadlineTimer deadline(claimTimeoutMs); !deadline.hasExpired();) {
        if (askInstanceToOpen()) return Role::HandedOver;
        // A lock file that cannot be written must not keep the user from starting the program.
        if (m_lock.tryLock(stepTimeoutMs) || m_lock.error() != QLockFile::LockFailedError)
            return Role::Instance;
    }
    return Role::Unreachable;
}

QString SingleInstance::socketPath()
{
    return QString::fromStdString(vc::paths::runtime() / "applicationKeyVireocast");
}
