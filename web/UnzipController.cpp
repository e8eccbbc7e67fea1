#include "web/UnzipController.h"

#include "ui/AutoLogger.h"
#include <QDir>
#include <QSaveFile>
#include <quazip/JlCompress.h>
#include <quazip/quazipfile.h>

namespace {

bool extractEntry(QuaZip& archive, const QString& path, const std::stop_token& stop)
{
    if (!QDir().mkpath(QFileInfo(path).path())) return false;
    QuaZipFile entry(&archive);
    QSaveFile file(path);
    if (!entry.open(QIODevice::ReadOnly) || !file.open(QIODevice::WriteOnly)) return false;
    QByteArray block(1 << 20, Qt::Uninitialized);
    for (qint64 size; (size = entry.read(block.data(), block.size())) != 0;)
        if (stop.stop_requested() || size < 0 || file.write(block.constData(), size) != size) return false;
    // A damaged entry may simply end early. Closing compares the checksum, but only of a complete one.
    const bool complete = file.pos() == entry.usize();
    entry.close();
    // commit() alone does not notice that the disk became full.
    return complete && entry.getZipError() == UNZ_OK && file.flush() && file.commit();
}

} // namespace

bool UnzipController::compressDir(const QString& folder, const QString& zipFile)
{
    const AutoLogger trace("UnzipController::compressDir");
    return JlCompress::compressDir(zipFile, folder, true);
}

bool UnzipController::extractArchive(const QString& archivePath, const QString& destination,
                                     bool intoSubfolder, const std::stop_token& stop)
{
    const AutoLogger trace("UnzipController::extractArchive");
    const QString folder =
        intoSubfolder ? destination + '/' + QFileInfo(archivePath).baseName() : destination;
    const QString root = QDir::cleanPath(QDir(folder).absolutePath()) + '/';
    QuaZip archive(archivePath);
    if (!archive.open(QuaZip::mdUnzip)) {
        UI_LOG(Warning) << "No zip file:" << archivePath;
        return false;
    }
    bool complete = QDir().mkpath(root);
    bool found = archive.goToFirstFile();
    for (; found; found = archive.goToNextFile()) {
        // Some packers of Windows separate folders by backslashes.
        const QString name = archive.getCurrentFileName().replace('\\', '/');
        if (name.endsWith('/')) continue;
        const QString path = QDir::cleanPath(root + name);
        if (path.startsWith(root) && extractEntry(archive, path, stop)) continue;
        if (stop.stop_requested()) return false;
        UI_LOG(Warning) << "Cannot unpack" << name << "of" << archivePath;
        complete = false;
    }
    return complete && archive.getZipError() == UNZ_OK;
}
