// Downloads the installer of a newer version and starts it on request.
// It is accepted only once the installer runs; after any failure it stays open and says why.
#pragma once
#include "service/Halvorin/Ui/CompanionDialog.h"
#include "service/Halvorin/Update/DownloadController.h"
#include "ui/Installer.h"

class ElidedLabel;
class QProgressBar;

class AppDownloadWindow : public CompanionDialog {
    Q_OBJECT
public:
    // `ftpUrl` is the mirror, which serves China and every retry.
    AppDownloadWindow(QWidget* parent, const QString& version, const QUrl& globalUrl, const QUrl& ftpUrl);

    void done(int result) override;

private:
    enum class State { Downloading, Failed, Complete, Installing };

    void buildForm();
    void prepareDownload(const QUrl& url);
    void downloadInfo(int percent, const QString& speed, const QString& leftTime);
    void install();
    void onInstallerFailed(Installer::Failure failure, const QString& reason);
    void onInstallerExited(int status);
    void enter(State state, const QString& reason = {});

    const QString m_version;
    const QUrl m_retryUrl;
    QString m_filePath;
    State m_state = State::Downloading;
    DownloadController m_downloader;
    Installer m_installer;
    QTimer m_closeTimer;

    ElidedLabel* m_folder;
    ElidedLabel* m_fileName;
    QLabel* m_status;
    QLabel* m_percent;
    QProgressBar* m_progress;
    QPushButton* m_retry;
    QLabel* m_leftTime;
    QLabel* m_installerInfo;
    QLabel* m_reason;
    QPushButton* m_action;
};
