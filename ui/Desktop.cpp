#include "ui/Desktop.h"
#include "ui/AutoLogger.h"
#include <QDesktopServices>
#include <QFileInfo>
#include <QUrl>

bool Desktop::openAddress(const QString& address)
{
    const QUrl url(address, QUrl::TolerantMode);
    if (!url.isValid() || url.host().isEmpty() || (url.scheme() != "http" && url.scheme() != "https")) {
        UI_LOG(Warning) << "Refusing to open an address that is not http or https; scheme:" << url.scheme();
        return false;
    }
    return QDesktopServices::openUrl(url);
}

bool Desktop::openFolder(const QString& path)
{
    const QFileInfo folder(path);
    if (!folder.isDir()) {
        UI_LOG(Warning) << "Cannot open the folder" << path;
        return false;
    }
    return QDesktopServices::openUrl(QUrl::fromLocalFile(folder.absoluteFilePath()));
}
