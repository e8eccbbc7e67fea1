// Downloads a list of files, one after the other, on the thread that calls onDownload(). It replaces existing
// files and unpacks nothing; downloadFunction does more and does not block.
//
//   DownloadImmediatelyFunc downloader({{.url = manual, .folder = downloads}});
//   connect(&downloader, &DownloadImmediatelyFunc::downloadError, …);
//   downloader.onDownload();
#pragma once
#include "web/downloadFunction.h"

class VC_API DownloadImmediatelyFunc : public QObject {
    Q_OBJECT
public:
    explicit DownloadImmediatelyFunc(const QList<DownloadFile>& files, QObject* parent = nullptr);

    // Ends the download for good. Thread-safe.
    void stop() { m_stop.request_stop(); }

public slots:
    // Ends with either downloadFinished() or downloadError(). After an error, another call goes on with the
    // file that has failed.
    void onDownload();

signals:
    // In percent of the list, bytes per second, and seconds.
    void downloadProgress(double overallProgress, double speed, double estimatedTime);
    void downloadFinished();
    void downloadError(const QString& error);

private:
    void report(const vc::fetch::Progress& progress);

    const QList<DownloadFile> m_files;
    qsizetype m_current = 0;
    qint64 m_totalBytes = 0;    // as far as it is known
    qint64 m_receivedBytes = 0; // of the files that are complete
    QElapsedTimer m_elapsed;    // since the current file began
    std::stop_source m_stop;
};
