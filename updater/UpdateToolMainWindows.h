// Leads the user from the news of a release through its download and installation. It is finished when the
// user has had enough or everything is installed.
//
// The package goes into a folder of its own, which is removed in the end.
#pragma once
#include "ui/FramelessDialog.h"
#include "ui/Installer.h"
#include "updater/InstallerReports.h"
#include "updater/ShareMemoryTool.h"
#include "web/downloadFunction.h"
#include <QPointer>
#include <QTemporaryDir>

class CircleProgressUnit;
class MessageDialog;
class QStackedWidget;

class UpdateToolMainWindows : public FramelessDialog {
    Q_OBJECT
public:
    UpdateToolMainWindows(const IniController& settings, const NewRelease& release);

    // Ends the tool, but asks before an update is given up. Does nothing during the installation, which would
    // end while the user is asked for the password.
    void reject() override;

private:
    enum class Page { Description, Downloading, DownloadFailed, Installing, InstallFailed, Completed };

    QWidget* buildDescriptionPage();
    QWidget* buildProgressPage();
    QWidget* buildMessagePage();
    void enter(Page page, const QString& message = {});

    void onPrimaryClicked();
    void beginPackageDownload();
    void downloadPersent(int persent, qint64 totalSize);
    void allDownloadFinished(int nErrorCode);
    void startUpdateInstall();
    void installProcess(double persent);
    void installFinished();
    void onInstallerFailed(Installer::Failure failure, const QString& reason);
    void onInstallerExited();
    void askToGiveUp();

    const IniController& m_settings;
    const NewRelease m_release;
    Page m_page = Page::Description;
    std::unique_ptr<QTemporaryDir> m_folder;
    QString m_installerFile;
    downloadFunction m_downloader;
    InstallerReports m_reports;
    Installer m_installer;
    QPointer<MessageDialog> m_question;

    QStackedWidget* m_pages;
    CircleProgressUnit* m_ring;
    QLabel* m_progressText;
    QLabel* m_icon;
    QLabel* m_headline;
    QLabel* m_message;
    QPushButton* m_readMore;
    QPushButton* m_primary;
    QPushButton* m_cancel;
};
