#include "Doldraven/FunctionWidget/WidgetDeviceSettingItem.h"
#include "Doldraven/Manager/DeviceManager.h"
#include "ui/Build.h"
#include "ui/Look.h"
#include "ui/Texts.h"
#include "ui/widgets/ElidedLabel.h"

WidgetDeviceSettingItem::WidgetDeviceSettingItem(const VideoDeviceInfo& device, QWidget* parent)
    : QWidget(parent), m_deviceId(device.strId), m_firmware(new ElidedLabel("labCurrentFw", "rowInfo"))
{
    setObjectName("WidgetDeviceSettingItem");
    QHBoxLayout* row = Build::row(this, {12, 8, 12, 8}, 12);
    auto* icon = Build::add<QLabel>(row, "deviceIcon");
    icon->setPixmap(QIcon(device.pInfo->bIsCaptureCard ? ":/Resource/Skin00/deviceSettingIcon/All_Device.svg"
                                                       : ":/Resource/Skin00/deviceSettingIcon/All_Webcam.svg")
                        .pixmap(32, 32));

    auto* lines = new QVBoxLayout;
    lines->setSpacing(0);
    row->addLayout(lines, 1);
    auto* name = new ElidedLabel("labDeviceName", "rowName");
    name->setFullText(device.strName);
    lines->addWidget(name);
    auto* product = new ElidedLabel("labDeviceProductName", "rowInfo");
    product->setFullText(DeviceManager::singleton()->getProductName(m_deviceId));
    product->setVisible(product->fullText() != device.strName);
    lines->addWidget(product);
    lines->addWidget(m_firmware);
    m_firmware->hide();
}

// Not earlier, because a device that cannot be asked makes the application show a warning.
void WidgetDeviceSettingItem::showEvent(QShowEvent*)
{
    DeviceManager::singleton()->catchDeviceTotalVersion(m_deviceId, this, [this](const QString& version) {
        m_firmware->setVisible(!version.isEmpty());
        m_firmware->setFullText(uiText("LAB_FIRMWARE_VERSION").arg(version));
    });
}
