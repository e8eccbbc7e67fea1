#include "Doldraven/UiController/Models/PluginModels.h"
#include "Doldraven/Util/Tool.h"
#include "ui/AutoLogger.h"
#include "ui/Background.h"
#include "ui/Texts.h"
#include <QDirIterator>
#include <QLocale>

namespace {

QList<PluginModels*> installing;

// On the drive of the target, so that finished files only have to be renamed.
QString stagingFolder(const DownloadDetail& package, const QString& pluginId)
{
    return QDir(package.strTargetFullPath).absoluteFilePath(".download-" + pluginId);
}

// How much room the packages lack on one of their drives; 0 if they fit or the system does not say.
qint64 missingSpace(const QList<DownloadDetail>& packages)
{
    QMap<QString, qint64> needed;
    qint64 missing = 0;
    for (const DownloadDetail& package : packages) {
        QString folder = QDir(package.strTargetFullPath).absolutePath();
        while (!QFileInfo::exists(folder)) folder = QFileInfo(folder).path();
        const double freeMb = Tool::getFreeSpaceMb(folder);
        if (freeMb < 0) continue;
        const qint64 sum = needed[Tool::getRootPath(folder)] += package.nNeedDiskSize;
        missing = std::max(missing, sum - qint64(freeMb * 1024 * 1024));
    }
    return missing;
}

bool moveFile(const QString& from, const QString& to, QStringList& moved)
{
    QFile::remove(to);
    if (!QDir().mkpath(QFileInfo(to).path()) || !QFile::rename(from, to)) return false;
    moved << to;
    return true;
}

// Other files in the target folders stay.
bool putInPlace(const DownloadDetail& package, const DownloadFile& file, QStringList& moved)
{
    const auto nameOr = [](const QString& name, const QString& path) {
        return name.isEmpty() ? QFileInfo(path).fileName() : name;
    };
    const QDir target(package.strTargetFullPath), unpacked(file.unpackedFolder);
    if (!file.unpackedFolder.isEmpty()) {
        const QDir folder(target.filePath(nameOr(package.strUnzipFolderName, file.unpackedFolder)));
        QDirIterator files(unpacked.path(), QDir::Files | QDir::Hidden, QDirIterator::Subdirectories);
        while (files.hasNext()) {
            const QString path = files.next();
            if (!moveFile(path, folder.filePath(unpacked.relativeFilePath(path)), moved)) return false;
        }
        if (package.bIsNeedDeleteZipAfterUnzip) return true;
    }
    return moveFile(file.path, target.filePath(nameOr(package.strDownloadFileName, file.path)), moved);
}

} // namespace

PluginModels& PluginModels::of(IPluginInterface& plugin)
{
    auto* models = plugin.findChild<PluginModels*>({}, Qt::FindDirectChildrenOnly);
    return models ? *models : *new PluginModels(plugin);
}

PluginModels::PluginModels(IPluginInterface& plugin) : QObject(&plugin), m_plugin(plugin)
{
    connect(&m_downloader, &downloadFunction::downloadPersent, this, [this](int persent) {
        if (std::exchange(m_persent, persent) != persent) emit changed();
    });
    connect(&m_downloader, &downloadFunction::allDownloadFinished, this, [this](int result) {
        m_failure = m_downloader.failure();
        finish(result == downloadFunction::Success, QtFuture::makeReadyFuture());
    });
}

PluginModels::~PluginModels()
{
    installing.removeOne(this);
}

bool PluginModels::isAnyDownloading()
{
    return std::ranges::any_of(installing,
                               [](const auto* models) { return models->m_step == State::Downloading; });
}

void PluginModels::cancelAll()
{
    for (PluginModels* models : std::as_const(installing)) models->cancelInstallation();
}

PluginModels::State PluginModels::state() const
{
    if (m_step) return *m_step;
    if (!m_plugin.isFunctionEnabled()) return State::NotSupported;
    if (!m_plugin.isDownloaded()) return State::Missing;
    return m_isRemovalPending ? State::RemovalPending : State::Installed;
}

void PluginModels::install()
{
    const AutoLogger trace("PluginModels::install");
    if (m_step) return;
    m_packages = m_plugin.getDownloadInfoMap().values();
    m_packages.removeIf([](const DownloadDetail& package) { return package.urlSource.isEmpty(); });
    m_failure.clear();
    if (m_packages.isEmpty()) {
        m_failure = uiText("LAB_WEB_NO_SERVICE");
    } else if (const qint64 missing = missingSpace(m_packages); missing > 0) {
        const QLocale locale(Texts::language());
        m_failure = uiText("LAB_STORAGE_SPACE_LESS")
                        .arg(locale.formattedDataSize(missing, 2, QLocale::DataSizeTraditionalFormat));
    } else {
        const QString id = m_plugin.getPluginGuid();
        // A crash may have left files.
        for (const DownloadDetail& package : std::as_const(m_packages))
            QDir(stagingFolder(package, id)).removeRecursively();
        QList<DownloadFile> files;
        for (const DownloadDetail& package : std::as_const(m_packages))
            files << DownloadFile{.url = package.urlSource.toString(QUrl::FullyEncoded),
                                  .folder = stagingFolder(package, id) + '/' + QString::number(files.size()),
                                  .fileSize = package.nDownloadSize,
                                  .sha256 = package.strDownloadFileChecksum};
        installing << this;
        m_step = State::Downloading;
        m_persent = 0;
        m_downloader.startDownload(files);
    }
    emit changed();
}

void PluginModels::cancelInstallation()
{
    if (m_step == State::Downloading) finish(false, m_downloader.cancelDownload());
}

void PluginModels::finish(bool isComplete, QFuture<void> downloadEnd)
{
    m_step = State::Finishing;
    const auto moveFiles = [isComplete, downloadEnd, id = m_plugin.getPluginGuid(), packages = m_packages,
                            files = m_downloader.files()]() mutable {
        downloadEnd.waitForFinished();
        bool isInPlace = isComplete;
        QStringList moved;
        for (qsizetype i = 0; isInPlace && i < packages.size(); ++i)
            isInPlace = putInPlace(packages[i], files[i], moved);
        for (const DownloadDetail& package : packages) QDir(stagingFolder(package, id)).removeRecursively();
        for (const QString& path : isInPlace ? QStringList() : moved) {
            QFile::remove(path);
            QDir().rmpath(QFileInfo(path).path()); // as far as it is empty
        }
        return isInPlace;
    };
    const auto finished = [this, isComplete](bool isInPlace) {
        installing.removeOne(this);
        m_step.reset();
        if (isComplete && (!isInPlace || !m_plugin.isDownloaded())) {
            UI_LOG(Warning) << m_plugin.getPluginGuid() << "does not find what was downloaded for it";
            m_failure = uiText("LAB_DOWNLOAD_DAMAGED");
        }
        emit changed();
    };
    Background::later(moveFiles, this, finished, *QThreadPool::globalInstance());
    emit changed();
}

void PluginModels::remove()
{
    m_isRemovalPending = m_plugin.removeModel();
    m_failure = m_isRemovalPending ? QString() : uiText("LAB_REMOVE_MODULE_FAILED");
    emit changed();
}

void PluginModels::cancelRemoval()
{
    if (m_plugin.cancelRemoveModel()) m_isRemovalPending = false;
    emit changed();
}
