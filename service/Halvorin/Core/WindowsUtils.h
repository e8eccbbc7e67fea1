// Integrates the service into the desktop: shortcuts (`.desktop` files), their icons, and the start at
// log-in.
#pragma once
#include <QString>
#include <utility>

namespace WindowsUtils {

// The program of a `.desktop` file as an absolute path, and its arguments in the form that
// QProcess::splitCommand reads. Both are empty when the file names no installed program.
std::pair<QString, QString> resolveShortcut(const QString& shortcutPath);

// The icon of a `.desktop` file, or the file manager's icon for any other file, as a Base64 PNG of at most
// size x size pixels; empty when there is none. GUI thread only.
QString extractIconBase64(const QString& path, int size);

// Whether ~/.config/autostart/Halvorin.desktop starts this copy of the program.
bool isAutoStartEnabled();
// Returns false when the entry could not be written or removed.
bool setAutoStart(bool enabled);

} // namespace WindowsUtils
