#include "updater/UpdateToolMainWindows.h"

#include "platform/paths/paths.h"
#include "ui/AutoLogger.h"
#include "ui/Build.h"
#include "ui/Desktop.h"
#include "ui/Look.h"
#include "ui/MessageDialog.h"
#include "ui/PlainText.h"
#include "ui/Texts.h"
#include "updater/CircleProgressUnit.h"
#include <QProcess>
#include <QScrollArea>
#include <QStackedWidget>

using namespace std::chrono_literals;

namespace {

enum Layout { Notes, Progress, Message };

struct PageText {
    Layout layout;
    const char* title;
    const char* primary; // the buttons; empty ones are hidden
    const char* cancel;
    const char* icon = "";
};

// In the order of UpdateToolMainWindows::Page.
constexpr PageText PAGES[] = {
    {Notes, "LAB_NEW_VERSION", "LAB_UPDATE", "LAB_IGNORE"},
    {Progress, "LAB_TITLE_DOWNLOADING", "", "LAB_CANCEL_UPDATE"},
    {Message, "LAB_FAIL_TITLE", "LAB_TRY_AGAIN", "LAB_CANCEL_UPDATE", "ic_update_failed"},
    {Progress, "LAB_INSTALLING", "", ""},
    {Message, "LAB_INSTALL_FAILED", "LAB_TRY_AGAIN", "LAB_CANCEL_UPDATE", "ic_update_failed"},
    {Message, "LAB_TITLE_UPDATE_COMPLETED", "LAB_COMPLETE", "", "ic_update_done"},
};

void setButton(QPushButton* button, const char* textId)
{
    button->setVisible(*textId);
    button->setText(*textId ? uiText(textId) : QString());
}

// Folders of tools that were killed.
void removeOldFolders(const QDir& cache)
{
    for (const QFileInfo& folder : cache.entryInfoList({"update-*"}, QDir::Dirs))
        if (folder.lastModified().daysTo(QDateTime::currentDateTime()) > 1)
            QDir(folder.filePath()).removeRecursively();
}

} // namespace

UpdateToolMainWindows::UpdateToolMainWindows(const IniController& settings, const NewRelease& release)
    : m_settings(settings), m_release(release), m_reports(settings)
{
    setFixedSize(770, 550);
    m_pages = Build::add<QStackedWidget>(Build::column(body(), {16, 16, 16, 16}), "tabWidget");
    for (QWidget* page : {buildDescriptionPage(), buildProgressPage(), buildMessagePage()})
        m_pages->addWidget(page);
    m_readMore = addButton("btnDetialInfo", "LAB_READ_MORE");
    m_primary = addButton("btnInstallNow", {}, Primary);
    m_cancel = addButton("btnCancel", {});

    connect(m_readMore, &QPushButton::clicked, this,
            [this] { Desktop::openAddress(m_release.info.url + "#tabs-download-content-3"); });
    connect(m_primary, &QPushButton::clicked, this, &UpdateToolMainWindows::onPrimaryClicked);
    connect(m_cancel, &QPushButton::clicked, this, &UpdateToolMainWindows::reject);
    connect(&m_downloader, &downloadFunction::downloadPersent, this,
            [this](int persent, qint64, qint64 totalSize) { downloadPersent(persent, totalSize); });
    connect(&m_downloader, &downloadFunction::allDownloadFinished, this,
            &UpdateToolMainWindows::allDownloadFinished);
    connect(&m_reports, &InstallerReports::installProcess, this, &UpdateToolMainWindows::installProcess);
    connect(&m_reports, &InstallerReports::installFinished, this, &UpdateToolMainWindows::installFinished);
    connect(&m_installer, &Installer::failed, this, &UpdateToolMainWindows::onInstallerFailed);
    connect(&m_installer, &Installer::exited, this, &UpdateToolMainWindows::onInstallerExited);
    enter(Page::Description);
}

QWidget* UpdateToolMainWindows::buildDescriptionPage()
{
    auto* page = new QWidget;
    QVBoxLayout* column = Build::column(page, {}, 8);
    const ReturnDetialInfo& info = m_release.info;
    Build::addPlainText(column, "productText", "pageTitle")
        ->setText(uiText("LAB_TITLE_NEW_CONTENT").arg(m_settings.productName, info.version));
    QLabel* date = Build::addPlainText(column, "dateText", "groupTitle");
    date->setText(uiText("LAB_RELEASE").arg(info.show_date));
    date->setHidden(info.show_date.isEmpty());

    auto* area = Build::add<QScrollArea>(column, "scrollAreaDes");
    area->setWidgetResizable(true);
    area->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    auto* notes = new QWidget;
    QVBoxLayout* notesColumn = Build::column(notes, {0, 8, 8, 0});
    Build::addPlainText(notesColumn, "desText", "rowName")->setText(plainText(info.description));
    notesColumn->addStretch();
    area->setWidget(notes);
    return page;
}

QWidget* UpdateToolMainWindows::buildProgressPage()
{
    auto* page = new QWidget;
    QVBoxLayout* column = Build::column(page, {}, 24);
    column->addStretch();
    m_ring = Build::add<CircleProgressUnit>(column, "circleProgressBar");
    column->setAlignment(m_ring, Qt::AlignHCenter);
    m_progressText = Build::addPlainText(column, "labCurrentValue", "groupTitle");
    m_progressText->setAlignment(Qt::AlignCenter);
    column->addStretch();
    return page;
}

QWidget* UpdateToolMainWindows::buildMessagePage()
{
    auto* page = new QWidget;
    QVBoxLayout* column = Build::column(page, {}, 16);
    column->addStretch();
    m_icon = Build::add<QLabel>(column, "icon");
    m_headline = Build::addPlainText(column, "headline", "pageTitle");
    m_message = Build::addPlainText(column, "message", "groupTitle");
    for (QLabel* label : {m_icon, m_headline, m_message}) label->setAlignment(Qt::AlignCenter);
    column->addStretch();
    return page;
}

