#include "web/DownloadImmediatelyFunc.h"
#include "platform/fetch/fetch.h"
#include "ui/AutoLogger.h"
#include <QUrl>

using vc::fetch::Error;

namespace {

QString textOf(const vc::fetch::Result& result)
{
    switch (result.error) {
    case Error::File:
        return QStringLiteral("Unable to open file for writing");
    case Error::Unreachable:
        return QStringLiteral("Unable to connect to server");
    case Error::Interrupted:
        return QStringLiteral("Error reading from socket");
    case Error::Timeout:
        return QStringLiteral("Check Internet Fail");
    case Error::Cancelled:
        return QStringLiteral("Download cancelled");
    default:
        return QString::fromStdString(result.message);
    }
}

} // namespace

DownloadImmediatelyFunc::DownloadImmediatelyFunc(const QList<DownloadFile>& files, QObject* parent)
    : QObject(parent), m_files(files)
{
    for (const DownloadFile& file : files) m_totalBytes += file.fileSize;
}

void DownloadImmediatelyFunc::onDownload()
{
    const AutoLogger trace("DownloadImmediatelyFunc::onDownload");
    for (; m_current < m_files.size(); ++m_current) {
        const DownloadFile& file = m_files[m_current];
        const QString path = file.folder + '/' + downloadFunction::getFileName(file.url);
        m_elapsed.start();
        const auto result =
            vc::fetch::perform({.url = QUrl(file.url).toEncoded().toStdString(),
                                .file = path.toStdString(),
                                .followRedirects = true},
                               m_stop.get_token(), [this](const auto& progress) { report(progress); });
        if (!result.ok()) {
            emit downloadError(textOf(result));
            return;
        }
        const qint64 size = QFileInfo(path).size();
        if ((file.fileSize > 0 && size != file.fileSize) ||
            (!file.sha256.isEmpty() &&
             !downloadFunction::hasChecksum(path, file.sha256, m_stop.get_token()))) {
            QFile::remove(path);
            emit downloadError(m_stop.stop_requested() ? QStringLiteral("Download cancelled")
                                                       : QStringLiteral("The file is damaged"));
            return;
        }
        m_receivedBytes += size;
    }
    emit downloadFinished();
}

void DownloadImmediatelyFunc::report(const vc::fetch::Progress& progress)
{
    const double received = double(m_receivedBytes + progress.received);
    const double total = std::max(double(m_totalBytes), double(m_receivedBytes + progress.total.value_or(0)));
    const double speed = double(progress.received) * 1000 / double(std::max<qint64>(m_elapsed.elapsed(), 1));
    emit downloadProgress(total > 0 ? std::min(100 * received / total, 100.0) : 0, speed,
                          speed > 0 ? std::max(total - received, 0.0) / speed : 0);
}
