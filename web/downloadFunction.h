// Downloads a list of files, one after the other, and unpacks those that are zip files.
//
//   auto* downloader = new downloadFunction(this);
//   connect(downloader, &downloadFunction::allDownloadFinished, this, [=](int result) {
//       if (result == downloadFunction::Success) install(downloader->files().first().unpackedFolder);
//   });
//   downloader->startDownload({{.url = package, .folder = downloads}});
//
// Every start ends with exactly one allDownloadFinished(), unless cancelDownload() is called or the object is
// destroyed. A file that does not arrive whole is removed together with what was unpacked from it, and an
// existing file of its name stays as it was.
// GUI thread only.
#pragma once
#include "platform/api.h"
#include <QElapsedTimer>
#include <QFuture>
#include <QList>
#include <QObject>
#include <QPointer>
#include <stop_token>

class WebRequest;
namespace vc::fetch {
struct Progress;
struct Result;
} // namespace vc::fetch

struct DownloadFile {
    QString url;
    QString folder;      // where the file goes; created if necessary
    qint64 fileSize = 0; // the expected size, if it is known
    QString sha256 = {}; // the expected checksum in hexadecimal, if there is one

    // Set when the file is there: its path, which has a number if the name was taken, and the new folder
    // beside it that a zip file was unpacked into.
    QString path = {};
    QString unpackedFolder = {};
};

class VC_API downloadFunction : public QObject {
    Q_OBJECT
public:
    enum Result {
        Success = 0,
        // No connection, no such file on the server, a damaged file, or no room for it.
        Failed = -1,
        ServerFailure = -2, // the server answered with a status of 500 or more
    };

    explicit downloadFunction(QObject* parent = nullptr);
    ~downloadFunction() override;

    void startDownload(const QList<DownloadFile>& files);
    // The future ends when the incomplete files are gone, which takes a moment while a file is unpacked.
    QFuture<void> cancelDownload();

    // The name under which the file at an address is saved.
    static QString getFileName(const QString& url);
    // Whether a file has this checksum, in hexadecimal. Blocks while it reads the file.
    static bool hasChecksum(const QString& path, const QString& sha256, const std::stop_token& stop);

    const QList<DownloadFile>& files() const { return m_files; }
    // Why the last download failed, as a sentence for the user.
    const QString& failure() const { return m_failure; }

signals:
    // `persent` is that of all bytes; a later file without a `fileSize` counts when its turn comes.
    // `remainTime` is in seconds, `totalSize` in bytes; both concern the current file and are -1 while
    // unknown.
    void downloadPersent(int persent, qint64 remainTime, qint64 totalSize);
    void allDownloadFinished(int nErrorCode);

private:
    void fetchNext();
    void onProgress(const vc::fetch::Progress& progress);
    void onFetched(const vc::fetch::Result& result);
    void verifyAndUnpack();
    void finish(Result result, const QString& failure = {});

    QList<DownloadFile> m_files;
    qsizetype m_current = 0;
    qint64 m_bytesBefore = 0; // the size of the files before the current one
    QPointer<WebRequest> m_request;
    // Its end drops what a cancelled download still reports.
    QPointer<QObject> m_session;
    std::stop_source m_stopUnpacking;
    QFuture<bool> m_unpacking; // false if it has failed and removed its files
    QElapsedTimer m_time;      // since the current file began
    QString m_failure;
};
