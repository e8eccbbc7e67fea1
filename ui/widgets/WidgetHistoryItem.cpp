#include "ui/widgets/WidgetHistoryItem.h"
#include "ui/Background.h"
#include "ui/Build.h"
#include "ui/Desktop.h"
#include <QDateTime>
#include <QLabel>
#include <QPushButton>

namespace {

QString deviceImage(const HistoryObject& info)
{
    const QString folder = ":/Resource/Skin00/deviceSettingIcon/";
    if (info.type == "CaptureCard") return folder + "All_Device.svg";
    const QString own = folder + info.type + ".png";
    return info.type == info.name && QFile::exists(own) ? own : folder + "All_Webcam.svg";
}

} // namespace

WidgetHistoryItem::WidgetHistoryItem(QWidget* parent) : QWidget(parent)
{
    setObjectName("WidgetHistoryItem");
    auto* row = Build::row(this, {}, 12);
    m_icon = Build::add<QLabel>(row, "labDeviceIcon");
    m_icon->setFixedSize(55, 38);
    m_icon->setAlignment(Qt::AlignCenter);
    auto* device = Build::add<QWidget>(row, "vDeviceInfoContainer");
    device->setMinimumWidth(160);
    auto* names = Build::column(device, {}, 4);
    names->setAlignment(Qt::AlignVCenter);
    m_name = Build::add<QLabel>(names, "labDeviceName", "rowName");
    m_productName = Build::add<QLabel>(names, "labDeviceProductName", "rowInfo");
    QPushButton* download = Build::iconButton("btnDownloadAgain", "groupBtn", "LAB_FW_UPDATE_DOWNLOAD_AGAIN");
    m_openFolder = Build::iconButton("btnOpenFileFolder", "groupBtn", "LAB_OPEN_UPDATE_FILE_LOCATION");
    row->setStretchFactor(device, 1);
    m_time = Build::add<QLabel>(row, "labTime", "rowInfo");
    row->addSpacing(4);
    for (QPushButton* button : {download, m_openFolder}) row->addWidget(button);

    connect(download, &QPushButton::clicked, this, [this] { Desktop::openAddress(m_url); });
    connect(m_openFolder, &QPushButton::clicked, this,
            [this] { Desktop::openFolder(m_fileInfo.absolutePath()); });
}

void WidgetHistoryItem::setHistoryInfo(const HistoryObject& info)
{
    m_fileInfo = info.fileInfo;
    m_url = info.url;
    m_icon->setPixmap(QIcon(deviceImage(info)).pixmap(m_icon->size()));
    m_name->setText(info.name);
    m_productName->setText(info.productName);
    m_time->setText(
        QLocale::system().toString(QDateTime::fromMSecsSinceEpoch(info.date), QLocale::ShortFormat));
    m_openFolder->setEnabled(true);
    // A network drive can take seconds.
    const QString path = m_fileInfo.filePath();
    Background::later([path] { return QFileInfo::exists(path); }, this,
                      [this, path](bool exists) {
                          if (path == m_fileInfo.filePath()) m_openFolder->setEnabled(exists);
                      });
}
