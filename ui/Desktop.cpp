#include "ui/Desktop.h"
#include "platform/process/process.h"
#include "platform/screen/portal.h"
#include "ui/AutoLogger.h"
#include "ui/Background.h"
#include "ui/Look.h"
#include "ui/MessageDialog.h"
#include "ui/Texts.h"
#include <QApplication>
#include <QDeadlineTimer>
#include <QDir>
#include <QFileInfo>
#include <QPainter>
#include <QRegularExpression>
#include <QSaveFile>
#include <QStandardPaths>
#include <QTimer>
#include <QUrl>
#include <QWindow>

using namespace std::chrono_literals;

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

void showInFileManager(const QString& folder)
{
    // xdg-open reports a missing file manager by its exit status, but may run as long as the window is open.
    const auto opener = std::make_shared<vc::process::Child>(openCommand(QUrl::fromLocalFile(folder)));
    auto* timer = new QTimer(qApp);
    timer->callOnTimeout([=, looksLeft = 50]() mutable {
        const std::optional<int> status = opener->started() ? opener->exitStatus() : 1;
        if (!status && --looksLeft) return;
        timer->deleteLater();
        if (status.value_or(0) == 0) return;
        UI_LOG(Warning) << "No file manager shows" << folder;
        MessageDialog::notify(QApplication::activeWindow(), uiText("LAB_OPEN_UPDATE_FILE_LOCATION"),
                              uiText("LAB_NO_FILE_MANAGER").arg(folder));
    });
    timer->start(200);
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

// Looks at the folder on a worker, because a network drive can take seconds.
void Desktop::openFolder(const QString& path)
{
    Background::threads().start([path] {
        const QFileInfo folder(path);
        if (folder.isDir())
            QMetaObject::invokeMethod(qApp, [path = folder.absoluteFilePath()] { showInFileManager(path); });
        else
            UI_LOG(Warning) << "Cannot open the folder" << path;
    });
}

bool Desktop::openFile(const QString& path)
{
    const QFileInfo file(path);
    return file.isFile() && openUrl(QUrl::fromLocalFile(file.absoluteFilePath()));
}

Desktop::Announcement::Announcement(const QString& title, const QString& text)
{
    // Switching to another workspace can be the cause of the message, which comes before the switch is known.
    const auto update = [=, this, leaving = QDeadlineTimer(1s)](Qt::ApplicationState state) {
        if (state == Qt::ApplicationActive)
            m_shown.reset();
        else if (!m_shown && !leaving.hasExpired())
            m_shown = std::make_unique<vc::session::Notification>(
                QGuiApplication::desktopFileName().toStdString(), title.toStdString(), text.toStdString());
    };
    QObject::connect(qApp, &QGuiApplication::applicationStateChanged, &m_context, update);
    update(QGuiApplication::applicationState());
}

QIcon Desktop::programIcon(const QString& symbol)
{
    const QIcon picture = Look::icon(symbol);
    QIcon result;
    for (const int side : {16, 22, 32, 64, 128}) {
        QPixmap tile(side, side);
        tile.fill(Qt::transparent);
        QPainter painter(&tile);
        painter.setRenderHint(QPainter::Antialiasing);
        painter.setPen(Qt::NoPen);
        painter.setBrush(Look::color("panel"));
        painter.drawRoundedRect(tile.rect(), side / 5.0, side / 5.0);
        picture.paint(&painter, tile.rect() - QMargins(1, 1, 1, 1) * (side / 16));
        painter.end();
        result.addPixmap(tile);
    }
    return result;
}

void Desktop::addToApplications(const QString& name, const QString& symbol)
{
    const QIcon icon = programIcon(symbol);
    QApplication::setWindowIcon(icon);
    QGuiApplication::setDesktopFileName(name);
    // Desktops find the entry by the windows' class. Qt takes it from the application's name, once.
    QCoreApplication::setApplicationName(name);
    QWindow().create();

    const QDir data(QStandardPaths::writableLocation(QStandardPaths::GenericDataLocation));
    const QString program = QCoreApplication::applicationFilePath();
    const QString iconFile = data.filePath("icons/" + name + ".png");
    const QByteArray entry = QString("[Desktop Entry]\n"
                                     "Type=Application\n"
                                     "Name=%1\n"
                                     "Exec=%2\n"
                                     "TryExec=%3\n"
                                     "Icon=%4\n"
                                     "StartupWMClass=%1\n"
                                     "Categories=AudioVideo;Video;\n")
                                 .arg(name, quoteForExec(program), program, iconFile)
                                 .toUtf8();
    QFile file(data.filePath("applications/" + name + ".desktop"));
    if (file.open(QIODevice::ReadOnly) && file.readAll() == entry && QFileInfo::exists(iconFile)) return;
    file.close();
    const bool hasFolders = data.mkpath("icons") && data.mkpath("applications");
    QSaveFile written(file.fileName());
    if (!hasFolders || !icon.pixmap(128).save(iconFile) || !written.open(QIODevice::WriteOnly) ||
        written.write(entry) < 0 || !written.commit())
        UI_LOG(Warning) << "Cannot write" << file.fileName();
}

QString Desktop::quoteForExec(const QString& word)
{
    static const QRegularExpression reserved(R"((["`$\\]))");
    // Backslashes are doubled once more, because every value is unescaped before it is split.
    return '"' + QString(word).replace(reserved, "\\\\1").replace('\\', "\\\\").replace('%', "%%") + '"';
}

bool Desktop::isWayland()
{
    return vc::screen::isWaylandSession();
}
