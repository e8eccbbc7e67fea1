#include "service/Halvorin/Core/Launcher.h"
#include <QProcess>

static const QProcessEnvironment& userEnvironment()
{
    static const QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    return environment;
}

void Launcher::keepEnvironment()
{
    userEnvironment();
}

// The fork in QProcess is harmless here: unlike the main application, the service runs no pipelines.
bool Launcher::start(const QStringList& command, const QString& workingDirectory)
{
    QProcess process;
    process.setProgram(command.value(0));
    process.setArguments(command.mid(1));
    process.setWorkingDirectory(workingDirectory);
    process.setProcessEnvironment(userEnvironment());
    process.setStandardInputFile(QProcess::nullDevice());
    return process.startDetached();
}

QStringList Launcher::inTerminal(const QStringList& command)
{
    return QStringList{"x-terminal-emulator", "-e"} + command;
}