void UpdateToolMainWindows::enter(Page page, const QString& message)
{
    m_page = page;
    const PageText& text = PAGES[int(page)];
    setTitle(uiText(text.title));
    m_pages->setCurrentIndex(text.layout);
    closeButton()->setEnabled(page != Page::Installing);
    m_readMore->setVisible(page == Page::Description && !m_release.info.url.isEmpty());
    setButton(m_primary, text.primary);
    setButton(m_cancel, text.cancel);
    m_primary->setFocus();
    if (*text.icon) m_icon->setPixmap(Look::icon(text.icon).pixmap(64, 64));
    m_headline->setText(uiText(text.title));
    m_message->setText(message);
    m_progressText->setText(message);
    if (text.layout == Progress) m_ring->resetPercent();
    if (!message.isEmpty()) UI_LOG(Info) << text.title << message;
}

void UpdateToolMainWindows::onPrimaryClicked()
{
    if (m_page == Page::Completed)
        accept();
    else if (m_page == Page::InstallFailed)
        startUpdateInstall();
    else
        beginPackageDownload();
}

void UpdateToolMainWindows::beginPackageDownload()
{
    enter(Page::Downloading);
    m_installerFile.clear();
    const QDir cache(QString::fromStdString(vc::paths::cache()));
    removeOldFolders(cache);
    m_folder = std::make_unique<QTemporaryDir>(cache.filePath("update-XXXXXX"));
    if (!m_folder->isValid()) return enter(Page::DownloadFailed, m_folder->errorString());
    m_downloader.startDownload({{.url = m_release.package, .folder = m_folder->path()}});
}

void UpdateToolMainWindows::downloadPersent(int persent, qint64 totalSize)
{
    // The signature of an installer follows it and is tiny.
    if (!m_installerFile.isEmpty()) return;
    m_ring->animateToPercent(persent);
    constexpr double MEGABYTE = 1024 * 1024;
    if (totalSize > 0)
        m_progressText->setText(uiText("LAB_DOWNLOADED_SIZE")
                                    .arg(double(totalSize) * persent / 100 / MEGABYTE, 0, 'f', 1)
                                    .arg(double(totalSize) / MEGABYTE, 0, 'f', 1));
}

void UpdateToolMainWindows::allDownloadFinished(int nErrorCode)
{
    if (nErrorCode != downloadFunction::Success) return enter(Page::DownloadFailed, m_downloader.failure());

    const DownloadFile file = m_downloader.files().first();
    if (!file.unpackedFolder.isEmpty()) {
        const QDir folder(file.unpackedFolder + '/' + m_settings.afterUnZipInstallerPath);
        const QStringList installers = folder.entryList({"*." + m_settings.installerExtension}, QDir::Files);
        if (installers.isEmpty()) return enter(Page::DownloadFailed, uiText("LAB_PACKAGE_WITHOUT_INSTALLER"));
        m_installerFile = folder.filePath(installers.first());
    } else if (m_installerFile.isEmpty()) {
        m_installerFile = file.path;
        return m_downloader.startDownload(
            {{.url = Installer::signatureAddress(file.url), .folder = m_folder->path()}});
    }
    // An open question whether to cancel the update is answered first.
    if (m_question && m_question->isVisible())
        connect(m_question, &QDialog::accepted, this, &UpdateToolMainWindows::startUpdateInstall);
    else
        startUpdateInstall();
}

void UpdateToolMainWindows::startUpdateInstall()
{
    enter(Page::Installing, uiText("LAB_UPDATE_TIME_LEFT"));
    m_ring->startAutoProgress(20, 3min);
    const QString file = m_settings.testInstaller.isEmpty() ? m_installerFile : m_settings.testInstaller;
    m_reports.start(QFileInfo(file).path());
    m_installer.start(file, QProcess::splitCommand(m_settings.silentInstallCommand));
}

void UpdateToolMainWindows::installProcess(double persent)
{
    m_ring->animateToPercent(int(std::clamp(persent * 0.8 + 20, 20., 95.)));
}

void UpdateToolMainWindows::installFinished()
{
    m_installer.abandon();
    m_ring->animateToPercent(100);
    QTimer::singleShot(2s, this, [this] {
        enter(Page::Completed,
              uiText("LAB_CONTENT_UPDATE_COMPLETED").arg(m_settings.productName, m_release.info.version) +
                  '\n' + uiText("LAB_ENJOY").arg(m_settings.productName));
    });
}

void UpdateToolMainWindows::onInstallerFailed(Installer::Failure failure, const QString& reason)
{
    m_reports.stop();
    enter(failure == Installer::Failure::Untrusted ? Page::DownloadFailed : Page::InstallFailed, reason);
}

void UpdateToolMainWindows::onInstallerExited()
{
    if (!m_reports.read()) onInstallerFailed(Installer::Failure::NotStarted, uiText("LAB_INSTALL_ERROR"));
}

void UpdateToolMainWindows::reject()
{
    if (m_page == Page::Completed) return accept();
    if (m_page != Page::Installing) askToGiveUp();
}

void UpdateToolMainWindows::askToGiveUp()
{
    m_question = MessageDialog::ask(this, uiText("LAB_CANCEL_UPDATE"), uiText("LAB_CONTENT_CANCEL_UPDATE"),
                                    {}, uiText("LAB_CONTINUE"), uiText("LAB_CANCEL_UPDATE"));
    connect(m_question, &QDialog::rejected, this, &QDialog::accept);
}
