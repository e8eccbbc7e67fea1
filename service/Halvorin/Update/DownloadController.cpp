#include "service/Halvorin/Update/DownloadController.h"
#include "platform/trust/trust.h"
#include "ui/Installer.h"
#include "ui/Texts.h"
#include <QDir>
#include <QRegularExpression>
#include <QStandardPaths>
#include <QVersionNumber>
#include <cmath>

namespace {

// Writes a value with one decimal in the largest unit that keeps it at 1 or above.
QString scaled(double value, const QStringList& units)
{
    qsizetype unit = 0;
    for (; value >= 1024 && unit + 1 < units.size(); ++unit) value /= 1024;
    return QString::number(value, 'f', 1) + ' ' + units[unit];
}

// What a file name lacks of the version. The server's text can hold more than digits and dots.
QString versionSuffix(const QString& name, const QString& version)
{
    const QString digits = QVersionNumber::fromString(version).toString();
    const QRegularExpression whole("(?<![0-9.])" + QRegularExpression::escape(digits) + "(?!\\.?[0-9])");
    return digits.isEmpty() || name.contains(whole) ? QString() : '-' + digits;
}

// An installer without its signature is never run. It may be the user's own copy, so it stays.
bool isUnusable(const QString& path)
{
    return QFileInfo::exists(path) && !DownloadController::isArchive(path) &&
           !std::filesystem::exists(vc::trust::signatureOf(path.toStdString()));
}

} // namespace

DownloadController::DownloadController(QObject* parent) : QObject(parent)
{
    m_startDelay.setSingleShot(true);
    m_startDelay.setInterval(1000);
    connect(&m_startDelay, &QTimer::timeout, this, &DownloadController::startNextDownload);
}

DownloadController::~DownloadController()
{
    downloadStop();
}

void DownloadController::appendDownload(const QUrl& url, const QString& version)
{
    downloadStop();
    m_url = url;
    m_version = version;
    m_startDelay.start();
}

void DownloadController::downloadStop()
{
    m_startDelay.stop();
    if (m_request) m_request->cancel();
    if (!m_path.isEmpty()) removeDownload(std::exchange(m_path, {}));
}

QString DownloadController::downloadFolder()
{
    return QDir(QStandardPaths::writableLocation(QStandardPaths::DownloadLocation)).absolutePath() + '/';
}

QString DownloadController::targetPath(const QUrl& url, const QString& version)
{
    // The download folder can be the home folder, whose hidden files a server must not replace.
    QString name = url.fileName(QUrl::FullyDecoded);
    if (name.isEmpty() || name.startsWith('.') || name.contains(QChar::Null)) return {};
    qsizetype end = name.contains('.') ? name.lastIndexOf('.') : name.size();
    if (const QString suffix = versionSuffix(name, version); !suffix.isEmpty()) {
        name.insert(end, suffix);
        end += suffix.size();
    }
    QString path = downloadFolder() + name;
    for (int number = 1; isUnusable(path); ++number)
        path = downloadFolder() + QString(name).insert(end, '-' + QString::number(number));
    return path;
}

bool DownloadController::isArchive(const QString& path)
{
    return QStringList{"zip", "dmg", "pkg"}.contains(QFileInfo(path).suffix(), Qt::CaseInsensitive);
}

void DownloadController::removeDownload(const QString& path)
{
    QFile::remove(path);
    QFile::remove(vc::trust::signatureOf(path.toStdString()));
}

void DownloadController::startNextDownload()
{
    m_path = targetPath(m_url, m_version);
    if (m_path.isEmpty()) return fail(uiText("LAB_WEB_BAD_ADDRESS"));
    m_timer.start();
    m_request = new WebRequest({.url = m_url.toEncoded().toStdString(), .file = m_path.toStdString()}, this);
    connect(m_request, &WebRequest::progress, this, &DownloadController::downloadProgress);
    connect(m_request, &WebRequest::finished, this, &DownloadController::downloadFinished);
}

void DownloadController::downloadProgress(const vc::fetch::Progress& progress)
{
    if (progress.received == 0) return;
    const double speed = double(progress.received) * 1000 / double(std::max<qint64>(m_timer.elapsed(), 1));
    if (const qint64 total = progress.total.value_or(0); total > 0) {
        const auto secondsLeft = qint64(std::ceil(double(total - progress.received) / speed));
        emit dloadInfo(int(progress.received * 100 / total), formatSpeed(speed), formatLeftTime(secondsLeft),
                       formatSize(progress.received), formatSize(total));
    } else {
        emit dloadInfo(0, formatSpeed(speed), {}, formatSize(progress.received), {});
    }
}

void DownloadController::downloadFinished(const vc::fetch::Result& result)
{
    if (!result.ok()) return fail(WebRequest::describe(result));
    if (isArchive(m_path)) return signatureFinished({});
    m_request = new WebRequest({.url = Installer::signatureAddress(m_url).toStdString(),
                                .file = vc::trust::signatureOf(m_path.toStdString())},
                               this);
    connect(m_request, &WebRequest::finished, this, &DownloadController::signatureFinished);
}

void DownloadController::signatureFinished(const vc::fetch::Result& result)
{
    if (!result.ok())
        return fail(tr("DESKTOP_SIGNATURE_DOWNLOAD_FAILED") + ' ' + WebRequest::describe(result));
    m_path.clear();
    emit dloadFinished();
}

void DownloadController::fail(const QString& reason)
{
    qWarning() << "[DownloadController][receiveDownloadError][error]" << reason;
    downloadStop();
    emit dloadFail(reason);
}

QString DownloadController::formatSize(qint64 bytes)
{
    return scaled(double(bytes), {"bytes", "Kb", "Mb", "Gb"});
}

QString DownloadController::formatSpeed(double bytesPerSecond)
{
    return scaled(bytesPerSecond, {"bytes", "KB", "MB"}) + " / " + tr("DESKTOP_UNIT_SECOND");
}

QString DownloadController::formatLeftTime(qint64 seconds)
{
    if (seconds <= 0) return tr("DESKTOP_UPLOAD_COMPLETE");
    const std::pair<qint64, QString> parts[] = {{seconds / 3600, tr("DESKTOP_UNIT_HOUR")},
                                                {seconds % 3600 / 60, tr("DESKTOP_UNIT_MIMUTE")},
                                                {seconds % 60, tr("DESKTOP_UNIT_SECOND")}};
    QString text = tr("DESKTOP_REAMIN");
    for (const auto& [count, unit] : parts)
        if (count > 0) text += QString(" %1 %2").arg(count).arg(unit);
    return text;
}
