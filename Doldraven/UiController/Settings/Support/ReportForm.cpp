#include "Doldraven/UiController/Settings/Support/ReportForm.h"
#include "Doldraven/Manager/DeviceManager.h"
#include "Doldraven/UiController/Settings/General/VersionList.h"
#include "Doldraven/Util/Analytics/PlatformInfoCollector.h"
#include "Doldraven/Util/Settings/Constants.h"
#include "platform/products/products.h"
#include "ui/Endpoints.h"
#include <QCoreApplication>
#include <QLocale>

namespace {

QString orNone(const QString& text)
{
    return text.isEmpty() ? QStringLiteral("none") : text;
}

QString nameOf(const VideoDeviceInfo& device)
{
    const vc::products::Product* const product = vc::products::ofPath(device.strPath.toStdString());
    if (device.pInfo->strDeviceTabName.isEmpty() || !product || product->part.empty())
        return device.pInfo->strDeviceTabName;
    return device.pInfo->strDeviceTabName + ' ' +
           QString::fromUtf8(product->part.data(), qsizetype(product->part.size()));
}

} // namespace

QMap<QString, QString> deviceFields(const QList<VideoDeviceInfo>& video, const QList<AudioDeviceInfo>& audio)
{
    QMap<QString, QStringList> entries{
        {"device", {}}, {"device_param", {}}, {"driver_ver", {}}, {"fw_ver", {}}, {"p_serial", {}}};
    const auto add = [&](const QString& name, const QString& firmware, const QString& serial,
                         const QStringList& parameters) {
        entries["device"] << name;
        entries["device_param"] << parameters.join('^');
        entries["driver_ver"] << "none";
        entries["fw_ver"] << firmware;
        entries["p_serial"] << serial;
    };
    for (const VideoDeviceInfo& device : video) {
        if (device.strPath.isEmpty() || !device.pInfo) continue;
        const QString name = nameOf(device), serial = orNone(device.strSerialNumber);
        const QString firmware = device.strFirmwareVersion.isEmpty()
                                     ? orNone(device.strTotalFirmwareVersion)
                                     : device.strFirmwareVersion + device.strSubFirmwareVersion;
        if (!name.isEmpty()) add(name, firmware, serial, {name, "none", firmware, serial});
    }
    for (const AudioDeviceInfo& device : audio) {
        // The audio function of a capture card is part of the card.
        if (device.strPath.isEmpty() || !device.strVideoDeviceId.isEmpty() || device.strRevision.isEmpty())
            continue;
        const auto firmware = firmwareOf(device);
        if (!firmware || device.pInfo->strDeviceTabName.isEmpty()) continue;
        const QString name = device.pInfo->strDeviceTabName;
        add(name, firmware->version, device.strSerialNumber, {name, "none", firmware->version});
    }
    QMap<QString, QString> fields;
    for (const auto [field, list] : entries.asKeyValueRange()) fields[field] = list.join(';');
    return fields;
}

std::vector<vc::fetch::Field> reportFields(const ProblemReport& report, const QByteArray& zip)
{
    std::vector<vc::fetch::Field> fields;
    const auto add = [&](const char* name, const QString& value) {
        fields.emplace_back(name, value.toStdString());
    };
    const QString territory = QLocale::territoryToCode(QLocale::system().territory());
    const auto devices = deviceFields(DeviceManager::singleton()->getAllVideoDeviceList(),
                                      DeviceManager::singleton()->getAudioDeviceList());
    add("email", report.email);
    add("country", COUNTRY_NAMES.value(territory.toLower(), "Other"));
    add("phone", {});
    add("product", PRODUCT_SHORT_NAME);
    add("description", report.description);
    add("ap_ver", QCoreApplication::applicationVersion());
    add("driver_ver", devices["driver_ver"]);
    add("name", report.name);
    add("p_serial", devices["p_serial"]);
    add("sw_name", PRODUCT_SHORT_NAME);
    add("country_code", territory);
    add("fw_ver", devices["fw_ver"]);
    add("device_param", devices["device_param"]);
    add("source_from", "vireocast");
    add("issue_type", report.isSuggestion ? "suggestion" : "errors");
    add("device", devices["device"]);
    if (report.withSystemInfo) {
        PlatformInfoCollector* const computer = PlatformInfoCollector::getInstance();
        add("pc_model", computer->GetMotherBoard());
        add("pc_chipset", {});
        add("pc_memory", QString::number(computer->GetMemorySize()));
        add("p_other", {});
        add("platform", "Desktop");
        add("pc_cpu", computer->GetCpuName());
        add("pc_os", QSysInfo::productType() + QSysInfo::productVersion().section('.', 0, 0));
        add("pc_vga", computer->GetVgaName());
        add("pc_sound", {});
        add("other_platform", {});
    }
    if (!zip.isEmpty()) fields.emplace_back("upload_f1", "zip," + zip.toBase64().toStdString());
    add("buy_status", {});
    add("where_buy", Endpoints::value("Support/Mailbox"));
    return fields;
}
