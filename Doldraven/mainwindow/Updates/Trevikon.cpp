#include "Doldraven/mainwindow/Updates/Trevikon.h"
#include "Doldraven/Manager/Updates/TrevikonInstallation.h"
#include "Doldraven/Manager/Updates/VersionCheck.h"
#include "Doldraven/Util/Settings/Constants.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "platform/paths/paths.h"
#include "platform/process/process.h"
#include "ui/AutoLogger.h"
#include "ui/MessageDialog.h"
#include "ui/Texts.h"
#include "web/QorvServerController.h"
#include <QEvent>

namespace {

// Without our plug-ins, which this process has put into the environment.
bool startWithOwnPlugins(const std::filesystem::path& program)
{
    const std::filesystem::path folder = program.parent_path();
    return vc::process::startDetached(
        {"env", "GST_PLUGIN_PATH=" + (folder / "gstreamer-1.0").string(),
         "GST_REGISTRY=" + (vc::paths::cache() / "trevikon-registry.bin").string(), program},
        folder);
}

} // namespace

Trevikon::Trevikon(QWidget& window) : m_window(window)
{
    window.installEventFilter(this);
    connect(VersionCheck::singleton(), &VersionCheck::onTrHasNewVersion, this,
            [this] { m_isChecked = true; });
    connect(&m_installer, &Installer::failed, this,
            [this](Installer::Failure, const QString& reason) { end(reason); });
    // The installer outlives this program, and needs its folder until it ends.
    connect(&m_installer, &Installer::started, this, [this] { m_folder->setAutoRemove(false); });
    connect(&m_installer, &Installer::exited, this, [this] {
        m_folder->remove();
        end();
        VersionCheck::singleton()->detectNewTrevikonVersion();
    });
}

bool Trevikon::eventFilter(QObject* watched, QEvent* event)
{
    if (event->type() == QEvent::WindowActivate && m_isChecked)
        VersionCheck::singleton()->detectNewTrevikonVersion();
    return QObject::eventFilter(watched, event);
}

void Trevikon::open()
{
    const AutoLogger trace("Trevikon::open");
    if (m_isBusy) return;
    VersionCheck* versions = VersionCheck::singleton();
    if (versions->hasNewTrevikonVersion())
        GlobalSettingController::getInstance()->setClickTesslyWhenNewVer(true);

    QString path, version;
    if (isInstallTrevikon(path, version)) {
        if (!startWithOwnPlugins(path.toStdString())) end(uiText("LAB_TREVIKON_NOT_STARTED"));
        return;
    }
    if (!QorvServerController::isSetUp()) return end(uiText("LAB_WEB_NO_SERVICE"));
    m_isBusy = true;
    connect(versions, &VersionCheck::onTrHasNewVersion, this, &Trevikon::startDownload,
            Qt::SingleShotConnection);
    versions->detectNewTrevikonVersion();
}

void Trevikon::startDownload()
{
    const QString address = VersionCheck::singleton()->trevikonAddress();
    if (address.isEmpty()) return end(uiText("LAB_INTERNET_UNABLE") + " (-4)");
    // The update tool removes folders of this name that were left behind.
    m_folder.emplace(QString::fromStdString(vc::paths::cache() / "update-XXXXXX"));
    if (!m_folder->isValid()) return end(m_folder->errorString());

    QList<DownloadFile> files{{.url = address, .folder = m_folder->path()}};
    if (!QUrl(address).path().endsWith(".zip", Qt::CaseInsensitive))
        files.append({.url = Installer::signatureAddress(address), .folder = m_folder->path()});
    DownloadFileDialog::start(&m_window, files, [this](const auto& outcome) { onDownloaded(outcome); });
}

void Trevikon::onDownloaded(const DownloadFileDialog::Outcome& outcome)
{
    if (outcome.code == DownloadFileDialog::Cancelled) return end();
    if (outcome.code != DownloadFileDialog::Success)
        return end(uiText("LAB_INTERNET_UNABLE") + QStringLiteral(" (%1)").arg(outcome.code),
                   outcome.failure);

    const QString unpacked = outcome.files.first().unpackedFolder;
    const QDir folder(unpacked.isEmpty() ? m_folder->path() : unpacked);
    const QStringList signatures = folder.entryList({"*.p7s"}, QDir::Files);
    if (signatures.isEmpty()) return end(uiText("LAB_PACKAGE_WITHOUT_INSTALLER"));
    m_installer.start(folder.filePath(QFileInfo(signatures.first()).completeBaseName()));
}

void Trevikon::end(const QString& message, const QString& detail)
{
    m_isBusy = false;
    m_folder.reset();
    if (!message.isEmpty()) MessageDialog::notify(&m_window, PRODUCT_DISPLAY_NAME, message, detail);
}
