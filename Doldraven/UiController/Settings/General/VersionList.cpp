#include "Doldraven/UiController/Settings/General/VersionList.h"
#include "Doldraven/Manager/DeviceManager.h"
#include "Doldraven/Util/Tool.h"
#include "platform/products/products.h"
#include "ui/Build.h"
#include "ui/Texts.h"

namespace {

bool hasProductName(const DeviceRecord& device)
{
    return device.pInfo && !device.pInfo->strProductName.isEmpty() &&
           !device.pInfo->strProductName.contains("unknown", Qt::CaseInsensitive);
}

// The four digits of a microphone's release "1.0.2.5" are its version 10.25.
QString microphoneVersion(const QString& release)
{
    const QStringList parts = release.split('.');
    if (parts.size() < 4) return release.isEmpty() ? QStringLiteral("0.0") : release;
    const auto pair = [&](int first) { return 10 * parts[first].toInt() + parts[first + 1].toInt(); };
    return QStringLiteral("%1.%2").arg(pair(0)).arg(pair(2));
}

} // namespace

std::optional<FirmwareVersion> firmwareOf(const VideoDeviceInfo& device)
{
    if (device.strPath.isEmpty() || !hasProductName(device) || !device.pInfo->flag("Ui_ShowFw") ||
        !device.strName.contains(device.pInfo->strPort1))
        return {};
    QString name = device.pInfo->strProductName;
    const vc::products::Product* const product = vc::products::ofPath(device.strPath.toStdString());
    if (product && !product->part.empty())
        name += ' ' + QString::fromUtf8(product->part.data(), qsizetype(product->part.size()));
    return FirmwareVersion{name, device.strTotalFirmwareVersion};
}

std::optional<FirmwareVersion> firmwareOf(const AudioDeviceInfo& device)
{
    if (device.strVidPid.isEmpty() || device.nTransportType == QVXSDK::Device::TRANSPORT_TYPE_PCI ||
        !hasProductName(device) || device.pInfo->text("SupportAudioFw") != "true")
        return {};
    return FirmwareVersion{device.pInfo->strProductName, microphoneVersion(device.strRevision)};
}

VersionList::VersionList(QWidget* parent) : QWidget(parent)
{
    Build::column(this, {}, 12);
    connect(DeviceManager::singleton(), &DeviceManager::firmwareVersionChange, this,
            &VersionList::showVersions);
    Texts::onLanguageChange(this, [this] { showVersions(); });
}

void VersionList::readMissingVersions(QObject* context)
{
    auto* devices = DeviceManager::singleton();
    for (const VideoDeviceInfo& device : devices->getAllVideoDeviceList())
        if (const auto firmware = firmwareOf(device); firmware && firmware->version.isEmpty())
            devices->catchDeviceTotalVersion(device.strId, context, [](const QString&) {});
}

void VersionList::refresh()
{
    readMissingVersions(this);
    showVersions();
}

void VersionList::showVersions()
{
    qDeleteAll(findChildren<QWidget*>(Qt::FindDirectChildrenOnly));
    auto* const rows = static_cast<QVBoxLayout*>(layout());
    const auto addVersion = [rows](const QString& name, const QString& version) {
        Build::addValue(rows, name)->setText(uiText("LAB_VERSION_NUMBER").arg(version));
    };
    const auto addFirmware = [&](const auto& devices) {
        for (const auto& device : devices)
            if (const auto firmware = firmwareOf(device); firmware && !firmware->version.isEmpty())
                addVersion(uiText("LAB_CAM_SETTING_FW").arg(firmware->product), firmware->version);
    };
    addVersion(uiText("LAB_CAM_SETTING_SW"), Tool::programVersion());
    addFirmware(DeviceManager::singleton()->getAllVideoDeviceList());
    addFirmware(DeviceManager::singleton()->getAudioDeviceList());
}
