#include "Doldraven/Manager/Device/CapabilityTable.h"
#include "Doldraven/Util/Tool.h"
#include "ui/AutoLogger.h"
#include <QFile>

namespace {

const QString fallbackGroup = QStringLiteral("Unknown");
const QString microphoneGroup = QStringLiteral("Support_Microphone_List");
const QString captureCardGroup = QStringLiteral("Support_CaptureCard_List");

QByteArray readFile(const QString& path)
{
    QFile file(path);
    return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
}

} // namespace

CapabilityTable::CapabilityTable(const QString& ini)
{
    QStringList names;
    for (const QString& rawLine : ini.split('\n')) {
        const QString line = rawLine.trimmed();
        if (line.isEmpty() || line.startsWith(';')) continue;
        if (line.startsWith('[') && line.endsWith(']')) {
            names = line.mid(1).chopped(1).remove(' ').split(',', Qt::SkipEmptyParts);
            if (!names.isEmpty()) m_products.append(names.first());
        } else if (const qsizetype equals = line.indexOf('='); equals > 0) {
            for (const QString& name : std::as_const(names))
                m_groups[name][line.left(equals).trimmed()] = line.mid(equals + 1).trimmed();
        } else {
            UI_LOG(Warning) << "The device capability table has an unreadable line:" << line;
        }
    }
    m_products.sort();
    m_captureCardNames = m_groups.take(captureCardGroup); // no product, unlike the others
}

CapabilityTable CapabilityTable::load(const QString& folder)
{
    const QByteArray key = readFile(folder + "/deviceInfoKey").trimmed();
    const QByteArray ini = Tool::decrypt(readFile(folder + "/deviceInfoINI"), key).value_or(QByteArray());
    if (ini.isEmpty()) UI_LOG(Error) << "Cannot read the device capability table in" << folder;
    return CapabilityTable(QString::fromUtf8(ini));
}

QString CapabilityTable::productKey(const DeviceRecord& device)
{
    if (device.nTransportType != QVXSDK::Device::TRANSPORT_TYPE_PCI)
        return QString::asprintf("vid_%04x&pid_%04x", device.nVid, device.nPid);
    QString key = QString::asprintf("ven_%04x&dev_%04x", device.nVid, device.nPid);
    if (device.nSubsys != 0) key += QString::asprintf("&subsys_%x", device.nSubsys);
    return key + '_' + device.strName;
}

// The longest name wins, and the later one among equals.
QString CapabilityTable::bestGroup(const QString& text) const
{
    QString best;
    for (auto name = m_groups.keyBegin(); name != m_groups.keyEnd(); ++name) {
        if (*name == fallbackGroup || *name == microphoneGroup) continue;
        if (name->size() >= best.size() && text.contains(*name, Qt::CaseInsensitive)) best = *name;
    }
    return best;
}

DeviceInfoPtr CapabilityTable::record(const QString& productKey, const QString& deviceName,
                                      const QString& devicePath) const
{
    const QString group = bestGroup(productKey);
    return std::make_shared<DeviceInfoController>(
        group, m_groups.value(group.isEmpty() ? fallbackGroup : group), deviceName, devicePath);
}

QList<DeviceInfoPtr> CapabilityTable::recordsWith(const QString& key, const QVariant& value) const
{
    QList<DeviceInfoPtr> records;
    for (const QString& group : m_products) {
        const QVariantMap values = m_groups.value(group);
        if (!values.contains(key)) continue;
        const bool matches =
            value.typeId() == QMetaType::Bool ? values[key].toBool() == value.toBool() : values[key] == value;
        // A product as a whole has what its first port has.
        if (matches)
            records.append(std::make_shared<DeviceInfoController>(group, values, values["Port1"].toString()));
    }
    return records;
}

QList<DeviceSupportInfo> CapabilityTable::getDeviceSupportList() const
{
    QList<DeviceSupportInfo> list;
    for (const auto& [name, values] : m_groups.asKeyValueRange())
        list.append({name, values["ProductType"].toString(), values["IconType"].toString()});
    return list;
}

bool CapabilityTable::namesCaptureCard(const QString& displayName) const
{
    return std::ranges::any_of(m_captureCardNames, [&](const QVariant& name) {
        return displayName.contains(name.toString(), Qt::CaseInsensitive);
    });
}

bool CapabilityTable::namesSwitchedCard(const QString& displayName) const
{
    return std::ranges::any_of(recordsWith("DeviceSetting_4K_144p", true), [&](const DeviceInfoPtr& card) {
        return displayName.contains(card->strUiDeviceName, Qt::CaseInsensitive);
    });
}

QMap<QString, QString> CapabilityTable::getSupportMicNameList() const
{
    const QVariantMap values = m_groups.value(microphoneGroup);
    QMap<QString, QString> names;
    for (const auto& [key, name] : values.asKeyValueRange()) names.insert(key, name.toString());
    return names;
}
