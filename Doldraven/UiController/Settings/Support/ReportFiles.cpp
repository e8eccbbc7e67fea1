#include "Doldraven/UiController/Settings/Support/ReportFiles.h"
#include "Doldraven/UiController/Settings/Support/SettingsExport.h"
#include "platform/log/log.h"
#include "platform/paths/paths.h"
#include "platform/process/process.h"
#include "web/UnzipController.h"
#include <QDirIterator>
#include <QTemporaryDir>

using namespace std::chrono_literals;

namespace {

// Named like the reports of the tools on Windows, by which the support service knows them.
constexpr const char* computerReport = "/Dxdiag.txt";
constexpr const char* usbReport = "/UsbTreeView.txt";

QString logFolder()
{
    return QString::fromStdString(vc::log::root());
}

QString deviceLogFolder()
{
    return QString::fromStdString(vc::log::root().parent_path() / "DeviceLog");
}

QString saveFolder()
{
    return QString::fromStdString(vc::paths::cache() / "UploadFolder");
}

// Runs shell commands that write to "$0". A broken device can make its tool hang.
void runInto(const QString& file, const char* commands, const std::stop_token& stop)
{
    QFile::remove(file);
    if (!vc::process::run({"sh", "-c", commands, file.toStdString()}, 30s, stop) && !stop.stop_requested())
        VC_LOG(Warning, "No complete %s: a tool did not end", qPrintable(QFileInfo(file).fileName()));
}

bool isSystemInfo(const QString& name)
{
    return name.contains("dxdiag", Qt::CaseInsensitive) || name.contains("usbtree", Qt::CaseInsensitive) ||
           name.contains("SysInfo.txt", Qt::CaseInsensitive);
}

QString freeName(const QString& path)
{
    const QFileInfo wanted(path);
    QString free = path;
    for (int number = 2; QFile::exists(free); ++number)
        free = QStringLiteral("%1/%2_%3").arg(wanted.path(), QString::number(number), wanted.fileName());
    return free;
}

template <class Accept>
void copyTree(const QString& from, const QString& to, Accept accept)
{
    QDirIterator files(from, QDir::Files | QDir::NoSymLinks, QDirIterator::Subdirectories);
    while (files.hasNext()) {
        const QString file = files.next();
        if (!accept(files.fileName())) continue;
        const QString target = freeName(to + file.mid(from.size()));
        QDir().mkpath(QFileInfo(target).path());
        if (!QFile::copy(file, target)) VC_LOG(Warning, "Cannot copy %s into the report", qPrintable(file));
    }
}

} // namespace

void ReportFiles::createSystemInfo(const std::stop_token& stop)
{
    QDir().mkpath(logFolder());
    runInto(logFolder() + computerReport, "{ lscpu; lspci -vv; } > \"$0\" 2>&1", stop);
    runInto(logFolder() + usbReport, "exec lsusb -t -v > \"$0\" 2>&1", stop);
}

void ReportFiles::copyDebugInfo(const QString& folder, bool withSystemInfo, const std::stop_token& stop)
{
    QDir().mkpath(folder);
    QFile settings(folder + "/ApProfile.reg");
    if (!settings.open(QIODevice::WriteOnly) || settings.write(exportAppSettings()) < 0)
        VC_LOG(Warning, "Cannot write the settings into the report: %s", qPrintable(settings.errorString()));
    settings.close();
    runInto(folder + "/InstalledAp.txt",
            "dpkg-query -W -f='${db:Status-Status} ${Package} - ${Version}\\n' | "
            "sed -n 's/^installed //p' | sort -u > \"$0\"",
            stop);
    vc::log::flush();
    copyTree(logFolder(), folder, [&](const QString& name) { return withSystemInfo || !isSystemInfo(name); });
    copyTree(deviceLogFolder(), folder, [](const QString&) { return true; });
}

QByteArray ReportFiles::pack(bool withSystemInfo, const std::stop_token& stop)
{
    const QTemporaryDir staging(QString::fromStdString(vc::paths::cache() / "ProblemReport-XXXXXX"));
    const QString folder = staging.filePath("VireocastLog");
    QFile package(folder + ".zip");
    if (staging.isValid()) copyDebugInfo(folder, withSystemInfo, stop);
    if (staging.isValid() && UnzipController::compressDir(folder, package.fileName()) &&
        package.open(QIODevice::ReadOnly))
        return package.readAll();
    VC_LOG(Warning, "[TestFeedback] compressDir fail!");
    return {};
}

QString ReportFiles::fillSaveFolder(const std::stop_token& stop)
{
    QDir(saveFolder()).removeRecursively();
    copyDebugInfo(saveFolder(), true, stop);
    return saveFolder();
}

void ReportFiles::removeGeneratedFiles()
{
    QDir(saveFolder()).removeRecursively();
    for (const char* report : {computerReport, usbReport}) QFile::remove(logFolder() + report);
}
