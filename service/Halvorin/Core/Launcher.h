// Starts the user's programs. They outlive the service.
#pragma once
#include <QStringList>

namespace Launcher {

// Started programs get the environment as it is at this call, so that they do not inherit the variables that
// the service sets for itself afterwards.
void keepEnvironment();

// `command` is the program followed by its arguments; no shell reads it.
[[nodiscard]] bool start(const QStringList& command, const QString& workingDirectory);

// The command that runs `command` in a new terminal window.
QStringList inTerminal(const QStringList& command);

} // namespace Launcher
