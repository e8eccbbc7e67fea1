#include "service/Halvorin/Core/WindowsUtils.h"
#include "service/Halvorin/Core/DesktopEntry.h"
#include "service/Halvorin/Core/Identity.h"
#include "ui/Desktop.h"
#include <QBuffer>
#include <QCoreApplication>
#include <QDir>
#include <QFileIconProvider>
#include <QSaveFile>
#include <QStandardPaths>

namespace {

QString autoStartFile()
{
    return QStandardPaths::writableLocation(QStandardPaths::GenericConfigLocation) + "/autostart/" +
           Identity::application + ".desktop";
}

QIcon iconOf(const QString& path)
{
    if (!path.endsWith(".desktop")) return QFileIconProvider().icon(QFileInfo(path));
    QString name = DesktopEntry(path).value("Icon");
    if (QDir::isAbsolutePath(name)) return QIcon(name);
    // Theme icons have no suffix, but older entries give one.
    if (name.endsWith(".png") || name.endsWith(".svg") || name.endsWith(".xpm")) name.chop(4);
    return name.isEmpty() ? QIcon() : QIcon::fromTheme(name);
}

} // namespace

std::pair<QString, QString> WindowsUtils::resolveShortcut(const QString& shortcutPath)
{
    const DesktopEntry::Command command = DesktopEntry(shortcutPath).command();
    return {command.program, command.arguments};
}

QString WindowsUtils::extractIconBase64(const QString& path, int size)
{
    const QSize wanted(size, size);
    const QImage image = iconOf(path).pixmap(wanted, 1.0).toImage();
    if (image.isNull()) return {};
    QBuffer png;
    image.scaled(wanted, Qt::KeepAspectRatio, Qt::SmoothTransformation).save(&png, "PNG");
    return png.data().toBase64();
}

bool WindowsUtils::isAutoStartEnabled()
{
    // The desktop's own settings switch an entry off with one of these two keys.
    const DesktopEntry entry(autoStartFile());
    return entry.value("Hidden") != "true" && entry.value("X-GNOME-Autostart-enabled") != "false" &&
           entry.command().program == QCoreApplication::applicationFilePath();
}

bool WindowsUtils::setAutoStart(bool enabled)
{
    const QString path = autoStartFile();
    if (enabled) {
        const QString exec = Desktop::quoteForExec(QCoreApplication::applicationFilePath()) + " --minimum";
        const QString entry =
            QString("[Desktop Entry]\nType=Application\nName=%1\nExec=%2\n").arg(Identity::application, exec);
        QDir().mkpath(QFileInfo(path).path());
        QSaveFile file(path);
        if (file.open(QIODevice::WriteOnly) && file.write(entry.toUtf8()) > 0 && file.flush() &&
            file.commit()) {
            qInfo().noquote() << "[WindowsUtils] Auto-start ENABLED:" << exec;
            return true;
        }
    } else if (QFile::remove(path) || !QFile::exists(path)) {
        qInfo("[WindowsUtils] Auto-start DISABLED");
        return true;
    }
    qWarning() << "[WindowsUtils] Failed to change the auto-start entry" << path;
    return false;
}
