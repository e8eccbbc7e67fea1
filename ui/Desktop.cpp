#include "ui/Desktop.h"
#include "platform/process/process.h"
#include "ui/AutoLogger.h"
#include <QFileInfo>
#include <QUrl>

static bool openUrl(const QUrl& url)
{
    if (vc::process::startDetached({"xdg-open", url.toEncoded().toStdString()})) return true;
    UI_LOG(Warning) << "Cannot start xdg-open";
    return false;
}

bool Desktop::openAddress(const QString& address)
{
    const QUrl url(address, QUrl::TolerantMode);
    if (!url.isValid() || url.host().isEmpty() || (url.scheme() != "http" && url.scheme() != "https")) {
        UI_LOG(Warning) << "Refusing to open an address that is not http or https; scheme:" << url.scheme();
        return false;
    }
    return openUrl(url);
}

bool Desktop::openFolder(const QString& path)
{
    const QFileInfo folder(path);
    if (!folder.isDir()) {
        UI_LOG(Warning) << "Cannot open the folder" << path;
        return false;
    }
    return openUrl(QUrl::fromLocalFile(folder.absoluteFilePath()));
}

bool Desktop::openFile(const QString& path)
{
    const QFileInfo file(path);
    return file.isFile() && openUrl(QUrl::fromLocalFile(file.absoluteFilePath()));
}

bool Desktop::isWayland()
{
    return qgetenv("XDG_SESSION_TYPE") == "wayland";
}
