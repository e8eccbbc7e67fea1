#include "web/downloadFunction.h"

#include "ui/AutoLogger.h"
#include "ui/Texts.h"
#include "ui/WebRequest.h"
#include "web/UnzipController.h"
#include <QCryptographicHash>
#include <QDir>
#include <QFutureWatcher>
#include <QUrl>
#include <QtConcurrentRun>

namespace {

constexpr std::chrono::seconds STALL_TIMEOUT(15);

// A path in `folder` that does not exist yet: "setup.zip", "setup-1.zip", "setup-2.zip" …
QString freePath(const QString& folder, const QString& name)
{
    const QFileInfo info(name);
    const QString suffix = info.completeSuffix().isEmpty() ? QString() : '.' + info.completeSuffix();
    QString path = folder + '/' + name;
    for (int number = 1; QFileInfo::exists(path); ++number)
        path = QStringLiteral("%1/%2-%3%4").arg(folder, info.baseName()).arg(number).arg(suffix);
    return path;
}

void discard(const DownloadFile& file)
{
    if (!file.unpackedFolder.isEmpty()) QDir(file.unpackedFolder).removeRecursively();
    QFile::remove(file.path);
}

} // namespace

downloadFunction::downloadFunction(QObject* parent) : QObject(parent) {}

downloadFunction::~downloadFunction()
{
    cancelDownload();
}

void downloadFunction::startDownload(const QList<DownloadFile>& files)
{
    const AutoLogger trace("downloadFunction::startDownload");
    cancelDownload();
    m_files = files;
    m_current = 0;
    m_bytesBefore = 0;
    m_session = new QObject(this);
    m_failure.clear();
    QMetaObject::invokeMethod(
        m_session, [this] { fetchNext(); }, Qt::QueuedConnection);
}

QFuture<void> downloadFunction::cancelDownload()
{
    delete m_session;
    if (m_request) m_request->cancel();
    m_request = nullptr;
    if (!m_unpacking.isValid()) return QtFuture::makeReadyFuture();
    m_stopUnpacking.request_stop();
    // The file may have been unpacked already, which nobody will learn.
    return std::exchange(m_unpacking, {})
        .then(QtFuture::Launch::Async, [file = m_files[m_current]](bool complete) {
            if (complete) discard(file);
        });
}

QString downloadFunction::getFileName(const QString& url)
{
    const QString name = QUrl(url).fileName(QUrl::FullyDecoded);
    // A decoded name may hold a separator.
    return name.isEmpty() || name.startsWith('.') || name.contains('/') ? QStringLiteral("download") : name;
}

bool downloadFunction::hasChecksum(const QString& path, const QString& sha256, const std::stop_token& stop)
{
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly)) return false;
    QCryptographicHash hash(QCryptographicHash::Sha256);
    QByteArray block(1 << 20, Qt::Uninitialized);
    for (qint64 size; (size = file.read(block.data(), block.size())) != 0;) {
        if (stop.stop_requested() || size < 0) return false;
        hash.addData(QByteArrayView(block).first(size));
    }
    return sha256.compare(QLatin1String(hash.result().toHex()), Qt::CaseInsensitive) == 0;
}

void downloadFunction::fetchNext()
{
    if (m_current == m_files.size()) return finish(Success);
    DownloadFile& file = m_files[m_current];
    file.path = freePath(file.folder, getFileName(file.url));
    m_time.start();
    // Addresses of the catalogue may hold blanks.
    m_request = new WebRequest({.url = QUrl(file.url).toEncoded().toStdString(),
                                .file = file.path.toStdString(),
                                .followRedirects = true,
                                .stallTimeout = STALL_TIMEOUT},
                               this);
    connect(m_request, &WebRequest::progress, m_session,
            [this](const auto& progress) { onProgress(progress); });
    connect(m_request, &WebRequest::finished, m_session, [this](const auto& result) { onFetched(result); });
}

void downloadFunction::onProgress(const vc::fetch::Progress& progress)
{
    const qint64 total = progress.total.value_or(m_files[m_current].fileSize);
    const qint64 received = std::min(qint64(progress.received), total);
    qint64 allBytes = m_bytesBefore + total;
    for (const DownloadFile& later : m_files.sliced(m_current + 1)) allBytes += later.fileSize;
    const int persent = allBytes > 0 ? int(100 * (m_bytesBefore + received) / allBytes) : 0;
    if (received <= 0) return emit downloadPersent(persent, -1, -1);
    emit downloadPersent(persent, m_time.elapsed() * (total - received) / received / 1000, total);
}

void downloadFunction::onFetched(const vc::fetch::Result& result)
{
    const DownloadFile& file = m_files[m_current];
    if (!result.ok()) {
        UI_LOG(Warning) << "Download failed:" << QUrl(file.url).host() << result.message.c_str();
        const bool byServer = result.error == vc::fetch::Error::Status && result.status >= 500;
        return finish(byServer ? ServerFailure : Failed, WebRequest::describe(result));
    }
    if (file.fileSize > 0 && QFileInfo(file.path).size() != file.fileSize) {
        UI_LOG(Warning) << "The size of a download is" << QFileInfo(file.path).size() << "instead of"
                        << file.fileSize;
        QFile::remove(file.path);
        return finish(Failed, uiText("LAB_WEB_BAD_REPLY"));
    }
    m_bytesBefore += QFileInfo(file.path).size();
    verifyAndUnpack();
}

void downloadFunction::verifyAndUnpack()
{
    DownloadFile& file = m_files[m_current];
    const bool isArchive = QFileInfo(file.path).suffix().compare("zip", Qt::CaseInsensitive) == 0;
    file.unpackedFolder = isArchive ? freePath(file.folder, QFileInfo(file.path).baseName()) : QString();
    m_stopUnpacking = {};
    m_unpacking = QtConcurrent::run([file, isArchive, stop = m_stopUnpacking.get_token()] {
        const bool complete =
            (file.sha256.isEmpty() || hasChecksum(file.path, file.sha256, stop)) &&
            (!isArchive || UnzipController::extractArchive(file.path, file.unpackedFolder, false, stop));
        if (!complete) discard(file);
        return complete;
    });
    auto* watcher = new QFutureWatcher<bool>(m_session);
    connect(watcher, &QFutureWatcher<bool>::finished, m_session, [this] {
        if (!std::exchange(m_unpacking, {}).result()) return finish(Failed, uiText("LAB_DOWNLOAD_DAMAGED"));
        ++m_current;
        fetchNext();
    });
    watcher->setFuture(m_unpacking);
}

void downloadFunction::finish(Result result, const QString& failure)
{
    m_session->deleteLater();
    m_session = nullptr;
    m_failure = failure;
    if (result == Success) emit downloadPersent(100, 0, -1);
    emit allDownloadFinished(result);
}
