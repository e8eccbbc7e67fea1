// One file that an effect needs but that is not installed with it, as IPluginInterface::getDownloadInfoMap()
// describes it to the host. An empty checksum is not checked.
#pragma once
#include <QMap>
#include <QString>
#include <QUrl>

struct DownloadDetail {
    QUrl urlSource;           // an item without an address is skipped
    qint64 nNeedDiskSize = 0; // on the drive of strTargetFullPath
    qint64 nDownloadSize = 0;
    QString strDownloadFileName;
    QString strTargetFullPath;       // the folder that receives the file; ends with a separator
    QString strUnzipFolderName;      // of a zip file, relative to that folder; its own name if this is empty
    QString strDownloadFileChecksum; // SHA-256 in hexadecimal
    QString strUnzipFolderChecksum;  // not read by the host
    bool bIsCheckTargetFolder = false;
    bool bIsNeedDeleteZipAfterUnzip = false;
    QMap<QString, QString> customChecksum; // not read by the host
};
