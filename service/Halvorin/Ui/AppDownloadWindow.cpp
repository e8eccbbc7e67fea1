#include "service/Halvorin/Ui/AppDownloadWindow.h"
#include "service/Halvorin/Update/SoftwareInfoApi.h"
#include "ui/Desktop.h"
#include "ui/Look.h"
#include "ui/Texts.h"
#include "ui/widgets/ElidedLabel.h"
#include <QFileInfo>
#include <QProgressBar>
#include <QPushButton>

AppDownloadWindow::AppDownloadWindow(QWidget* parent, const QString& version, const QUrl& globalUrl,
                                     const QUrl& ftpUrl)
    : CompanionDialog(parent), m_version(version), m_retryUrl(ftpUrl.isEmpty() ? globalUrl : ftpUrl)
{
    buildForm();
    // An installer that fails at once does so within this time, and the service then keeps running.
    m_closeTimer.setInterval(3500);
    m_closeTimer.setSingleShot(true);
    connect(&m_closeTimer, &QTimer::timeout, this, &QDialog::accept);

    connect(&m_downloader, &DownloadController::dloadInfo, this, &AppDownloadWindow::downloadInfo);
    connect(&m_downloader, &DownloadController::dloadFinished, this, [this] { enter(State::Complete); });
    connect(&m_downloader, &DownloadController::dloadFail, this,
            [this](const QString& reason) { enter(State::Failed, reason); });
    connect(&m_installer, &Installer::started, &m_closeTimer, qOverload<>(&QTimer::start));
    connect(&m_installer, &Installer::failed, this, &AppDownloadWindow::onInstallerFailed);
    connect(&m_installer, &Installer::exited, this, &AppDownloadWindow::onInstallerExited);
    connect(m_retry, &QPushButton::clicked, this, [this] { prepareDownload(m_retryUrl); });
    connect(m_action, &QPushButton::clicked, this,
            [this] { m_state == State::Complete ? install() : reject(); });

    prepareDownload(SoftwareInfoApi::getCountry() == "cn" || globalUrl.isEmpty() ? m_retryUrl : globalUrl);
}

void AppDownloadWindow::buildForm()
{
    setFixedSize(526, 268);
    QVBoxLayout* column = bodyColumn(4);
    column->setContentsMargins(16, 16, 16, 4);
    column->addWidget(m_folder = new ElidedLabel("labelDownloadPath", "groupTitle"));
    column->addWidget(m_fileName = new ElidedLabel("labelDownloadFileName", "groupTitle"));
    column->addSpacing(8);

    QHBoxLayout* row = addRow(column);
    m_status = addLabel(row, "lblDownloadStatus");
    m_status->setFixedHeight(32);
    m_retry = addIconButton(row, "btnRefresh", Look::icon("ic_halvorin_refresh"));
    Texts::bindToolTip(m_retry, "LAB_TRY_AGAIN");
    row->addStretch();
    m_percent = addLabel(row, "labelDownloadPercent");
    m_progress = Build::add<QProgressBar>(column, "progressBarPercent", "companionProgress");
    m_progress->setTextVisible(false);
    column->addSpacing(4);

    m_leftTime = addCaption(column, "labelDownloadLeftTime", {});
    m_installerInfo =
        addCaption(column, "labelInstallerInfo", tr("DESKTOP_DOWNLOAD_COMPLETELY_AND_INSTALL_AUTO_CLOSED"));
    m_installerInfo->setWordWrap(true);
    m_reason = addLabel(column, "labelReason", {}, "companionError");
    m_reason->setWordWrap(true);
    column->addStretch();
    m_action = addTextButton("btnCancel", {});
    setFocus();
}

void AppDownloadWindow::prepareDownload(const QUrl& url)
{
    m_filePath = DownloadController::targetPath(url, m_version);
    m_folder->setFullText(tr("DESKTOP_FILELOCATION") + ": " + DownloadController::downloadFolder());
    m_fileName->setFullText(tr("DESKTOP_PLUGIN_TITLE") + ": " + QFileInfo(m_filePath).fileName());
    if (QFileInfo(m_filePath).isFile()) return enter(State::Complete);
    enter(State::Downloading);
    m_downloader.appendDownload(url, m_version);
}

void AppDownloadWindow::downloadInfo(int percent, const QString&, const QString& leftTime)
{
    m_progress->setValue(percent);
    m_percent->setText(QString("%1 %").arg(percent));
    m_leftTime->setText(leftTime);
}

void AppDownloadWindow::install()
{
    enter(State::Installing);
    if (!DownloadController::isArchive(m_filePath))
        m_installer.start(m_filePath);
    else if (Desktop::openFile(m_filePath))
        m_closeTimer.start();
    else
        enter(State::Complete, uiText("LAB_INSTALLER_CANNOT_START"));
}

void AppDownloadWindow::onInstallerFailed(Installer::Failure failure, const QString& reason)
{
    qWarning() << "[AppDownloadWindow]" << reason;
    if (failure == Installer::Failure::NotStarted) return enter(State::Complete, reason);
    // Otherwise the next attempt would find the file and not download it again.
    DownloadController::removeDownload(m_filePath);
    enter(State::Failed, reason);
}

void AppDownloadWindow::onInstallerExited(int status)
{
    if (status == 0) return;
    m_closeTimer.stop();
    onInstallerFailed(Installer::Failure::NotStarted, tr("DESKTOP_INSTALLER_EXIT_STATUS").arg(status));
}

void AppDownloadWindow::enter(State state, const QString& reason)
{
    m_state = state;
    const bool downloaded = state == State::Complete || state == State::Installing;
    downloadInfo(downloaded ? 100 : 0, {}, {});
    setTitle(downloaded               ? tr("DESKTOP_DOWNLOAD_FIN")
             : state == State::Failed ? tr("DESKTOP_DOWNLOAD_FAILED")
                                      : tr("DESKTOP_FW_DOWNLOADING"));
    m_status->setText(state == State::Installing ? tr("DESKTOP_INSTALLER_STARTING") : windowTitle());
    m_retry->setVisible(state == State::Failed);
    m_leftTime->setVisible(state == State::Downloading);
    m_installerInfo->setVisible(downloaded && reason.isEmpty());
    m_reason->setText(reason);
    m_reason->setVisible(!reason.isEmpty());
    m_action->setText(downloaded ? tr("DESKTOP_BTN_INSTALL") : tr("DESKTOP_CANCEL"));
    m_action->setEnabled(state != State::Installing);
    closeButton()->setEnabled(state != State::Installing);
    m_action->setDefault(downloaded);
    Look::setClass(m_action, downloaded ? "redBtn" : "normalBtn");
}

void AppDownloadWindow::done(int result)
{
    // While the user is asked for the password, only this window can report a failure.
    if (m_state == State::Installing && result != Accepted && !m_closeTimer.isActive()) return;
    // An installer that is already running needs the service to quit.
    if (m_closeTimer.isActive()) result = Accepted;
    m_closeTimer.stop();
    m_downloader.downloadStop();
    m_installer.abandon();
    CompanionDialog::done(result);
}
