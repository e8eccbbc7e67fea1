#include "ui/Desktop.h"
#include "platform/process/process.h"
#include "ui/AutoLogger.h"
#include "ui/MessageDialog.h"
#include "ui/Texts.h"
#include <QApplication>
#include <QFileInfo>
#include <QTimer>
#include <QUrl>

namespace {

std::vector<std::string> openCommand(const QUrl& url)
{
    return {"xdg-open", url.toEncoded().toStdString()};
}

bool openUrl(const QUrl& url)
{
    if (vc::process::startDetached(openCommand(url))) return true;
    UI_LOG(Warning) << "Cannot start xdg-open";
    return false;
}

} // namespace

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
    // xdg-open reports a missing file manager by its exit status, but may run as long as the window is open.
    const auto opener =
        std::make_shared<vc::process::Child>(openCommand(QUrl::fromLocalFile(folder.absoluteFilePath())));
    auto* timer = new QTimer(qApp);
    timer->callOnTimeout([=, looksLeft = 50]() mutable {
        const std::optional<int> status = opener->started() ? opener->exitStatus() : 1;
        if (!status && --looksLeft) return;
        timer->deleteLater();
        if (status.value_or(0) == 0) return;
        UI_LOG(Warning) << "No file manager shows" << path;
        MessageDialog::notify(QApplication::activeWindow(), uiText("LAB_OPEN_UPDATE_FILE_LOCATION"),
                              uiText("LAB_NO_FILE_MANAGER").arg(folder.absoluteFilePath()));
    });
    timer->start(200);
    return true;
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
