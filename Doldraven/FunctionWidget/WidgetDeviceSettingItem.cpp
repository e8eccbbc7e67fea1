#include "Doldraven/FunctionWidget/WidgetDeviceSettingItem.h"
#include "Doldraven/Manager/DeviceManager.h"
#include "Doldraven/UiController/Downloads/FirmwareUpdate.h"
#include "ui/AutoLogger.h"
#include "ui/Build.h"
#include "ui/Look.h"
#include "ui/Texts.h"
#include "ui/widgets/ElidedLabel.h"
#include "web/QorvServerController.h"
#include <QPushButton>
#include <QRegularExpression>

using Build::add;

namespace {

constexpr char firmwareCategory[] = "20";

QorvServerController& catalogue()
{
    return *QorvServerController::getInstance();
}

// The first version in a text such as "1,2.0" or "(1.2/3.4)", in the form that the catalogue compares.
QString plainVersion(const QString& text)
{
    static const QRegularExpression version("\\d+([.,]\\d+)*");
    return version.match(text).captured().replace(',', '.');
}

bool isNewer(const QString& offered, const QString& current)
{
    const QString a = plainVersion(offered), b = plainVersion(current);
    return !a.isEmpty() && !b.isEmpty() && QorvServerController::versionCompare(a, b) == 1;
}

QString productName(const VideoDeviceInfo& device)
{
    const QString& name = device.pInfo->strUiDeviceName;
    return name == "Unknown" || name.isEmpty() ? device.strName : name;
}

} // namespace

WidgetDeviceSettingItem::WidgetDeviceSettingItem(const VideoDeviceInfo& device, QWidget* parent)
    : QWidget(parent), m_device(device), m_productName(productName(device)),
      m_firmware(new ElidedLabel("labCurrentFw", "rowInfo"))
{
    setObjectName("WidgetDeviceSettingItem");
    QHBoxLayout* row = Build::row(this, {12, 8, 12, 8}, 12);
    auto* icon = add<QLabel>(row, "deviceIcon");
    icon->setPixmap(QIcon(device.pInfo->bIsCaptureCard ? ":/Resource/Skin00/deviceSettingIcon/All_Device.svg"
                                                       : ":/Resource/Skin00/deviceSettingIcon/All_Webcam.svg")
                        .pixmap(32, 32));
    row->setAlignment(icon, Qt::AlignTop);

    auto* lines = new QVBoxLayout;
    lines->setSpacing(0);
    row->addLayout(lines, 1);
    auto* name = new ElidedLabel("labDeviceName", "rowName");
    name->setFullText(device.pInfo->strDeviceTabName);
    lines->addWidget(name);
    auto* product = new ElidedLabel("labDeviceProductName", "rowInfo");
    product->setFullText(m_productName);
    lines->addWidget(product);
    product->setVisible(product->fullText() != name->fullText());
    lines->addWidget(m_firmware);
    m_firmware->hide();

    m_upToDate = add<QLabel>(lines, "cbAlreadyNew", "rowInfo");
    Texts::bind(m_upToDate, "LAB_FW_UP_TO_DATE");
    m_upToDate->hide();
    m_update = add<QPushButton>(lines, "cbNeedUpdate", "updateBtn");
    m_update->setFixedHeight(34); // the style sheet leaves 6 px above it
    lines->setAlignment(m_update, Qt::AlignLeft);
    m_update->setIcon(QIcon(Look::iconPath("ic_fw_unupdate")));
    Texts::bind(m_update, "LAB_FW_NEW_VERSION");
    m_update->hide();
    connect(m_update, &QPushButton::clicked, this, &WidgetDeviceSettingItem::startUpdate);
    connect(&catalogue(), &QorvServerController::initFinished, this,
            &WidgetDeviceSettingItem::refreshUpdateInfo);
    // The catalogue is usually there before the device is.
    refreshUpdateInfo();
}

// The version is not read earlier unless there is an offer to compare it with, because a device that cannot
// be asked makes the application show a warning.
void WidgetDeviceSettingItem::showEvent(QShowEvent*)
{
    readVersion();
    refreshUpdateInfo();
}

void WidgetDeviceSettingItem::readVersion()
{
    DeviceManager* devices = DeviceManager::singleton();
    devices->catchDeviceTotalVersion(m_device.strId, this, [=, this](const QString& total) {
        const QString firmware = devices->getFirmwareVersion(m_device.strId);
        m_version = firmware.isEmpty() ? devices->getSubFirmwareVersion(m_device.strId) : firmware;
        m_firmware->setVisible(!total.isEmpty());
        // The total also has the versions of the device's parts, for which the row is too narrow.
        const QString text = uiText("LAB_FIRMWARE_VERSION");
        m_firmware->setFullText(text.arg(m_version.isEmpty() ? total : m_version), text.arg(total));
        updateFwState();
    });
}

void WidgetDeviceSettingItem::refreshUpdateInfo()
{
    const auto product = catalogue().getDeviceBasicInfo(m_device.strPath);
    if (!product) UI_LOG(Info) << "The software catalogue does not list" << m_device.pInfo->strDeviceTabName;
    if (!product || m_isChecking) return;
    m_isChecking = true;
    catalogue().sendRequestForDownloadInfo(
        this,
        {.p_id = product->id,
         .country = catalogue().exchangeLanguageToCountryId(Texts::languageTag()),
         .p_category_s = firmwareCategory},
        [this](const QorvServerController::Releases& releases) {
            m_isChecking = false;
            if (releases) onReleases(*releases);
        });
}

void WidgetDeviceSettingItem::onReleases(const QList<ReturnDetialInfo>& releases)
{
    m_newest = ReturnDetialInfo();
    for (const ReturnDetialInfo& release : releases)
        if (release.p_category_s == firmwareCategory && !release.download_global.isEmpty() &&
            (m_newest->version.isEmpty() || isNewer(release.version, m_newest->version)))
            m_newest = release;
    m_version.isEmpty() && !m_newest->version.isEmpty() ? readVersion() : updateFwState();
}

void WidgetDeviceSettingItem::updateFwState()
{
    const bool isKnown = m_newest && !m_version.isEmpty();
    m_needsUpdate = isKnown && isNewer(m_newest->version, m_version);
    m_upToDate->setVisible(isKnown && !m_needsUpdate);
    m_update->setVisible(m_needsUpdate);
    emit updateCheckState();
}

void WidgetDeviceSettingItem::startUpdate()
{
    FirmwareUpdate::start(window(), {.devicePath = m_device.strPath,
                                     .deviceName = m_device.pInfo->strDeviceTabName,
                                     .productName = m_productName,
                                     .iconType = m_device.pInfo->text("IconType"),
                                     .version = m_newest->version,
                                     .url = m_newest->packageFor(Texts::language())});
}
