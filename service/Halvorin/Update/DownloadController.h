// Downloads one installer and its signature into the user's download folder, and words the progress.
//
// A download ends in dloadFinished() or dloadFail(), unless it is stopped or the controller is destroyed.
// Only a finished download leaves files behind.
#pragma once
#include "ui/WebRequest.h"
#include <QElapsedTimer>
#include <QPointer>
#include <QTimer>
#include <QUrl>

class DownloadController : public QObject {
    Q_OBJECT
public:
    explicit DownloadController(QObject* parent = nullptr);
    ~DownloadController() override;

    // Starts after a second, in place of any earlier download.
    void appendDownload(const QUrl& url, const QString& version);
    void downloadStop();

    // Ends in a slash.
    static QString downloadFolder();
    // Where a version is saved; empty if its address does not end in a usable file name. A file that exists
    // there can be installed. The name contains the version, because addresses stay the same from one to the
    // next.
    static QString targetPath(const QUrl& url, const QString& version);
    // Archives are opened, never run, so they need no signature beside them.
    static bool isArchive(const QString& path);
    // Removes a file together with its signature.
    static void removeDownload(const QString& path);

    static QString formatSize(qint64 bytes);
    static QString formatSpeed(double bytesPerSecond);
    static QString formatLeftTime(qint64 seconds);

signals:
    void dloadFinished();
    // `reason` is a sentence for the user.
    void dloadFail(const QString& reason);
    // While the size is unknown, `percent` is 0, and `leftTime` and `totalSize` are empty.
    void dloadInfo(int percent, const QString& speed, const QString& leftTime, const QString& receivedSize,
                   const QString& totalSize);

private:
    void startNextDownload();
    void downloadProgress(const vc::fetch::Progress& progress);
    void downloadFinished(const vc::fetch::Result& result);
    void signatureFinished(const vc::fetch::Result& result);
    void fail(const QString& reason);

    QUrl m_url;
    QString m_version;
    // Set while a download is under way.
    QString m_path;
    QTimer m_startDelay;
    QElapsedTimer m_timer;
    QPointer<WebRequest> m_request;
};
