// Hands addresses, files and folders to the user's desktop, and says what kind it is. All calls return at
// once.
#pragma once
#include "platform/api.h"
#include <QString>

namespace Desktop {

// Opens a web address in the browser. Returns false, and opens nothing, unless it is http or https.
VC_API bool openAddress(const QString& address);
// Shows a folder in the file manager, else its path in a message. Returns false if it does not exist.
VC_API bool openFolder(const QString& path);
// Opens a file in the program that the desktop has for its type. Returns false if there is no such file.
VC_API bool openFile(const QString& path);

// Whether X11 programs see only each other, and neither the rest of the desktop nor its keyboard.
VC_API bool isWayland();

} // namespace Desktop
