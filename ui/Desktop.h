// Hands addresses, files and folders to the user's desktop, introduces the program to it, and says what kind
// it is. All calls return at once.
#pragma once
#include "platform/api.h"
#include "platform/session/session.h"
#include <QIcon>
#include <QObject>
#include <QString>
#include <memory>

namespace Desktop {

// Opens a web address in the browser. Returns false, and opens nothing, unless it is http or https.
VC_API bool openAddress(const QString& address);
// Shows a folder in the file manager, else its path in a message. Any thread may call; nothing opens if it
// does not exist.
VC_API void openFolder(const QString& path);
// Opens a file in the program that the desktop has for its type. Returns false if there is no such file.
VC_API bool openFile(const QString& path);

// A message that the desktop shows above all windows, until the user comes back or this object ends. In this
// program the user sees its own messages, unless he is just leaving.
class VC_API Announcement {
public:
    Announcement(const QString& title, const QString& text);

private:
    std::unique_ptr<vc::session::Notification> m_shown;
    QObject m_context;
};

// An icon of Look.h on a dark tile, for panels and lists of programs, which can be light or dark.
VC_API QIcon programIcon(const QString& symbol);
// Puts the running program into the user's list of applications. Panels and choosers show a program under the
// name and icon that it has there. Call it before the first window is created. The icon is the symbol of
// programIcon().
VC_API void addToApplications(const QString& name, const QString& symbol);
// Quotes one word for the key "Exec" of a `.desktop` file.
VC_API QString quoteForExec(const QString& word);

// Whether X11 programs see only each other, and neither the rest of the desktop nor its keyboard.
VC_API bool isWayland();

} // namespace Desktop
