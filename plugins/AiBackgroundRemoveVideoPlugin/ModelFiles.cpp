#include "plugins/AiBackgroundRemoveVideoPlugin/ModelFiles.h"
#include "ui/AutoLogger.h"
#include <QDir>
#include <QJsonDocument>
#include <QJsonObject>
#include <QStandardPaths>

QString ModelFiles::targetPath()
{
    const QString data = QStandardPaths::writableLocation(QStandardPaths::AppDataLocation);
    if (data.isEmpty()) return {};
    const QString path = data + "/plugin";
    QDir().mkpath(path);
    return path;
}

QMap<QString, DownloadDetail> ModelFiles::read(const QString& path, const QString& target,
                                               const QString& language)
{
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly)) {
        UI_LOG(Warning) << "Couldn't open file:" << path;
        return {};
    }
    const QJsonDocument document = QJsonDocument::fromJson(file.readAll());
    if (!document.isObject()) {
        UI_LOG(Warning) << "Invalid JSON document:" << path;
        return {};
    }
    const auto fill = [&](const QJsonValue& text) {
        return text.toString()
            .replace("AI_MODEL_NAME", Name)
            .replace("strRoot", target)
            .replace("strFolder", target + '/' + Name);
    };
    const bool isChinese = language.contains("zh_cn", Qt::CaseInsensitive);

    QMap<QString, DownloadDetail> downloads;
    const QJsonObject items = document.object();
    for (const QString& name : items.keys()) {
        const QJsonObject item = items[name].toObject();
        const char* const address = isChinese && item.contains("urlSource_cn") ? "urlSource_cn" : "urlSource";
        DownloadDetail& download = downloads[name];
        download.urlSource = QUrl(item[QLatin1String(address)].toString());
        download.nNeedDiskSize = item["nNeedDiskSize"].toInteger();
        download.nDownloadSize = item["nDownloadSize"].toInteger();
        download.strDownloadFileName = fill(item["strDownloadFileName"]);
        download.strTargetFullPath = fill(item["strTargetFullPath"]);
        download.strUnzipFolderName = fill(item["strUnzipFolderName"]);
        download.strDownloadFileChecksum = item["strDownloadFileChecksum"].toString();
        download.strUnzipFolderChecksum = item["strUnzipFolderChecksum"].toString();
        download.bIsCheckTargetFolder = item["bIsCheckTargetFolder"].toBool();
        download.bIsNeedDeleteZipAfterUnzip = item["bIsNeedDeleteZipAfterUnzip"].toBool();
        const QJsonObject checksums = item["customChecksum"].toObject();
        for (const QString& part : checksums.keys())
            download.customChecksum[part] = checksums[part].toString();
    }
    return downloads;
}
